import { markRaw } from 'vue'
import { MAX_EXTRA_ASPECTS, soundFps } from './limits'
import { addEdits, type SourcePart } from './store/adding'
import { animatedPropEdits } from './store/animatedProps'
import { blockEdits, type ResultFile } from './store/blocks'
import { captionEdits } from './store/captions'
import { clipboardEdits } from './store/clipboard'
import { clipValueEdits } from './store/clipValues'
import { combineEdits } from './store/combining'
import { copyOf } from './store/copies'
import { createState } from './store/createState'
import { fxEdits } from './store/fxEdits'
import { keyframeEdits } from './store/keyframeEdits'
import { keyframeRows } from './store/keyframeRows'
import { mediaFacts } from './store/mediaFacts'
import { moveEdits } from './store/moving'
import type { StepOption } from './store/options'
import { hasSound, renderPayload } from './store/payload'
import { retimingEdits, type ClipPlacement } from './store/retiming'
import { saveAndLoad } from './store/saveLoad'
import type { KeyframeEdit } from './store/selection'
import { shapeAnchorEdits } from './store/shapeAnchors'
import { speedAndFadeEdits } from './store/speedAndFades'
import { splitEdits } from './store/splitting'
import { fillsFrame } from './store/state'
import { trackEdits } from './store/trackEdits'
import { trimEdits } from './store/trimming'
import { valueReaders } from './store/valuesAt'
import { voiceCleanupEdits, type CleanedFile } from './store/voiceCleanup'
import type { DragOptions, DragPlan } from './store/dragPlan'
import type { AnimatedValues, KeyframeRow } from './store/animatedValues'
import type { CaptionsByLanguage, CaptionSegment } from './store/captionSegments'
import type { RenderPayload } from './store/payloadTypes'
import type { FxLayer } from './fx/entry'
import type { CaptionLook } from './text/captionLooks'
import type {
  AiBlockState,
  AnimateAsset,
  AnimateBlock,
  AnimateMessage,
  AspectKey,
  AudioEq,
  ClipFrame,
  ClipShape,
  ClipText,
  ClipTransform,
  ClipTransition,
  ColorGrade,
  EasingCurve,
  EasingName,
  EditorClip,
  EditorComposition,
  EditorTrack,
  FadeCurve,
  FxParamValue,
  FxSpan,
  Gradient,
  Keyframe,
  LayerEffects,
  LegacyFx,
  LookEffect,
  MediaItem,
  MediaRef,
  SaveSnapshot,
  ShapeStyle,
  ShelfItem,
  SpeedCurve,
  TrackKind,
  UnresolvedSource,
  VoiceBlock,
} from './types'

/**
 * The editing state of one open editor, with every operation that changes it. All values are reactive.
 *
 * An operation marked "live" makes no undo step of its own. Whoever calls one from a gesture puts the gesture
 * between `beginGesture` and `endGesture`, or the calls inside `asOneStep`: whatever was written in between is
 * then one step, and none when nothing changed.
 */
export interface CompositionStore {
  // ---- State ----
  /** Never replaced, but its `tracks`, `clips` and the clip records are: keep ids, not records. */
  readonly composition: EditorComposition
  readonly durationMs: number
  readonly mainTrack: EditorTrack | null
  /** Cuts between touching clips of the main track. */
  readonly mainJunctions: { leftClip: EditorClip; rightClip: EditorClip; atMs: number }[]
  /** A template's places for media that are still empty. */
  readonly openSlots: EditorClip[]
  /** In start order. Not to be changed. */
  clipsOf(trackId: string): readonly EditorClip[]
  clipById(clipId: string): EditorClip | null
  setProjectSize(width: number, height: number): void
  setProjectFps(fps: number): void
  setExtraAspects(keys: AspectKey[]): void
  /** Live. */
  setCloudSync(on: boolean): void

  // ---- Selection ----
  /** The primary selection. Setting an id that is not selected selects it alone; null clears the selection. */
  selectedClipId: string | null
  selectedClipIds: string[]
  readonly selectedClip: EditorClip | null
  selectClip(clipId: string | null, toggle?: boolean): void
  setSelection(clipIds: string[]): void
  clearSelection(): void
  /** Of the selected clips that are not captions. */
  selectionRange(): { startMs: number; endMs: number; clips: EditorClip[] } | null
  selectedFxId: string | null
  readonly selectedFx: { clip: EditorClip; span: FxSpan } | null
  selectFx(clipId: string | null, spanId: string | null): void
  /** The keyframe being edited; `atMs` counts from the clip's start. */
  kfEdit: KeyframeEdit | null
  enterKeyframeEdit(clipId: string, atMs: number): void
  /** Edits the keyframe, and has the timeline show it until the editing ends. */
  recordKeyframe(clipId: string, atMs: number): void
  exitKeyframeEdit(): void
  keyframeEditing(clipId: string): boolean

  // ---- Undo ----
  readonly canUndo: boolean
  readonly canRedo: boolean
  undo(): void
  redo(): void
  /** Everything that `work` changes is one undo step. When it throws, nothing has changed. */
  asOneStep<T>(work: () => T): T
  /** Until the matching `endGesture`, everything that changes is one undo step. */
  beginGesture(): void
  endGesture(): void
  /** Ends the gesture and takes back what it changed. */
  cancelGesture(): void
  /** Remembers the state as it is now as an undo step. */
  pushHistory(): void
  readonly historyDepth: number
  /** Makes one undo step of all that were pushed since `historyDepth` had this value. */
  coalesceHistory(depth: number): void

  // ---- Layers ----
  canAddTrack(kind: TrackKind): boolean
  addTrack(kind: TrackKind, options?: { afterTrackId?: string; autoCreated?: boolean }): EditorTrack | null
  /** The first audio layer that is switched on, made when there is none. Live. */
  ensureAudioTrack(): EditorTrack
  ensureAudioTrackPublic(): EditorTrack
  trackKindOf(trackId: string): TrackKind | null
  /** Live. */
  setTrackHeight(trackId: string, px: number): void
  renameTrack(trackId: string, name: string): void
  toggleTrackDisabled(trackId: string): void
  duplicateTrack(trackId: string): EditorTrack | null
  removeTrack(trackId: string): boolean
  /** Live. */
  reorderTrackRelative(trackId: string, otherTrackId: string, place: 'before' | 'after'): void
  hasRoomAt(trackId: string, atMs: number, durationMs: number): boolean
  appendPositionOn(trackId: string): number
  /** Removes layers that were made automatically and are empty. Live. */
  sweepAutoTracks(): void
  snapModeOn(): boolean
  setSnapMode(on: boolean): void
  mainGapCount(): number
  /** Closes the gaps of the main track. Live. */
  packMainTrack(): boolean
  neighborLimits(clipId: string): { prevEndMs: number; nextStartMs: number }
  isMainClip(clip: EditorClip): boolean
  removeClip(clipId: string): void
  removeSelectedClips(): void

  // ---- Adding ----
  addFileClip(trackId: string, media: MediaItem, atMs?: number, part?: SourcePart): EditorClip
  addAiBlock(trackId: string, kind: 'video' | 'image', atMs?: number): EditorClip | null
  addAnimateBlock(trackId: string, atMs?: number, durationMs?: number): EditorClip | null
  addVoiceBlock(
    trackId: string,
    atMs?: number,
    options?: { lengthMs?: number; label?: string },
  ): EditorClip | null
  addTextClip(presetKey: string, atMs: number, trackId?: string): EditorClip | null
  addShapeClip(presetKey: string, atMs: number, trackId?: string): EditorClip | null
  detachAudio(clipId: string): EditorClip | null
  ownsItsSound(clip: EditorClip): boolean
  detachLink(clipId: string): void
  linkedSetOf(clipId: string): string[]
  aiNeighbors(clipId: string): { left: EditorClip | null; right: EditorClip | null }

  // ---- Captions ----
  readonly captionState: { active: string; languages: string[]; hasCaptions: boolean; look: CaptionLook }
  addCaptionClips(segments: CaptionSegment[]): number
  getCaptionSegments(): CaptionSegment[]
  captionSegmentsByLang(): CaptionsByLanguage
  setCaptionLanguages(byLanguage: CaptionsByLanguage, active: string, look?: CaptionLook): number
  switchCaptionLang(language: string): boolean
  setCaptionStyle(look: CaptionLook): number
  syncActiveCaptions(): void

  // ---- Creating, loading, saving ----
  init(seed: MediaItem[], size?: { width: number; height: number; fps?: number }): void
  /** Takes any record, also a damaged or foreign one. */
  loadComposition(stored: unknown, urls?: Record<string, string>): void
  /** Live. */
  setShelf(items: ShelfItem[]): void
  mediaRefs(): MediaRef[]
  snapshotForSave(): SaveSnapshot

  // ---- Blocks and their results ----
  /** Live. */
  setAiState(clipId: string, patch: Partial<AiBlockState>): void
  /** Live: the arrival of the media is not a step of its own. */
  resolveAiBlock(clipId: string, media: ResultFile): void
  /** Live. */
  updateAnimate(clipId: string, patch: Partial<AnimateBlock>): void
  /** Live. */
  addAnimateMessage(
    clipId: string,
    message: Pick<AnimateMessage, 'role' | 'text' | 'error'>,
  ): AnimateMessage | null
  /** Live. */
  attachAnimateAsset(
    clipId: string,
    asset: Omit<AnimateAsset, 'token'> & { token?: string },
  ): AnimateAsset | null
  /** Live. */
  detachAnimateAsset(clipId: string, token: string): void
  setAnimateDuration(clipId: string, durationMs: number): void
  resolveAnimateRender(clipId: string, file: ResultFile & { alpha?: boolean }): void
  /** Live. */
  setVoiceState(clipId: string, patch: Partial<VoiceBlock>): void
  resolveVoiceBlock(clipId: string, file: ResultFile): void
  applyVoiceCleanup(clipId: string, cleaned: CleanedFile): void
  /** Answers the media id whose address must be found for `setCleanupSrcUrl`, or null. */
  setCleanupBypass(clipId: string, bypass: boolean): string | null
  /** Live. */
  setCleanupSrcUrl(clipId: string, mediaId: string, url: string): void
  /** Answers like `setCleanupBypass`. */
  removeVoiceCleanup(clipId: string): string | null

  // ---- Media that moved. These are facts about files, so undo never takes them back. ----
  swapMediaId(oldId: string, newId: string): void
  markUnresolved(mediaId: string, mark: UnresolvedSource): boolean
  restoreSource(mediaId: string, url: string): boolean
  relinkSource(mediaId: string, target: { orgFileId: string; srcUrl: string; mimeType?: string }): boolean
  unresolvedClips(): EditorClip[]
  /** Replaces the media of every clip that uses the same file as this one. */
  resolveClipSource(clipId: string, media: Pick<MediaItem, 'orgFileId' | 'srcUrl'> & Partial<MediaItem>): void

  // ---- Moving ----
  /** Changes nothing. */
  planDragMove(clipIds: string[], anchorId: string, deltaMs: number, options?: DragOptions): DragPlan
  commitDragPlan(plan: DragPlan): boolean
  moveClip(clipId: string, toMs: number, options?: { snapToleranceMs?: number; playheadMs?: number }): void
  moveClipToTrack(clipId: string, trackId: string, atMs: number): void
  moveClipToNewLayer(clipId: string, place: 'above' | 'below', atMs: number): EditorTrack | null

  // ---- Trimming and cutting ----
  trimClip(clipId: string, edge: 'start' | 'end', deltaMs: number): void
  /** Trims a clip together with everything linked to it. */
  trimLinked(clipId: string, edge: 'start' | 'end', deltaMs: number): void
  setClipSource(clipId: string, patch: { inMs?: number; durationMs?: number }): void
  /** New starts and lengths for many clips at once. What lies in their way goes to another layer. */
  retimeClips(placements: readonly ClipPlacement[]): void
  /** Answers the right-hand part. */
  splitAtPlayhead(atMs: number, clipId?: string): EditorClip | null
  splitSelectedAtPlayhead(atMs: number): number
  removeRanges(ranges: { startMs: number; endMs: number }[]): { removedMs: number; cuts: number } | null

  // ---- Clipboard, combined clips, template slots ----
  copySelection(): number
  pasteClips(atMs: number): string[]
  duplicateSelection(): string[]
  hasClipboard(): boolean
  combineClips(clipIds: string[]): { compoundId: string } | { error: string }
  combinableReason(clipIds: string[]): string | null
  uncombine(clipId: string): boolean
  compoundOf(clipId: string): EditorClip[]
  isCompound(clipId: string): boolean
  fillSlotClip(clipId: string, media: MediaItem): { ok: true } | { ok: false; reason: string }

  // ---- Plain values of a clip ----
  updateClip(clipId: string, patch: Partial<EditorClip>, options?: StepOption): void
  /** Live. */
  setClipVolume(clipId: string, volume: number): void
  /** Live. */
  setClipSpeed(clipId: string, speed: number): void
  setSpeedCurve(clipId: string, curve: SpeedCurve | null, options?: StepOption): void
  setClipReversed(clipId: string, reversed: boolean, options?: StepOption): void
  /** Live. */
  setClipFade(clipId: string, edge: 'in' | 'out', durationMs: number): void
  setClipFadeCurve(clipId: string, edge: 'in' | 'out', curve: FadeCurve): void
  setTransition(clipId: string, transition: ClipTransition | null): void
  updateText(clipId: string, patch: Partial<ClipText>, options?: StepOption): void
  updateShape(clipId: string, patch: Partial<ClipShape>, options?: StepOption): void
  setShapeAnchor(clipId: string, anchor: 'left' | 'center' | 'right'): void
  setShapeAnchorY(clipId: string, anchor: 'top' | 'center' | 'bottom'): void
  /** Live. */
  setClipTransform(clipId: string, patch: Partial<ClipTransform>): void
  /** Back to the place and size of a new clip on its layer, for good. What else moves in it goes on. */
  resetClipPlace(clipId: string): void
  /** Live unless `snapshot` is true; `commitColor` then makes the step, back to before the first live call. */
  setClipColor(clipId: string, grade: ColorGrade | null, options?: StepOption): void
  commitColor(clipId: string): void
  /** As `setClipColor`, with `commitEq`. */
  setClipEq(clipId: string, eq: AudioEq | null, options?: StepOption): void
  commitEq(clipId: string): void
  setClipFrame(clipId: string, frame: ClipFrame | null): void
  addEffect(clipId: string, effect: LookEffect): boolean
  /** Live. */
  updateEffect(clipId: string, type: string, patch: Partial<LookEffect>): void
  removeEffect(clipId: string, type: string): void
  setEffects(clipId: string, effects: LookEffect[]): void
  /** With the width by height of its picture, a drift over the main layer leaves no bars beside that. */
  applyMotionPreset(clipId: string, presetKey: string, pictureAspect?: number): boolean

  // ---- Keyframes. `atMs` is on the timeline, `clipMs` counts from the clip's start. ----
  addKeyframe(clipId: string, atMs: number): Keyframe | null
  /** Live. */
  updateKeyframeAt(clipId: string, atMs: number, values: AnimatedValues): boolean
  /** Answers where the keyframe is afterwards. */
  moveKeyframe(clipId: string, clipMs: number, toClipMs: number, options?: StepOption): number | null
  removeKeyframe(clipId: string, clipMs: number): void
  clearKeyframes(clipId: string): void
  setKeyframeEasing(
    clipId: string,
    clipMs: number,
    easing: EasingName,
    curve?: EasingCurve,
    options?: StepOption,
  ): void
  setPropertyEasing(
    clipId: string,
    clipMs: number,
    channel: string,
    easing: EasingName | null,
    curve?: EasingCurve,
    options?: StepOption,
  ): boolean
  setKeyframeHold(clipId: string, clipMs: number, channel: string, on: boolean, options?: StepOption): boolean
  applyKeyframeEasingToAll(clipId: string, clipMs: number): boolean
  setAnimatedProp(clipId: string, atMs: number, values: AnimatedValues, options?: { record?: boolean }): void
  keyframeParts(clip: EditorClip, layerKind: string): KeyframeRow[]

  // ---- Values at a timeline time; written to the keyframe there while it is being edited ----
  keyframeAtPlayhead(clip: EditorClip, atMs: number): Keyframe | null
  transformAtPlayhead(clip: EditorClip, atMs: number): ClipTransform
  fillAtPlayhead(clip: EditorClip, atMs: number): { color: string; gradient: Gradient | null }
  layerEffectsAtPlayhead(clip: EditorClip, atMs: number): LayerEffects | undefined
  shapeAtPlayhead(clip: EditorClip, atMs: number): ShapeStyle | null
  gradeAtPlayhead(clip: EditorClip, atMs: number): ColorGrade | null
  frameAtPlayhead(clip: EditorClip, atMs: number): ClipFrame | null
  volumeAtPlayhead(clip: EditorClip, atMs: number): number
  eqAtPlayhead(clip: EditorClip, atMs: number): AudioEq | null
  setColorAt(clipId: string, atMs: number, grade: ColorGrade | null, options?: StepOption): void
  setEqAt(clipId: string, atMs: number, eq: AudioEq | null, options?: StepOption): void
  setFrameAt(clipId: string, atMs: number, frame: ClipFrame | null): void
  setVolumeAt(clipId: string, atMs: number, volume: number): void

  // ---- Timed effects; their times count from the clip's start ----
  fxLayerOf(clip: EditorClip): FxLayer | null
  addFx(
    clipId: string,
    key: string,
    options?: {
      atMs?: number
      durationMs?: number
      params?: Record<string, FxParamValue>
      easing?: EasingName
      select?: boolean
    },
  ): FxSpan | null
  updateFx(
    clipId: string,
    spanId: string,
    patch: Partial<Pick<FxSpan, 'params' | 'easing' | 'curve' | 'startMs' | 'durationMs'>>,
    options?: StepOption,
  ): void
  setFxType(clipId: string, spanId: string, key: string): void
  moveFx(clipId: string, spanId: string, startMs: number, options?: StepOption): number | null
  resizeFx(
    clipId: string,
    spanId: string,
    edge: 'start' | 'end',
    clipMs: number,
    options?: StepOption,
  ): number | null
  removeFx(clipId: string, spanId: string): void
  /** Replaces the entrance or exit by one of the older presets; null removes it. */
  setClipFx(clipId: string, edge: 'in' | 'out', preset: LegacyFx | null): void

  // ---- For renderers and analysis ----
  exportPayload(): RenderPayload
  /** Null when there is nothing to listen to. */
  tidyAnalysisPayload(): RenderPayload | null
}

/** A new store, empty until `init` or `loadComposition` fills it. */
export function createCompositionStore(): CompositionStore {
  const { state, derived } = createState()
  const { composition, selection, history } = state

  const clipValues = clipValueEdits(state)
  const keyframes = keyframeEdits(state, clipValues)
  const { captionState, ...captions } = captionEdits(state)

  // Families of edits hand over functions only. What is read as a value stands here, so that it stays reactive.
  return markRaw({
    ...trackEdits(state),
    ...addEdits(state),
    ...captions,
    ...saveAndLoad(state),
    ...blockEdits(state),
    ...voiceCleanupEdits(state),
    ...mediaFacts(state),
    ...moveEdits(state),
    ...trimEdits(state),
    ...retimingEdits(state),
    ...splitEdits(state),
    ...clipboardEdits(state),
    ...combineEdits(state),
    ...speedAndFadeEdits(state),
    ...clipValues,
    ...shapeAnchorEdits(state),
    ...keyframes,
    ...animatedPropEdits(state, keyframes, clipValues),
    ...valueReaders(state),
    ...fxEdits(state),
    keyframeParts: (clip, layerKind) => keyframeRows(clip, layerKind, fillsFrame(state, clip)),
    exportPayload: () => renderPayload(copyOf(composition)),
    tidyAnalysisPayload() {
      const payload = renderPayload(copyOf(composition))
      return hasSound(payload) ? payload : null
    },

    composition,
    clipsOf: state.clipsOf,
    clipById: clipId => state.clip(clipId) ?? null,
    get durationMs() {
      return derived.durationMs.value
    },
    get mainTrack() {
      return state.mainTrack() ?? null
    },
    get mainJunctions() {
      return derived.mainJunctions.value
    },
    get openSlots() {
      return derived.openSlots.value
    },
    get captionState() {
      return captionState.value
    },
    setProjectSize(width, height) {
      if (!(Number.isFinite(width) && Number.isFinite(height))) return
      history.record()
      Object.assign(composition, { width, height })
    },
    setProjectFps(fps) {
      if (!Number.isFinite(fps)) return
      history.record()
      composition.fps = soundFps(fps)
    },
    setExtraAspects(keys) {
      history.record()
      composition.extraAspects = [...new Set(keys)].slice(0, MAX_EXTRA_ASPECTS)
    },
    setCloudSync(on) {
      composition.cloudSync = on
    },

    get selectedClipId() {
      return selection.primaryId.value
    },
    set selectedClipId(id) {
      selection.primaryId.value = id
    },
    get selectedClipIds() {
      return selection.ids.value
    },
    set selectedClipIds(ids) {
      selection.ids.value = ids
    },
    get selectedClip() {
      return selection.selectedClip.value
    },
    selectClip: selection.select,
    setSelection: selection.set,
    clearSelection: selection.clear,
    selectionRange: selection.range,
    get selectedFxId() {
      return selection.fxId.value
    },
    set selectedFxId(id) {
      selection.fxId.value = id
    },
    get selectedFx() {
      return selection.selectedFx.value
    },
    selectFx: selection.selectFx,
    get kfEdit() {
      return selection.kfEdit.value
    },
    set kfEdit(edit) {
      selection.kfEdit.value = edit
    },
    enterKeyframeEdit: selection.enterKeyframeEdit,
    recordKeyframe: selection.recordKeyframe,
    exitKeyframeEdit() {
      selection.kfEdit.value = null
    },
    keyframeEditing: clipId => selection.kfEdit.value?.clipId === clipId,

    get canUndo() {
      return history.canUndo
    },
    get canRedo() {
      return history.canRedo
    },
    get historyDepth() {
      return history.depth
    },
    undo: history.undo,
    redo: history.redo,
    asOneStep: history.asOneStep,
    beginGesture: history.begin,
    endGesture: history.end,
    cancelGesture: history.cancel,
    pushHistory: history.record,
    coalesceHistory: history.coalesce,
  } satisfies CompositionStore)
}
