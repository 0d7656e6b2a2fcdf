import { vi } from 'vitest'
import type { EditorShell } from '../editorShell'

/** A storage that several pages can share, as windows share the shell's store. */
export function sharedStorage(content = new Map<string, string>()) {
  return {
    content,
    get: (key: string) => content.get(key) ?? null,
    set: (key: string, value: string) => void (value ? content.set(key, value) : content.delete(key)),
  }
}

type ShellParts = Partial<Omit<EditorShell, 'connection'>> & { connection: EditorShell['connection'] }

/** The services as a newly loaded page has them: modules of their own, with this shell installed. */
export async function openEditorPage(parts: ShellParts) {
  vi.resetModules()
  const shells = await import('../editorShell')
  shells.installEditorShell({ platform: 'desktop', capabilities: {}, storage: sharedStorage(), ...parts })
  const [{ ApiHandler }, tokens, version, account] = await Promise.all([
    import('../apiHandler'),
    import('../sessionTokens'),
    import('../appVersion'),
    import('../accountSession'),
  ])
  return { ...shells, ApiHandler, tokens, version, account }
}
