const UNKNOWN = 16 / 9

/** Width by height of the media that a preview has seen, by their addresses. */
export function createMediaAspects() {
  const aspects = new Map<string, number>()
  return {
    of: (srcUrl: string | undefined) => (srcUrl && aspects.get(srcUrl)) || UNKNOWN,
    learn(srcUrl: string | undefined, width: number, height: number) {
      if (srcUrl && width > 0 && height > 0) aspects.set(srcUrl, width / height)
    },
  }
}
export type MediaAspects = ReturnType<typeof createMediaAspects>
