import type { TovuShell } from '../bridge/tovuShell'

/**
 * The shell's key-value store, readable without waiting. Reads come from a copy taken at page start, which
 * follows what other windows write; writes go to the copy at once and to the shell behind it.
 */
export async function openStoreSnapshot(shell: TovuShell) {
  const values = new Map<string, string>()
  function apply(key: string, value: string) {
    if (value === '') values.delete(key)
    else values.set(key, value)
  }
  shell.onStoreChanged(({ key, value }) => apply(key, value))
  for (const [key, value] of Object.entries(await shell.storeRead().catch(() => ({})))) apply(key, value)

  return {
    get: (key: string) => values.get(key) ?? null,
    set(key: string, value: string) {
      apply(key, value)
      shell.storeWrite(key, value).catch(error => console.error(`"${key}" was not stored:`, error))
    },
  }
}
