const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/** For values inside markup that we write as text: ids of clips come from project files. */
export function escapeMarkup(value: string): string {
  return value.replace(/[&<>"]/g, character => ENTITIES[character] ?? character)
}
