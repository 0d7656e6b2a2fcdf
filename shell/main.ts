import { resolve } from 'node:path'
import { showError } from '../platform/dialogs'
import { becomeOnlyInstance, type Launch } from '../platform/singleInstance'
import { messageOf } from './calls'
import { prepareDataFolder } from './dataFolder'
import { readSettings } from './settings'
import { startShell } from './shell'

const appDir = resolve(import.meta.dirname, '../..')
const launch: Launch = { argv: process.argv, cwd: process.cwd() }
const settings = readSettings(appDir)
// A double click on a project starts us in its folder, which may be a stranger's. Windows looks there first for every
// program that is started by its name, so nothing is started before we have left for a folder of the system.
process.chdir(process.platform === 'win32' ? (process.env.SystemRoot ?? 'C:\\Windows') : '/')

const early: Launch[] = []
let takeLaunch = (later: Launch) => Promise.resolve(early.push(later) > 0)
const instance = await becomeOnlyInstance(settings.dataDir, later => takeLaunch(later), launch).catch(
  async error => {
    await prepareDataFolder(settings.dataDir).catch(giveUp) // it knows what to do about the usual reasons
    return giveUp(error)
  },
)
if (!instance) {
  console.log('Tovu-Mallo is running already; its window comes forward.')
  process.exit(0)
}
if (settings.headless && process.env.TOVU_HEADLESS !== '1') {
  console.log('There is no display: Tovu-Mallo runs without a visible window.')
}

const shell = await startShell(settings, appDir, launch).catch(giveUp)
console.log('Tovu-Mallo is ready')

takeLaunch = async later => {
  if (!shell.isEnding) await shell.onSecondLaunch(later).catch(console.error)
  return !shell.isEnding
}
for (const later of early) void takeLaunch(later)
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shell.quit())

// A failure that nothing caught is shown, and the work goes on.
let telling = false
process.on('uncaughtException', async error => {
  console.error(error)
  if (telling) return
  telling = true
  await tell(messageOf(error))
  telling = false
})

const endedWell = await shell.ended
await instance.release()
if (!endedWell) console.error('The browser ended unexpectedly.')
process.exit(endedWell ? 0 : 1)

async function giveUp(error: unknown): Promise<never> {
  await tell(`Tovu-Mallo could not start. ${messageOf(error)}`)
  process.exit(1)
}

async function tell(text: string) {
  if (settings.headless) console.error(text)
  else await showError('Tovu-Mallo', text).catch(() => {})
}
