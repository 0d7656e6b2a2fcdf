/*
 * Starts, loads and saves the project held in the store's state. Stored data comes in as unknown
 * and passes through the readers, which yield sound records or nothing. Clips are repaired first,
 * then layers are made to fit them, and only then is the old project cleared and the new one
 * written into the same composition object. Saving goes the other way, through savedComposition,
 * and adds a list of the files in use.
 */
import { toRaw } from 'vue'
import { MAX_EXTRA_ASPECTS, soundFps } from '../limits'
import { isAudioMime, localMediaUrl, makeId } from '../media'
import { migrateLegacyFx } from '../fx/legacy'
import { fillFrame, isSmallerThanFrame } from '../motion/layerSize'
import type {
  AspectKey,
  EditorClip,
  EditorComposition,
  EditorTrack,
  MediaItem,
  MediaRef,
  SaveSnapshot,
  ShelfItem,
} from '../types'
import { newLayer } from './layers'
import { fileClip, settleBlocks } from './newClips'
import { above, anything, isRecord, listOf, only } from './readers'
import { isPageLocal, savedComposition } from './savedForm'
import { NO_CAPTIONS, type StoreState } from './state'
import { readCaptions, readClip, readShelfItem, readTrack } from './storedRecords'

const readAspects = listOf(only<AspectKey>('16:9', '9:16', '1:1', '4:5', '21:9'))
/**
 * Fields that loading reads by name. Others are carried over as they are and removed again by
 * startAfresh. The type check refuses wrong names but does not notice a missing one, so a new
 * field of the composition must be added here by hand.
 */
const KNOWN_FIELDS = new Set<string>([
  'width',
  'height',
  'fps',
  'extraAspects',
  'shelf',
  'cloudSync',
  'snapMode',
  'tracks',
  'clips',
  'captions',
] satisfies (keyof EditorComposition)[])

/**
 * The order matters: init picks the video and audio layers by their position.
 */
function defaultLayers(): EditorTrack[] {
  return [newLayer('text'), { ...newLayer('video'), isMain: true }, newLayer('audio')]
}

/** Keeps the first of the records that have the same id. */
function withoutDoubles<T extends { id: string }>(records: T[]): T[] {
  return records.filter((entry, i) => records.findIndex(({ id }) => id === entry.id) === i)
}

/** One main layer, and a layer for every clip: a layer's record may be damaged while its clips are not. */
function soundLayers(stored: unknown, clips: EditorClip[]): EditorTrack[] {
  const layers = withoutDoubles(listOf(readTrack)(stored) ?? [])
  const main = layers.find(({ isMain, kind }) => isMain && kind === 'video')
  // The first video layer marked as main wins. A second one, or a marked layer of another kind,
  // stays but loses the mark.
  for (const layer of layers) if (layer.isMain && layer !== main) delete layer.isMain
  if (!main) layers.unshift(...defaultLayers())

  // The new layer takes the id that the clip already names, so the clip needs no change, and
  // further clips with that id find the layer in the list.
  for (const { trackId, sourceType, mimeType } of clips) {
    if (layers.some(({ id }) => id === trackId)) continue
    const isSound = sourceType === 'ai-voice' || isAudioMime(mimeType)
    layers.push({ ...newLayer(sourceType === 'text' ? 'text' : isSound ? 'audio' : 'video'), id: trackId })
  }
  return layers
}

export function saveAndLoad(state: StoreState) {
  const { composition, captions, history, selection } = state

  function startAfresh(): void {
    // Object.assign replaces fields but removes none, so unknown fields of the former project have
    // to be deleted one by one.
    for (const key of Object.keys(composition)) {
      if (!KNOWN_FIELDS.has(key)) delete (composition as unknown as Record<string, unknown>)[key]
    }
    captions.value = NO_CAPTIONS
    history.clear()
    selection.clear()
  }

  function mediaRefs(): MediaRef[] {
    const refs = new Map<string, MediaRef>()
    for (const { orgFileId, label, mimeType } of [...composition.clips, ...(composition.shelf ?? [])]) {
      if (!orgFileId || refs.has(orgFileId) || /^(music|local):/.test(orgFileId)) continue
      const displayName = label || 'clip'
      refs.set(orgFileId, { orgFileId, displayName, mimeType: mimeType || 'video/mp4', sizeBytes: 0 })
    }
    return [...refs.values()]
  }

  return {
    mediaRefs,

    init(
      seed: MediaItem[],
      size: { width: number; height: number; fps?: number } = { width: 1920, height: 1080 },
    ): void {
      startAfresh()
      const tracks = defaultLayers()
      const [, video, audio] = tracks
      // Shared by both layers, and advanced by the length the clip really got, which can differ
      // from that of the file.
      let startMs = 0
      const clips = seed.flatMap(media => {
        const track = isAudioMime(media.mimeType) ? audio : video
        if (!track) return []
        const clip = fileClip(track.id, media, startMs)
        startMs += clip.durationMs
        return [clip]
      })
      const { width, height, fps = 30 } = size
      const fresh = {
        width,
        height,
        fps: soundFps(fps),
        extraAspects: [],
        cloudSync: false,
        snapMode: true,
        tracks,
        clips,
      }
      Object.assign(composition, fresh)
      // The fresh fields include no shelf, so the former one would otherwise stay.
      delete composition.shelf
    },

    loadComposition(stored: unknown, urls: Record<string, string> = {}): void {
      const source = isRecord(stored) ? toRaw(stored) : {}
      const size = above(0)

      function withUrl<T extends { orgFileId?: string; srcUrl?: string }>(holder: T): T {
        const { orgFileId = '' } = holder
        // Looks at own keys only, so that an id such as "toString" does not find an inherited
        // member.
        const known = Object.hasOwn(urls, orgFileId) ? urls[orgFileId] : undefined
        const srcUrl = known || holder.srcUrl || localMediaUrl(orgFileId)
        if (srcUrl) holder.srcUrl = srcUrl
        else delete holder.srcUrl
        return holder
      }

      const clips = (listOf(readClip)(source.clips) ?? []).map(withUrl)
      const ids = new Set<string>()
      for (const clip of clips) {
        // The later clip gets the new id, and the first keeps its own.
        if (ids.has(clip.id)) clip.id = makeId('clip')
        ids.add(clip.id)
        migrateLegacyFx(clip)
        settleBlocks(clip)
      }

      const tracks = soundLayers(source.tracks, clips)
      const mainId = tracks.find(({ isMain }) => isMain)?.id
      for (const clip of clips) {
        // Shapes on the main layer are left alone, since they may well be smaller than the frame.
        if (clip.trackId === mainId && !clip.shape && isSmallerThanFrame(clip)) fillFrame(clip, 1)
      }

      // Clips and layers are already read at this point, so an error while reading them leaves the
      // open project as it was.
      startAfresh()
      for (const [key, value] of Object.entries(source)) {
        // Assigning a key named __proto__ would change the prototype of the composition instead of
        // adding a field.
        if (!KNOWN_FIELDS.has(key) && key !== '__proto__')
          Object.assign(composition, { [key]: anything(value) })
      }
      Object.assign(composition, {
        width: size(source.width) ?? 1920,
        height: size(source.height) ?? 1080,
        fps: size(source.fps) ?? 30,
        extraAspects: [...new Set(readAspects(source.extraAspects))].slice(0, MAX_EXTRA_ASPECTS),
        tracks,
        clips,
        shelf: (listOf(readShelfItem)(source.shelf) ?? []).map(withUrl),
        cloudSync: source.cloudSync === true,
        snapMode: source.snapMode === true,
      } satisfies EditorComposition)
      captions.value = readCaptions(source.captions) ?? NO_CAPTIONS
    },

    setShelf(items: ShelfItem[]): void {
      // Copies the named fields and skips empty ones. For hasAudio only false is kept, so a
      // missing value does not mean silence.
      composition.shelf = items.map(({ orgFileId, srcUrl, mimeType, durationMs, label, hasAudio }) => ({
        orgFileId,
        ...(srcUrl && !isPageLocal(srcUrl) && { srcUrl }),
        ...(mimeType && { mimeType }),
        ...(durationMs && { durationMs }),
        ...(label && { label }),
        ...(hasAudio === false && { hasAudio }),
      }))
    },

    snapshotForSave(): SaveSnapshot {
      return { composition: savedComposition(toRaw(composition)), mediaRefs: mediaRefs() }
    },
  }
}
