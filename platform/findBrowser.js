import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/**
 * Finds the first of some programs on PATH. Plain JavaScript, since set-up runs it before any package is there.
 *
 * @param {string[]} names
 * @returns {string | null}
 */
export function findOnPath(names) {
  const ending = process.platform === 'win32' ? '.exe' : ''
  const folders = (process.env.PATH ?? '').split(delimiter).filter(folder => folder !== '')
  for (const folder of folders) {
    for (const name of names) {
      const path = join(folder, name + ending)
      if (isExecutable(path)) return path
    }
  }
  return null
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
 * The Chromium, Chrome or Edge of this machine: the setting first, then PATH, then the usual places.
 *
 * @returns {string | null}
 */
export function findBrowser() {
  const setting = process.env.TOVU_BROWSER
  if (setting && isExecutable(setting)) return setting
  return findOnPath(browserNames) ?? usualPlaces().find(isExecutable) ?? null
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
