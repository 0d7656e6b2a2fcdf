const UNKNOWN = 16 / 9

/** Width by height of the media that a preview has seen, by their addresses. */
export function createMediaAspects() {
  const aspects = new Map<string, number>()
  const unreadable = new Set<string>()
  return {
    of: (srcUrl: string | undefined) => (srcUrl && aspects.get(srcUrl)) || UNKNOWN,
    /** Whether a picture turned out to be none that this browser knows. */
    isUnreadable: (srcUrl: string | undefined) => srcUrl !== undefined && unreadable.has(srcUrl),
    noteUnreadable: (srcUrl: string) => void unreadable.add(srcUrl),
    learn(srcUrl: string | undefined, width: number, height: number) {
      if (!srcUrl || !(width > 0 && height > 0)) return
      aspects.set(srcUrl, width / height)
      unreadable.delete(srcUrl)
    },
  }
}
export type MediaAspects = ReturnType<typeof createMediaAspects>
