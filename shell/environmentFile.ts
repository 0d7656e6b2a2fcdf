import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Reads the first `.env` found in the folders into `env`; answers its path. Only our own variables are taken. */
export function readEnvironmentFile(folders: readonly string[], env: NodeJS.ProcessEnv): string | null {
  for (const folder of folders) {
    const path = join(folder, '.env')
    const text = readText(path)
    if (text === null) continue
    for (const [key, value] of parseEnvironment(text)) {
      if (key.startsWith('TOVU_')) env[key] ??= value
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
