import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

/** These name no program, file or address, so a folder of strangers' files may hold them. */
const harmless = ['TOVU_HEADLESS', 'TOVU_CLOUD_QUOTA_GB']

/**
 * Reads the first `.env` found into `env`; answers its path. Only our own variables are taken. The working directory
 * comes first, and may be any folder in which somebody put a project.
 */
export function readEnvironmentFile(
  workingDirectory: string,
  ownFolders: readonly string[],
  env: NodeJS.ProcessEnv,
): string | null {
  for (const folder of [workingDirectory, ...ownFolders]) {
    const path = join(folder, '.env')
    const text = readText(path)
    if (text === null) continue
    const isOwn = ownFolders.some(own => resolve(own) === resolve(folder))
    for (const [key, value] of parseEnvironment(text)) {
      if (isOwn ? key.startsWith('TOVU_') : harmless.includes(key)) env[key] ??= value
    }
    return path
  }
  return null
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}

/** One `KEY=value` a line; a quote at either end of the value is dropped, and nothing else is interpreted. */
export function parseEnvironment(text: string): [key: string, value: string][] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(line => !line.startsWith('#') && line.indexOf('=') > 0)
    .map(line => {
      const split = line.indexOf('=')
      const value = line.slice(split + 1).trim()
      return [line.slice(0, split).trim(), value.replace(/^["']/, '').replace(/["']$/, '')]
    })
}
