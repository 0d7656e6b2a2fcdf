import { transitionWindow } from '../../model/clipTransitions'
import { covers, isAudioMime, isImageMime } from '../../model/media'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { fadeGain } from '../looks/fadeGain'
import type { FrameLook } from '../looks/transitionLooks'
import type { SoundOutput } from '../soundOutput'
import type { MediaRole, RoleName, ShotLook } from '../stageContract'
import { clipsOfTrack } from '../sync/clipsAt'
import { createAudioPool } from './audioPool'
import { rateAt, sourceSeconds } from './clipPosition'
import { createElementDriver, type MediaOrder } from './elementDriver'
import type { MediaAspects } from './mediaAspects'
import { assignMediaRoles, type MediaRoles } from './mediaRoles'
import type { SpareElements } from './spareElements'
import { createVideoElements } from './videoElements'

/** A clip that begins so soon gets its element now, so that the cut shows its first frame at once. */
const PREPARE_MS = 2000

/** It then runs unseen and unheard towards its in-point, so that it is in full swing at the cut. */
const RUN_UP_MS = 600

/** Browsers stop drawing what is fully transparent, and then need a while to show the current frame. */
const UNSEEN = 0.01

const PLAIN: FrameLook = { opacity: 1 }

interface Options {
  comp: CompositionStore
  playback: PlaybackClock
  sound: SoundOutput
  spares: SpareElements
  aspects: MediaAspects
  isMuted(): boolean
}

/** How a clip is shown in one of the places for media of its layer. */
interface RoleLook {
  shot: ShotLook
  look: FrameLook
  zIndex: number
  /** Reference to the pixelation, while it is on. */
  filter?: string
}

/** A clip that can't be seen yet. */
const GETS_READY = {
  shot: { style: {}, shotStyle: {}, opacity: 1, atmos: null, flashOpacity: 0 },
  look: PLAIN,
}

/** A clip that comes soon, and from when its element runs. */
interface Ahead {
  next: EditorClip
  runsFromMs: number
}

/** The media elements of one preview, kept in step with its clock. */
export function createLayerMedia({ comp, playback, sound, spares, aspects, isMuted }: Options) {
  const driver = createElementDriver(sound, spares)
  const videos = createVideoElements(driver, aspects)
  const audios = createAudioPool(driver)
  const rolesOf = new Map<string, MediaRoles>()
  const frame = { timeMs: 0, jumped: false, rolling: false }
  let awaited: HTMLMediaElement[] = []
  let layersWithMedia = new Set<string>()

  const soundOf = (clip: EditorClip, pictureOpacity: number) => {
    const eq = comp.eqAtPlayhead(clip, frame.timeMs)
    const volume = Math.min(comp.volumeAtPlayhead(clip, frame.timeMs), 1)
    const gain = fadeGain(clip, frame.timeMs - clip.startMs) * sound.eqGainFactor(eq)
    return { eq, level: clip.muted || isMuted() ? 0 : volume * gain * pictureOpacity }
  }

  /** Reversed pictures are not played: their element stands still, and is moved on each frame. */
  function drive(
    target: Pick<MediaOrder, 'element' | 'key' | 'clip' | 'srcUrl'>,
    direction: 'as played' | 'forwards',
    pictureOpacity: number,
    ahead?: Ahead,
  ) {
    const { element, clip } = target
    const runsFromMs = ahead?.runsFromMs ?? 0
    const clipMs = Math.max(frame.timeMs, runsFromMs) - clip.startMs
    const canPlay = direction === 'forwards' || !clip.reversed
    driver.drive(
      {
        ...target,
        seconds: sourceSeconds(clip, clipMs, direction),
        rate: rateAt(clip, clipMs),
        ...soundOf(clip, ahead ? 0 : pictureOpacity),
        plays: canPlay && frame.timeMs >= runsFromMs,
        unseen: ahead !== undefined,
      },
      frame,
    )
    if (canPlay && !ahead) awaited.push(element)
  }

  function driveVideo(trackId: string, role: RoleName, clip: EditorClip, opacity: number, ahead?: Ahead) {
    const { srcUrl } = clip
    const element = videos.ensure(trackId, role, srcUrl ?? '')
    element.classList.toggle('epv-media--fit', trackId === comp.mainTrack?.id)
    if (srcUrl)
      drive({ element, key: videos.keyOf(trackId, role), clip, srcUrl }, 'as played', opacity, ahead)
    return element
  }

  /** Shows a clip in a role; one that is ahead only gets ready, unseen. */
  function showClip(
    trackId: string,
    role: RoleName,
    clip: EditorClip,
    { shot, look, zIndex, filter }: RoleLook,
    ahead?: Ahead,
  ): MediaRole {
    const { opacity, ...shown } = shot
    const { transform, clipPath, mask } = look
    const filters = [shot.style.filter, filter].filter(Boolean).join(' ')
    const style = {
      ...shot.style,
      opacity: String(ahead ? UNSEEN : look.opacity * opacity),
      zIndex,
      ...(filters && { filter: filters }),
      ...(transform && { transform }),
      ...(clipPath && { clipPath }),
      ...(mask && { mask, WebkitMask: mask }),
    }
    if (isImageMime(clip.mimeType)) {
      driver.pause(videos.find(trackId, role))
      return { ...shown, style, imageUrl: clip.srcUrl ?? null, video: null }
    }
    return { ...shown, style, imageUrl: null, video: driveVideo(trackId, role, clip, look.opacity, ahead) }
  }

  /** The role of a clip, then that of the clip that comes in or comes next. */
  function takeRoles(trackId: string, clipId: string, incomingId: string | null): [RoleName, RoleName] {
    layersWithMedia.add(trackId)
    const roles = assignMediaRoles(rolesOf.get(trackId), clipId, incomingId)
    rolesOf.set(trackId, roles)
    return roles.a === clipId ? ['a', 'b'] : ['b', 'a']
  }

  /** The next clip of a layer, when it comes so soon that it should get ready. */
  function upcoming(clips: readonly EditorClip[], current?: EditorClip): Ahead | null {
    if (!playback.playing.value) return null
    const next = clips.find(clip => clip.startMs > frame.timeMs)
    if (!next?.srcUrl || next.sourceType === 'shape') return null
    const atMs = (current && transitionWindow(current, next)?.startMs) ?? next.startMs
    return atMs - frame.timeMs < PREPARE_MS ? { next, runsFromMs: atMs - RUN_UP_MS } : null
  }

  function driveAudioTrack(trackId: string, inUse: Set<string>) {
    const clips = clipsOfTrack(comp, trackId)
    const current = clips.find(clip => covers(clip, frame.timeMs))
    const soon = upcoming(clips)
    if (current) driveAudio(current, inUse)
    if (soon) driveAudio(soon.next, inUse, soon)
  }

  function driveAudio(clip: EditorClip, inUse: Set<string>, ahead?: Ahead) {
    const { id, srcUrl } = clip
    if (!srcUrl) return
    inUse.add(id)
    drive({ element: audios.take(id, srcUrl), key: id, clip, srcUrl }, 'forwards', 1, ahead)
  }

  return {
    beginFrame(timeMs: number, jumped: boolean) {
      Object.assign(frame, { timeMs, jumped, rolling: playback.rolling.value })
      awaited = []
      layersWithMedia = new Set()
    },

    /** A clip alone; the other role gets the next one ready. */
    showSingle(trackId: string, clip: EditorClip, clips: readonly EditorClip[], shot: ShotLook) {
      const soon = upcoming(clips, clip)
      const [role, other] = takeRoles(trackId, clip.id, soon?.next.id ?? null)
      const shown = showClip(trackId, role, clip, { shot, look: PLAIN, zIndex: 1 })
      if (!soon) driver.pause(videos.find(trackId, other))
      const waiting = soon && showClip(trackId, other, soon.next, { ...GETS_READY, zIndex: 0 }, soon)
      return { [role]: shown, ...(waiting && { [other]: waiting }) }
    },

    showPair(trackId: string, from: EditorClip, to: EditorClip, looks: { from: RoleLook; to: RoleLook }) {
      const [fromRole, toRole] = takeRoles(trackId, from.id, to.id)
      return {
        [fromRole]: showClip(trackId, fromRole, from, looks.from),
        [toRole]: showClip(trackId, toRole, to, looks.to),
      }
    },

    /** A layer without media at this time; its next clip may be near. */
    showNone(trackId: string, clips: readonly EditorClip[]) {
      const soon = upcoming(clips)
      if (!soon) {
        rolesOf.delete(trackId)
        driver.pause(videos.find(trackId, 'a'))
        driver.pause(videos.find(trackId, 'b'))
        return
      }
      const [role, other] = takeRoles(trackId, soon.next.id, null)
      driver.pause(videos.find(trackId, other))
      showClip(trackId, role, soon.next, { ...GETS_READY, zIndex: 1 }, soon)
    },

    endFrame() {
      videos.keepOnly(layersWithMedia)
      const inUse = new Set<string>()
      for (const track of comp.composition.tracks) {
        if (track.kind === 'audio' && !track.disabled) driveAudioTrack(track.id, inUse)
      }
      audios.release(inUse)
      sound.setPreviewMuted(isMuted())
    },

    /** The elements that playback has to wait for. */
    awaited: () => [...awaited],

    /** Discards every element, so that the next frame makes new ones. */
    reset() {
      audios.clear()
      videos.clear()
    },
  }
}
export type LayerMedia = ReturnType<typeof createLayerMedia>

/** Whether an element has found out that it knows only the sound of a clip. */
export function isUnplayable(clip: EditorClip, video: HTMLVideoElement | null): boolean {
  if (!video || isAudioMime(clip.mimeType)) return false
  return video.readyState > 0 && video.videoWidth === 0
}
