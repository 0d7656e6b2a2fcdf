import { accessSync, constants } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { snapBehind } from './snap.js'

/**
 * Finds the first of some programs on PATH, never in the folder that we happen to be in. Plain JavaScript, since set-up
 * runs it before any package is there.
 *
 * @param {string[]} names
 * @returns {string | null}
 */
export function findOnPath(names) {
  return everyOnPath(names)[0] ?? null
}

/** @param {string[]} names */
function everyOnPath(names) {
  const ending = process.platform === 'win32' ? '.exe' : ''
  const folders = (process.env.PATH ?? '').split(delimiter).filter(folder => isAbsolute(folder))
  return folders.flatMap(folder => names.map(name => join(folder, name + ending))).filter(isExecutable)
}

/** @param {string} path */
export function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

const browserNames = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]

/**
 * The Chromium, Chrome or Edge of this machine: the setting first, then PATH, then the usual places. A snap comes last,
 * since it sees little of the disk.
 *
 * @returns {string | null}
 */
export function findBrowser() {
  const setting = process.env.TOVU_BROWSER
  if (setting && isExecutable(setting)) return setting
  const found = everyOnPath(browserNames)
  const unconfined = found.find(path => !snapBehind(path)) ?? usualPlaces().find(isExecutable)
  return unconfined ?? found.map(snapBehind).find(path => path && isExecutable(path)) ?? null
}

function usualPlaces() {
  if (process.platform === 'darwin') {
    const apps = ['Google Chrome', 'Chromium', 'Microsoft Edge']
    return apps.map(name => `/Applications/${name}.app/Contents/MacOS/${name}`)
  }
  if (process.platform !== 'win32') return []
  return ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA']
    .map(key => process.env[key])
    .filter(root => root !== undefined)
    .flatMap(root => [
      join(root, 'Google/Chrome/Application/chrome.exe'),
      join(root, 'Microsoft/Edge/Application/msedge.exe'),
    ])
}
