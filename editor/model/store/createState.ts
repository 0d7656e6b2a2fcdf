/*
 * Builds the reactive composition and ties lookups, selection, snapshots and history to it. The
 * lookups are computed from the clip and track lists, so edits change only the composition and
 * never maintain an index. `state` is what the edit functions work on, while `derived` holds
 * values computed for reading. Some callbacks refer to constants declared further down, which
 * works because they run only after everything is set up.
 */
import { computed, markRaw, reactive, shallowRef, toRaw } from 'vue'
import { isCut } from '../clipTransitions'
import { clipEndMs, isOpenSlot } from '../media'
import { CAPTION_LOOKS, type CaptionLook } from '../text/captionLooks'
import type { EditorClip, EditorComposition } from '../types'
import { copyOf } from './copies'
import { createHistory } from './history'
import { settleLayers } from './layers'
import { createSelection } from './selection'
import { createSnapshots } from './snapshots'
import { inStartOrder, NO_CAPTIONS, type StoreState } from './state'

/**
 * One shared list, so that an empty layer yields the same reference each time.
 */
const NO_CLIPS: readonly EditorClip[] = []

export function createState() {
  const composition: EditorComposition = reactive({
    width: 1920,
    height: 1080,
    fps: 30,
    extraAspects: [],
    tracks: [],
    clips: [],
    snapMode: true,
    cloudSync: false,
  })
  const captionLook = shallowRef<CaptionLook>(CAPTION_LOOKS[0])
  const captions: StoreState['captions'] = {
    get value() {
      return composition.captions ?? NO_CAPTIONS
    },
    set value(sets) {
      // Compared by identity: only the `NO_CAPTIONS` object itself removes the field.
      if (sets === NO_CAPTIONS) delete composition.captions
      else composition.captions = markRaw(sets) // replaced as a whole, so nobody need watch its depths
      // Sets that name no look leave the present one in place.
      captionLook.value = sets.look ?? captionLook.value
    },
  }

  // Ids are read from the raw clips, so this map does not depend on each clip's id field, yet the
  // values it hands out are the reactive clips.
  const clipsById = computed(() => new Map(composition.clips.map(clip => [toRaw(clip).id, clip])))
  // Sorting before grouping leaves each layer's list in start order, which `mainJunctions` needs
  // to pair neighbours.
  const clipsByTrack = computed(() => groupBy(inStartOrder(composition.clips), clip => clip.trackId))
  const mainTrack = computed(() => composition.tracks.find(track => track.isMain))
  const durationMs = computed(() =>
    composition.clips.reduce((latest, clip) => Math.max(latest, clipEndMs(clip)), 0),
  )
  const mainJunctions = computed(() => {
    const clips = clipsOf(mainTrack.value?.id ?? '')
    return clips.flatMap((rightClip, i) => {
      const leftClip = clips[i - 1]
      if (!leftClip || !isCut(leftClip, rightClip)) return []
      return [{ leftClip, rightClip, atMs: rightClip.startMs }]
    })
  })
  const openSlots = computed(() => inStartOrder(composition.clips.filter(isOpenSlot)))

  const clip = (id: string | null | undefined) => (id ? clipsById.value.get(id) : undefined)
  const clipsOf = (trackId: string) => clipsByTrack.value.get(trackId) ?? NO_CLIPS

  const linked = computed(() => groupBy(composition.clips, clip => clip.linkGroupId))
  const combined = computed(() => groupBy(composition.clips, clip => clip.compoundId))
  // Clips without a link id are in no group, so each stands alone here instead of being linked to
  // all others without one.
  const linkedWith = (clip: EditorClip) => linked.value.get(clip.linkGroupId) ?? [clip]
  const combinedWith = (clip: EditorClip) => inStartOrder(combined.value.get(clip.compoundId) ?? [clip])

  const selection = createSelection({ clip, combinedWith, clips: () => composition.clips })
  const snapshots = createSnapshots({ composition, captions })

  function rememberRest(): () => void {
    const { cloudSync } = composition
    // A copy, so that later changes to the shelf do not reach what is remembered.
    const shelf = copyOf(composition.shelf)
    const look = captionLook.value
    const putSelectionBack = selection.remember()
    return () => {
      composition.cloudSync = cloudSync
      if (shelf) composition.shelf = shelf
      else delete composition.shelf
      captionLook.value = look
      putSelectionBack()
    }
  }

  const history = createHistory({
    ...snapshots,
    // Replaces the `apply` spread in above. The clips of a snapshot may lack some that are
    // selected, so the selection is cleaned after each one.
    apply(snapshot) {
      snapshots.apply(snapshot)
      selection.dropLost()
    },
    // Wrapped in a function because `state` is not yet initialised at this point.
    settle: () => settleLayers(state),
    rememberRest,
  })

  const state: StoreState = {
    composition,
    captions,
    captionLook,
    selection,
    history,
    clip,
    clipsOf,
    linkedWith,
    combinedWith,
    track: id => composition.tracks.find(track => track.id === id),
    mainTrack: () => mainTrack.value,
    isMainClip: ({ trackId }) => trackId === mainTrack.value?.id,
    insert(clip) {
      composition.clips.push(clip)
      // Returns the reactive clip, since writes to the plain object passed in would go unnoticed
      // by watchers.
      return reactive(clip)
    },
    remove(concerns) {
      // `concerns` receives raw clips, so it should compare ids or values and not identity with a
      // reactive clip.
      const left = toRaw(composition.clips).filter(clip => !concerns(clip))
      if (left.length === composition.clips.length) return
      composition.clips = left
      selection.dropLost()
    },
  }
  return { state, derived: { durationMs, mainJunctions, openSlots } }
}

/** Clips without a key belong to no group. */
function groupBy(clips: readonly EditorClip[], keyOf: (clip: EditorClip) => string | undefined) {
  const groups = new Map<string | undefined, EditorClip[]>()
  for (const clip of clips) {
    const key = keyOf(clip)
    const group = groups.get(key)
    // Without this, all clips lacking a key would form one large group.
    if (key === undefined) continue
    if (group) group.push(clip)
    else groups.set(key, [clip])
  }
  return groups
}
