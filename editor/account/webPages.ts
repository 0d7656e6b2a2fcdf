const website = 'https://tovu.example'

export const downloadPage = `${website}/download`

/** Where the consent page of a platform returns to when it was opened from the desktop. */
export const webEditor = `${website}/mallo`

/** Where people get the assistant applications. */
export const assistantPages: Record<string, string> = {
  'claude-code': 'https://claude.com/product/claude-code',
  'claude-desktop': 'https://claude.com/download',
}
