import { homedir } from 'node:os'
import { basename, delimiter, dirname, join, resolve } from 'node:path'
import { readEnvironmentFile } from './environmentFile'

/** Everything that can be set from outside, by environment variable or `.env` file. */
export interface Settings {
  /** `TOVU_DATA_DIR`: folder of everything the application keeps. */
  dataDir: string
  /** `TOVU_HEADLESS=1`, or no display: run without a visible window. */
  headless: boolean
  /** `TOVU_DEBUG_PORT=1`: open the browser's debugging port, for tests. */
  debugPort: boolean
  /** `TOVU_BROWSER_FLAGS`: further browser switches, separated by blanks, for tests. */
  browserFlags: string[]
  /** `TOVU_PICK_FILES`: these paths answer the "Add media" dialog. */
  pickFiles: string[]
  /** `TOVU_API_BASE`: the cloud API, without a trailing slash; null to run the cloud of this machine. */
  apiBase: string | null
  /** `TOVU_FFMPEG`: the FFmpeg to run. */
  ffmpeg: string | null
  /** `TOVU_UPDATE_FEED`: where an installed application looks for new versions; null for a copy run from source. */
  updateFeed: string | null
  /** The `.env` file that was read. */
  envFile: string | null
}

/**
 * Relative paths count from the folder of the launch, which the application leaves afterwards.
 *
 * Read where they are used: `TOVU_BROWSER` (the browser to run), `TOVU_SAVE_PATH` (a folder or file that answers
 * every Save dialog) and `TOVU_MALLO_MCP_CONFIG` (the file that tells assistants where to connect).
 */
export function readSettings(appDir: string, env: NodeJS.ProcessEnv = process.env): Settings {
  const ownFolders = [dirname(process.execPath), appDir, dirname(appDir)]
  const envFile = readEnvironmentFile(process.cwd(), ownFolders, env)
  for (const name of ['TOVU_DATA_DIR', 'TOVU_BROWSER', 'TOVU_SAVE_PATH', 'TOVU_FFMPEG']) {
    const path = env[name]
    const isOnPath = name === 'TOVU_FFMPEG' && path === basename(path ?? '')
    if (path && !isOnPath) env[name] = resolve(path)
  }
  const list = (value: string | undefined, separator: string) =>
    (value ?? '').split(separator).filter(Boolean)
  return {
    dataDir: env.TOVU_DATA_DIR || resolve(defaultDataDir(env)),
    headless: env.TOVU_HEADLESS === '1' || !hasDisplay(env),
    debugPort: env.TOVU_DEBUG_PORT === '1',
    browserFlags: list(env.TOVU_BROWSER_FLAGS, ' '),
    pickFiles: list(env.TOVU_PICK_FILES, delimiter).map(path => resolve(path)),
    apiBase: env.TOVU_API_BASE?.replace(/\/+$/, '') || null,
    ffmpeg: env.TOVU_FFMPEG || null,
    updateFeed: env.TOVU_UPDATE_FEED || null,
    envFile,
  }
}

function hasDisplay(env: NodeJS.ProcessEnv): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}

function defaultDataDir(env: NodeJS.ProcessEnv): string {
  const name = 'tovu-mallo'
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support', name)
  if (process.platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData/Roaming'), name)
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), name)
}
