/** What an error says; for one without words, the fallback. */
export function messageOf(error: unknown, fallback = String(error)): string {
  return (error instanceof Error && error.message) || fallback
}
