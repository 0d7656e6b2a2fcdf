import { reactive } from 'vue'

/** How the stage shows animation blocks, for every editor of the page. Nothing of it is saved. */

const liveClips = reactive(new Set<string>())
const replays = reactive(new Map<string, number>())

/** Whether a rendered block plays its document in place of its footage. */
export const isAnimateLive = (clipId: string) => liveClips.has(clipId)

export function setAnimateLive(clipId: string, isOn: boolean): void {
  if (isOn) liveClips.add(clipId)
  else liveClips.delete(clipId)
}

/** Plays the document from its beginning. */
export const replayAnimate = (clipId: string) => void replays.set(clipId, animateReplayCount(clipId) + 1)

export const animateReplayCount = (clipId: string) => replays.get(clipId) ?? 0
