/*
 * Drives a composition store with edits that are random but repeatable, for use in tests. Random
 * choices come from one seeded generator, so the same seed, starting composition and allowed edits
 * lead to the same run. `next` picks a name from the `edits` table and runs its entry as one step;
 * the entry draws its clips, times and values through the small helpers. The table's type follows
 * the store, so a new store function must either be listed as no edit or get an entry. Adding,
 * removing or reordering entries changes what existing seeds do.
 */
import { seededRandom } from '../fx/random'
import { clipEndMs } from '../media'
import type { CompositionStore } from '../store'
import { CAPTION_LOOKS } from '../text/captionLooks'
import type { EditorClip, MediaItem, TrackKind } from '../types'

/**
 * Keeps the names of members that are functions. The others map to never and so vanish from the
 * union; `never[]` accepts functions with whatever parameters.
 */
type Functions<T> = { [K in keyof T]: T[K] extends (...args: never[]) => unknown ? K : never }[keyof T]

/** Members that only read, and those that the runs call by themselves. */
type NoEdit =
  | 'clipsOf'
  | 'clipById'
  | 'selectionRange'
  | 'keyframeEditing'
  | 'canAddTrack'
  | 'trackKindOf'
  | 'hasRoomAt'
  | 'appendPositionOn'
  | 'snapModeOn'
  | 'mainGapCount'
  | 'neighborLimits'
  | 'isMainClip'
  | 'ownsItsSound'
  | 'linkedSetOf'
  | 'aiNeighbors'
  | 'getCaptionSegments'
  | 'captionSegmentsByLang'
  | 'mediaRefs'
  | 'snapshotForSave'
  | 'unresolvedClips'
  | 'planDragMove'
  | 'hasClipboard'
  | 'combinableReason'
  | 'compoundOf'
  | 'isCompound'
  | 'keyframeParts'
  | `${string}AtPlayhead`
  | 'fxLayerOf'
  | 'exportPayload'
  | 'tidyAnalysisPayload'
  | 'undo'
  | 'redo'
  | 'asOneStep'
  | 'beginGesture'
  | 'endGesture'
  | 'cancelGesture'
  | 'pushHistory'
  | 'coalesceHistory'
  | 'init'
  | 'loadComposition'
  | 'ensureAudioTrackPublic'
  | 'resetClipPlace' // a longer table would make other edits of the seeds that have found faults

// `splitAtPlayhead` and its like end like a reader's name but edit.
type EditName = Exclude<Functions<CompositionStore>, NoEdit> | 'splitAtPlayhead' | 'splitSelectedAtPlayhead'

/** Edits of which undo takes back nothing, or not all, on purpose: facts about files, settings, the shelf. */
export const NOT_UNDONE: ReadonlySet<EditName> = new Set<EditName>([
  'setProjectFps',
  'setExtraAspects',
  'setCloudSync',
  'setShelf',
  'swapMediaId',
  'markUnresolved',
  'restoreSource',
  'relinkSource',
  'setAiState',
  'resolveAiBlock',
  'updateAnimate',
  'resolveAnimateRender',
  'setVoiceState',
  'resolveVoiceBlock',
])

/** Edits that leave the clips of a linked pair at the mercy of the caller, or of a layer that is switched off. */
export const MAY_LOSE_STEP: ReadonlySet<EditName> = new Set<EditName>([
  'trimClip',
  'updateClip',
  'toggleTrackDisabled',
  'setClipSpeed',
  'setSpeedCurve',
  'setClipReversed',
  'setClipSource',
  'resolveClipSource',
  'relinkSource',
  'swapMediaId',
  'duplicateTrack',
])

/**
 * The order and number of draws are part of the outcome: one more draw in a helper shifts
 * everything that follows for a seed.
 */
export class RandomEdits {
  private readonly random: () => number

  constructor(
    private readonly comp: CompositionStore,
    seed: number,
  ) {
    // Runs after the field initialisers, so `edits` may use the generator only inside its
    // functions, not while the table is being built.
    this.random = seededRandom(seed)
  }

  /**
   * Whole numbers from 0 up to, but not including, the limit. A limit of 0 gives 0.
   */
  private below(limit: number): number {
    return Math.floor(this.random() * limit)
  }
  /**
   * The list must not be empty: the index is then 0 and the result undefined, which the cast hides
   * from the compiler.
   */
  private pick<T>(values: readonly T[]): T {
    return values[this.below(values.length)] as T
  }
  private coin(): boolean {
    return this.random() < 0.5
  }
  /**
   * Whole milliseconds within the first twelve seconds of the timeline.
   */
  private time(): number {
    return this.below(12_000)
  }
  /**
   * From -3000 to 2999, so moves and trims go both ways.
   */
  private delta(): number {
    return this.below(6000) - 3000
  }
  /**
   * Earlier edits may have removed the last clip. One is added to layer M then, so callers can
   * count on getting a clip.
   */
  private clip(): EditorClip {
    const clips = this.comp.composition.clips
    return clips.length > 0 ? this.pick(clips) : this.comp.addFileClip('M', this.media())
  }
  private id(): string {
    return this.clip().id
  }
  /**
   * At least one layer of the asked kind must exist, since the id is read from the pick without a
   * check. Without a kind, the choice is among all layers.
   */
  private track(kind?: TrackKind): string {
    return this.pick(this.comp.composition.tracks.filter(track => !kind || track.kind === kind)).id
  }
  /**
   * Only five ids are in use, so several clips soon share a file. Lengths run from 500 to 4499 ms.
   */
  private media(): MediaItem {
    const durationMs = 500 + this.below(4000)
    return {
      orgFileId: `new-${this.below(5)}`,
      srcUrl: 'https://media/new',
      mimeType: 'video/mp4',
      durationMs,
    }
  }
  /** A time within the clip, mostly. */
  private inside(clip: EditorClip): number {
    // The start can be hit, the end cannot. For a clip from 2000 to 5000 the latest time is 4999.
    return clip.startMs + this.below(clip.durationMs)
  }
  /**
   * Answers a time within the clip, not on the timeline. A clip without keyframes gives 0.
   */
  private keyframeOf(clip: EditorClip): number {
    return clip.keyframes?.length ? this.pick(clip.keyframes).atMs : 0
  }
  private spanOf(clip: EditorClip): string {
    return clip.fx?.length ? this.pick(clip.fx).id : ''
  }
  /**
   * Prefers the first clip that has timed effects, so edits of effects mostly find one to work on.
   * A random clip is drawn only when there is none.
   */
  private fxClip(): EditorClip {
    return this.comp.composition.clips.find(({ fx }) => fx) ?? this.clip()
  }
  /**
   * Likewise takes the first clip with a keyframe list, which lets keyframe edits pile up on one
   * clip and not spread thinly over many.
   */
  private keyedClip(): EditorClip {
    return this.comp.composition.clips.find(({ keyframes }) => keyframes) ?? this.clip()
  }
  private block(key: 'ai' | 'animate' | 'voice'): string {
    return this.comp.composition.clips.find(clip => clip[key])?.id ?? ''
  }
  /**
   * Only the exposure varies; the other values are neutral zeros, since the edits just need grades
   * that differ.
   */
  private grade() {
    const exposure = this.random()
    return { exposure, contrast: 0, saturation: 0, temperature: 0, tint: 0, highlights: 0, shadows: 0 }
  }
  private eq() {
    // The gain is 1 to 9 dB and never 0, so the equalizer always changes something.
    return { bands: [{ hz: 60, gainDb: 1 + this.below(9) }] }
  }
  private lines() {
    return Array.from({ length: 3 }, (_, i) => {
      // Starts lie about 700 ms apart but vary by up to 899, so lines can overlap or even swap
      // places: the first may start at 850 and the second at 700. A length of 0 is possible too.
      const startMs = this.below(900) + i * 700
      return { startMs, endMs: startMs + this.below(1500), text: `Line ${this.below(9)}` }
    })
  }

  /**
   * The Record type makes the compiler ask for an entry per edit name. Arguments are drawn when an
   * entry is run, so each run of the same edit gets new ones.
   */
  readonly edits: Record<EditName, () => unknown> = {
    // Project and selection
    setProjectSize: () => this.comp.setProjectSize(1080, 1920 + this.below(3)),
    setProjectFps: () => this.comp.setProjectFps(20 + this.below(40)),
    setExtraAspects: () => this.comp.setExtraAspects(['1:1']),
    setCloudSync: () => this.comp.setCloudSync(this.coin()),
    setShelf: () => this.comp.setShelf([{ orgFileId: 'shelf' }]),
    selectClip: () => this.comp.selectClip(this.id(), this.coin()),
    // Both draws may hit the same clip, which also tries a selection with a repeated id.
    setSelection: () => this.comp.setSelection([this.id(), this.id()]),
    clearSelection: () => this.comp.clearSelection(),
    selectFx: () => {
      // Held in a constant because the effect's id must come from the clip that is passed along
      // with it. A second call could draw another clip.
      const clip = this.fxClip()
      this.comp.selectFx(clip.id, this.spanOf(clip))
    },
    enterKeyframeEdit: () => {
      const clip = this.keyedClip()
      this.comp.enterKeyframeEdit(clip.id, this.keyframeOf(clip))
    },
    recordKeyframe: () => {
      const clip = this.keyedClip()
      this.comp.recordKeyframe(clip.id, this.keyframeOf(clip))
    },
    exitKeyframeEdit: () => this.comp.exitKeyframeEdit(),

    // Layers
    addTrack: () => this.comp.addTrack(this.pick(['video', 'audio', 'text'])),
    ensureAudioTrack: () => this.comp.ensureAudioTrack(),
    setTrackHeight: () => this.comp.setTrackHeight(this.track(), this.below(300)),
    renameTrack: () => this.comp.renameTrack(this.track(), `Layer ${this.below(9)}`),
    toggleTrackDisabled: () => this.comp.toggleTrackDisabled(this.track()),
    duplicateTrack: () => this.comp.duplicateTrack(this.track()),
    removeTrack: () => this.comp.removeTrack(this.track()),
    reorderTrackRelative: () => {
      // Both layers are drawn freely, so a layer may be asked to go before or after itself.
      const place = this.coin() ? 'before' : 'after'
      this.comp.reorderTrackRelative(this.track('video'), this.track('video'), place)
    },
    sweepAutoTracks: () => this.comp.sweepAutoTracks(),
    setSnapMode: () => this.comp.setSnapMode(this.coin()),
    packMainTrack: () => this.comp.packMainTrack(),
    removeClip: () => this.comp.removeClip(this.id()),
    removeSelectedClips: () => this.comp.removeSelectedClips(),

    // Adding
    addFileClip: () =>
      this.comp.addFileClip(this.track('video'), this.media(), this.coin() ? this.time() : undefined),
    addAiBlock: () => this.comp.addAiBlock(this.track('video'), this.pick(['video', 'image']), this.time()),
    addAnimateBlock: () => this.comp.addAnimateBlock(this.track('video'), this.time(), this.below(9000)),
    // Makes sure of an audio layer first, within the same step, so the block has one to go to even
    // after layers were removed.
    addVoiceBlock: () => this.comp.addVoiceBlock(this.comp.ensureAudioTrack().id, this.time()),
    addTextClip: () => this.comp.addTextClip('title', this.time()),
    addShapeClip: () => this.comp.addShapeClip('circle', this.time()),
    detachAudio: () => this.comp.detachAudio(this.id()),
    detachLink: () => this.comp.detachLink(this.id()),

    // Captions
    addCaptionClips: () => this.comp.addCaptionClips(this.lines()),
    // The two languages get lines of their own, so their times and texts usually differ.
    setCaptionLanguages: () => this.comp.setCaptionLanguages({ en: this.lines(), de: this.lines() }, 'en'),
    // May ask for a language before any captions exist in it.
    switchCaptionLang: () => this.comp.switchCaptionLang(this.pick(['en', 'de'])),
    setCaptionStyle: () => this.comp.setCaptionStyle(this.pick(CAPTION_LOOKS)),
    syncActiveCaptions: () => this.comp.syncActiveCaptions(),

    // Blocks
    setAiState: () => this.comp.setAiState(this.block('ai'), { status: 'generating' }),
    resolveAiBlock: () => this.comp.resolveAiBlock(this.block('ai'), this.media()),
    updateAnimate: () => this.comp.updateAnimate(this.block('animate'), { html: '<p>', status: 'ready' }),
    addAnimateMessage: () => this.comp.addAnimateMessage(this.block('animate'), { role: 'user', text: 'Hi' }),
    attachAnimateAsset: () =>
      this.comp.attachAnimateAsset(this.block('animate'), {
        mediaId: `m${this.below(3)}`,
        name: 'Logo.png',
        kind: 'image',
        mimeType: 'image/png',
        url: 'u',
      }),
    detachAnimateAsset: () => this.comp.detachAnimateAsset(this.block('animate'), 'logo'),
    setAnimateDuration: () => this.comp.setAnimateDuration(this.block('animate'), this.below(9000)),
    resolveAnimateRender: () => this.comp.resolveAnimateRender(this.block('animate'), this.media()),
    setVoiceState: () => this.comp.setVoiceState(this.block('voice'), { prompt: 'Hello' }),
    resolveVoiceBlock: () => this.comp.resolveVoiceBlock(this.block('voice'), this.media()),
    // Gives no address for the cleaned file. It can come later through `setCleanupSrcUrl`, which
    // uses the same id.
    applyVoiceCleanup: () =>
      this.comp.applyVoiceCleanup(this.id(), { orgFileId: 'clean', streamPath: '/clean', strength: 'light' }),
    setCleanupBypass: () => this.comp.setCleanupBypass(this.id(), this.coin()),
    // Takes effect only on a clip that plays the file `clean` at that moment, and otherwise tries
    // the case of an address that arrives too late.
    setCleanupSrcUrl: () => this.comp.setCleanupSrcUrl(this.id(), 'clean', 'https://media/clean'),
    removeVoiceCleanup: () => this.comp.removeVoiceCleanup(this.id()),

    // Media
    swapMediaId: () => this.comp.swapMediaId(this.clip().orgFileId ?? '', `swapped-${this.below(99)}`),
    markUnresolved: () =>
      this.comp.markUnresolved(this.clip().orgFileId ?? '', { fileName: 'a', reason: 'missing' }),
    restoreSource: () => this.comp.restoreSource(this.clip().orgFileId ?? '', 'https://media/back'),
    relinkSource: () => this.comp.relinkSource(this.clip().orgFileId ?? '', this.media()),
    resolveClipSource: () => this.comp.resolveClipSource(this.id(), this.media()),

    // Moving
    commitDragPlan: () => {
      const { comp } = this
      const anchor = this.clip()
      // Half of the time the selection is dragged along with the anchor, which may itself be
      // selected.
      const held = [anchor.id, ...(this.coin() ? comp.selectedClipIds : [])]
      // Linked partners are added for each held clip, so an id can occur more than once in the
      // list handed to the plan.
      const ids = held.flatMap(id => comp.linkedSetOf(id))
      // The magnet is the main layer, and there is one only while snap mode is on.
      const magnetTrackId = comp.snapModeOn() ? comp.mainTrack?.id : null
      // A target is drawn from the layers of the anchor's own kind, so a video clip is not sent to
      // an audio layer.
      const targetTrackId = this.coin() ? this.track(comp.trackKindOf(anchor.trackId) ?? 'video') : undefined
      const options = { snapEnabled: this.coin(), snapTolMs: 200, displaceMinMs: this.below(400) }
      // The plan is committed as soon as it is made, so it fits the composition it was worked out
      // for.
      comp.commitDragPlan(
        comp.planDragMove(ids, anchor.id, this.delta(), {
          ...options,
          magnetTrackId,
          targetTrackId,
          pushNeighbors: this.coin(),
          newLayer: this.random() < 0.1 ? 'above' : null,
        }),
      )
    },
    moveClip: () => this.comp.moveClip(this.id(), this.time()),
    moveClipToTrack: () => this.comp.moveClipToTrack(this.id(), this.track(), this.time()),
    retimeClips: () =>
      this.comp.retimeClips(
        [this.id(), this.id()].map(clipId => ({
          clipId,
          startMs: this.time(),
          durationMs: 500 + this.below(3000),
        })),
      ),
    moveClipToNewLayer: () => this.comp.moveClipToNewLayer(this.id(), 'below', this.time()),

    // Trimming and cutting
    trimClip: () => {
      const clip = this.clip()
      // For linked clips the caller trims every one.
      if (this.comp.linkedSetOf(clip.id).length > 1) return
      // The delta may exceed the clip's length, so the limits on shrinking and growing are reached
      // often.
      this.comp.trimClip(clip.id, this.coin() ? 'start' : 'end', this.delta())
    },
    trimLinked: () => this.comp.trimLinked(this.id(), this.coin() ? 'start' : 'end', this.delta()),
    // Both values go up to 11,999 ms while the files made here last at most 4499, so the clamping
    // to the source is put to use.
    setClipSource: () => this.comp.setClipSource(this.id(), { inMs: this.time(), durationMs: this.time() }),
    splitAtPlayhead: () => {
      // The time must lie in the clip that is named, so one draw serves both arguments.
      const clip = this.clip()
      this.comp.splitAtPlayhead(this.inside(clip), clip.id)
    },
    splitSelectedAtPlayhead: () => this.comp.splitSelectedAtPlayhead(this.time()),
    removeRanges: () => {
      const startMs = this.time()
      // The first range is at most 1499 ms long and the second starts 3000 after it, so they never
      // overlap. The first one can be empty.
      this.comp.removeRanges([
        { startMs, endMs: startMs + this.below(1500) },
        { startMs: startMs + 3000, endMs: startMs + 3400 },
      ])
    },

    // Clipboard and groups
    copySelection: () => this.comp.copySelection(),
    pasteClips: () => this.comp.pasteClips(this.time()),
    duplicateSelection: () => this.comp.duplicateSelection(),
    // Takes the first two clips of layer M. The list is shorter when the layer holds fewer, and
    // that case is tried as well.
    combineClips: () =>
      this.comp.combineClips(
        this.comp
          .clipsOf('M')
          .slice(0, 2)
          .map(({ id }) => id),
      ),
    uncombine: () => this.comp.uncombine(this.id()),
    fillSlotClip: () => this.comp.fillSlotClip(this.id(), this.media()),

    // Values
    updateClip: () => this.comp.updateClip(this.id(), { opacity: this.random() }),
    setClipVolume: () => this.comp.setClipVolume(this.id(), this.random() * 3),
    // Reaches from 0 to just under 5, which includes speeds close to a standstill.
    setClipSpeed: () => this.comp.setClipSpeed(this.id(), this.random() * 5),
    setSpeedCurve: () => {
      // Three points at the start, middle and end, with speeds from 0.2 to just under 4.2. The
      // coin below hands over null instead of the curve.
      const points = [0, 0.5, 1].map(atPct => ({ atPct, speed: 0.2 + this.random() * 4 }))
      this.comp.setSpeedCurve(this.id(), this.coin() ? { points, smooth: this.coin() } : null)
    },
    setClipReversed: () => this.comp.setClipReversed(this.id(), this.coin()),
    // Can be longer than the clip it fades.
    setClipFade: () => this.comp.setClipFade(this.id(), this.pick(['in', 'out']), this.below(3000)),
    setClipFadeCurve: () => this.comp.setClipFadeCurve(this.id(), 'in', 'logistic'),
    setTransition: () => this.comp.setTransition(this.id(), { type: 'fade', durationMs: 500 }),
    updateText: () => this.comp.updateText(this.id(), { content: `Text ${this.below(99)}` }),
    updateShape: () => this.comp.updateShape(this.id(), { widthPct: this.below(99) }),
    setShapeAnchor: () => this.comp.setShapeAnchor(this.id(), this.pick(['left', 'right'])),
    setShapeAnchorY: () => this.comp.setShapeAnchorY(this.id(), this.pick(['top', 'bottom'])),
    // Goes up to 199 percent, so a clip may land well outside the frame.
    setClipTransform: () => this.comp.setClipTransform(this.id(), { xPct: this.below(200), scale: 2 }),
    setClipColor: () => this.comp.setClipColor(this.id(), this.grade()),
    commitColor: () => this.comp.commitColor(this.id()),
    setClipEq: () => this.comp.setClipEq(this.id(), this.eq()),
    commitEq: () => this.comp.commitEq(this.id()),
    setClipFrame: () =>
      this.comp.setClipFrame(this.id(), { shape: 'circle', borderWidth: 1, borderColor: '#FFFFFF' }),
    addEffect: () => this.comp.addEffect(this.id(), { type: 'grain', amount: this.random() }),
    // Names the type that `addEffect` uses, so there is often something to update.
    updateEffect: () => this.comp.updateEffect(this.id(), 'grain', { amount: this.random() }),
    removeEffect: () => this.comp.removeEffect(this.id(), 'grain'),
    setEffects: () => this.comp.setEffects(this.id(), [{ type: 'blur', amount: 0.5 }]),
    applyMotionPreset: () => this.comp.applyMotionPreset(this.id(), 'pulse'),

    // Keyframes
    addKeyframe: () => {
      const clip = this.clip()
      // `addKeyframe` is given a time on the timeline, which is what `inside` answers.
      this.comp.addKeyframe(clip.id, this.inside(clip))
    },
    updateKeyframeAt: () => {
      const clip = this.keyedClip()
      // Keyframe times count from the clip's start, so the start is added to get the time on the
      // timeline. The entries that name a keyframe directly pass the time within the clip.
      this.comp.updateKeyframeAt(clip.id, clip.startMs + this.keyframeOf(clip), {
        xPct: this.below(99),
        volume: 1,
      })
    },
    moveKeyframe: () => {
      const clip = this.keyedClip()
      // The new time ignores the clip's length, so a keyframe can be sent past the end or onto
      // another one.
      this.comp.moveKeyframe(clip.id, this.keyframeOf(clip), this.below(3000))
    },
    removeKeyframe: () => {
      const clip = this.keyedClip()
      this.comp.removeKeyframe(clip.id, this.keyframeOf(clip))
    },
    clearKeyframes: () => this.comp.clearKeyframes(this.id()),
    setKeyframeEasing: () => {
      const clip = this.keyedClip()
      this.comp.setKeyframeEasing(clip.id, this.keyframeOf(clip), this.pick(['hold', 'custom', 'ease-in']))
    },
    setPropertyEasing: () => {
      const clip = this.keyedClip()
      this.comp.setPropertyEasing(clip.id, this.keyframeOf(clip), 'position', this.pick(['custom', null]))
    },
    setKeyframeHold: () => {
      const clip = this.keyedClip()
      this.comp.setKeyframeHold(clip.id, this.keyframeOf(clip), 'opacity', this.coin())
    },
    applyKeyframeEasingToAll: () => {
      const clip = this.keyedClip()
      this.comp.applyKeyframeEasingToAll(clip.id, this.keyframeOf(clip))
    },
    setAnimatedProp: () => {
      // Half of the draws go to a clip that already has keyframes, the others to one that may have
      // none.
      const clip = this.coin() ? this.keyedClip() : this.clip()
      const values = { opacity: this.random(), color: '#FF0000', volume: 1 }
      // Mixes values that do not suit each kind of clip, such as a colour and a volume, and tries
      // them with and without recording.
      this.comp.setAnimatedProp(clip.id, this.inside(clip), values, { record: this.coin() })
    },
    // Here and in the next three entries the time is not tied to the clip, so it often lies
    // outside it.
    setColorAt: () => this.comp.setColorAt(this.id(), this.time(), this.grade()),
    setEqAt: () => this.comp.setEqAt(this.id(), this.time(), this.eq()),
    // Null asks for no frame, which is something other than leaving the frame out.
    setFrameAt: () => this.comp.setFrameAt(this.id(), this.time(), null),
    setVolumeAt: () => this.comp.setVolumeAt(this.id(), this.time(), this.random()),

    // Timed effects
    addFx: () => {
      const atMs = this.below(3000)
      this.comp.addFx(this.id(), this.pick(['fade', 'snow', 'typewriter']), { atMs })
    },
    updateFx: () => {
      const clip = this.fxClip()
      // The length can be 0 or longer than the clip, so the effect's limits come into play.
      this.comp.updateFx(clip.id, this.spanOf(clip), { durationMs: this.below(3000) })
    },
    setFxType: () => {
      const clip = this.fxClip()
      this.comp.setFxType(clip.id, this.spanOf(clip), this.pick(['slide', 'glow']))
    },
    moveFx: () => {
      const clip = this.fxClip()
      // Negative deltas can push an effect towards a time before the clip.
      this.comp.moveFx(clip.id, this.spanOf(clip), this.delta())
    },
    resizeFx: () => {
      const clip = this.fxClip()
      this.comp.resizeFx(clip.id, this.spanOf(clip), this.pick(['start', 'end']), this.below(3000))
    },
    removeFx: () => {
      const clip = this.fxClip()
      this.comp.removeFx(clip.id, this.spanOf(clip))
    },
    setClipFx: () =>
      this.comp.setClipFx(this.id(), this.pick(['in', 'out']), { type: 'fade', durationMs: 500 }),
  }

  /** Runs one random edit of those allowed, as one step, and answers its name. */
  next(allowed: (name: EditName) => boolean = () => true): EditName {
    // The filter must leave at least one name. It also changes the list the draw points into, so
    // the same seed gives another run under another filter.
    const name = this.pick((Object.keys(this.edits) as EditName[]).filter(allowed))
    // The entries are arrow functions and keep their `this`, so they can be handed over bare.
    // Grouping them as one step lets one undo cover an entry that makes several store calls.
    this.comp.asOneStep(this.edits[name])
    return name
  }
}

/** Overlaps on a layer, in words. */
export function overlaps({ composition, clipsOf }: CompositionStore): string[] {
  return composition.tracks.flatMap(({ id }) => {
    // The latest end so far on this layer. The walk relies on `clipsOf` giving the clips in order
    // of their start.
    let endMs = 0
    return clipsOf(id).flatMap(clip => {
      // An overlap of up to 1 ms is let pass as rounding. A start below 0 is reported even without
      // a neighbour.
      const wrong = clip.startMs < endMs - 1 || clip.startMs < 0
      // The maximum keeps a short clip inside a long one from lowering the mark: after clips at 0
      // to 5000 and 1000 to 2000, one starting at 3000 is still reported.
      endMs = Math.max(endMs, clipEndMs(clip))
      return wrong ? [`${id}: ${clip.id} at ${clip.startMs}, free from ${endMs}`] : []
    })
  })
}
