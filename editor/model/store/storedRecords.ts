/*
 * Turns unknown values from a stored project into typed clips, layers, caption sets and shelf
 * items. Small readers for single values are combined into readers for records: first the reader
 * of each field, then the keys the record needs, then a function that gives the defaults. A reader
 * answers undefined for what it does not accept. Since the readers are constants built while the
 * module loads, each one must stand above those that use it.
 */
import { MAX_SPEED, MIN_SPEED } from '../limits'
import type {
  AiBlockState,
  AnimateAsset,
  AnimateBlock,
  AnimateMessage,
  AudioEq,
  CaptionAnim,
  CaptionWord,
  ClipFrame,
  ClipShape,
  ClipText,
  ClipTransform,
  ClipTransition,
  ColorGrade,
  CurvePoint,
  Easing,
  EasingCurve,
  EasingName,
  EditorClip,
  EditorTrack,
  FadeCurve,
  FxParamValue,
  FxSpan,
  Gradient,
  GradeCurves,
  Keyframe,
  LayerEffects,
  LayerGlow,
  LayerShadow,
  LegacyFx,
  LookEffect,
  ShapeStyle,
  ShelfItem,
  SpeedCurve,
  TemplateSlot,
  UnresolvedSource,
  VoiceBlock,
  VoiceCastMember,
  VoiceCleanup,
  VoiceMode,
  VoiceScriptLine,
} from '../types'
import type { CaptionLook } from '../text/captionLooks'
import type { CaptionSegment, CaptionSets } from './captionSegments'
import { above, flag, listOf, mapOf, name, number, only, orNull, record, text, within } from './readers'
import type { Reader } from './readers'

/** How every record of a stored project is read. Projects come from other versions, other people and old disks. */

const positive = within(0)
/**
 * For fields that are stored as true or left out: switching `reversed` off, for example, sets it
 * to undefined rather than false.
 */
const yes = only(true)
/**
 * The counterpart for hasAudio, where false is the one value that gets stored.
 */
const no = only(false)
/** Strangers' projects may hold what looks like an address of the cloud; files of this device are named freely. */
const mediaId: Reader<string> = value => {
  // An id starting with local: or music: may hold any characters after it, so "local:a/b" is kept.
  // Without such a start "a/b" is refused, while "ab12" passes.
  const id = name(value)
  return id && (/^(local|music):/.test(id) || !/[/\\?#%]/.test(id)) ? id : undefined
}

// ---- Movement ----

const easingName = only<EasingName>('linear', 'ease-in', 'ease-out', 'ease-in-out', 'hold', 'custom')
const easingCurve = record<EasingCurve>({ x1: number, y1: number, x2: number, y2: number }, [
  'x1',
  'y1',
  'x2',
  'y2',
])
/**
 * Spread into keyframes and effect spans, whose easing lies directly on the record; `easing` below
 * reads the same two fields as a record of their own.
 */
const easingFields = { easing: easingName, curve: easingCurve }
const linear = () => ({ easing: 'linear' }) as const
/**
 * Needs no key, so an empty object reads as linear.
 */
const easing = record<Easing>(easingFields, [], linear)
const point = record<CurvePoint>({ x: number, y: number }, ['x', 'y'])

/**
 * atPct is a fraction from 0 to 1, unlike positions such as a text's xPct, where 50 is the middle.
 * The speeds have the same bounds that setClipSpeed clamps to.
 */
const rampFields = {
  points: listOf(record({ atPct: within(0, 1), speed: within(MIN_SPEED, MAX_SPEED) }, ['atPct', 'speed'])),
  smooth: flag,
}
/**
 * Here `smooth` is needed as well, as this record has no defaults to take it from.
 */
const wholeRamp = record({ ...rampFields, from: number, to: number }, ['points', 'smooth', 'from', 'to'])
const speedCurve = record<SpeedCurve>(
  {
    ...rampFields,
    // The stretch must have a length: from 0.2 to 0.8 is kept, from 0.5 to 0.5 is dropped.
    // Dropping it leaves the rest of the curve readable, since `whole` is not among the needed
    // keys.
    whole(value) {
      const whole = wholeRamp(value)
      return whole && whole.from < whole.to ? whole : undefined
    },
  },
  ['points'],
  () => ({ smooth: false }),
)

/**
 * The first reader that accepts the value wins. With `??` an accepted 0 or false counts as an
 * answer; `||` would pass it over.
 */
const fxParam: Reader<FxParamValue> = value => text(value) ?? number(value) ?? flag(value)
/**
 * Without an easing the span runs linear, and without params it gets an empty map. `whole` is
 * optional, but once present it needs both its start and a length above 0.
 */
const fxSpan = record<FxSpan>(
  {
    ...easingFields,
    id: name,
    type: name,
    startMs: number,
    durationMs: number,
    params: mapOf(fxParam),
    whole: record({ startMs: number, durationMs: above(0) }, ['startMs', 'durationMs']),
  },
  ['id', 'type', 'startMs', 'durationMs'],
  () => ({ easing: 'linear', params: {} }),
)
const legacyFx = record<LegacyFx>({ type: name, durationMs: positive }, ['type'])

// ---- Look ----

const points = listOf(point)
/**
 * The defaults come from a function, so every record read gets its own four arrays and editing one
 * clip's curves cannot change another's.
 */
const curves = record<GradeCurves>({ master: points, r: points, g: points, b: points }, [], () => ({
  master: [],
  r: [],
  g: [],
  b: [],
}))
/**
 * Sliders run both ways from 0, which is also the default for each of them in the grade below. The
 * curves have no default and may stay absent.
 */
const slider = within(-1, 1)
const grade = record<ColorGrade>(
  {
    exposure: slider,
    contrast: slider,
    saturation: slider,
    temperature: slider,
    tint: slider,
    highlights: slider,
    shadows: slider,
    curves,
  },
  [],
  () => ({ exposure: 0, contrast: 0, saturation: 0, temperature: 0, tint: 0, highlights: 0, shadows: 0 }),
)
/**
 * A band needs its frequency and gain, while q may be missing. The cuts and the overall gain are
 * optional too.
 */
const eq = record<AudioEq>(
  {
    bands: listOf(record({ hz: above(0), gainDb: number, q: above(0) }, ['hz', 'gainDb'])),
    lowCutHz: positive,
    highCutHz: positive,
    gainDb: number,
  },
  ['bands'],
)
/**
 * Takes the first two colors and ignores further ones. A single color is no pair and gives
 * undefined.
 */
const duotone: Reader<[string, string]> = value => {
  const [shadows, highlights] = listOf(text)(value) ?? []
  return shadows !== undefined && highlights !== undefined ? [shadows, highlights] : undefined
}
const lookEffect = record<LookEffect>({ type: name, amount: number, colors: duotone }, ['type', 'amount'])

/**
 * Color and opacity must be stored; a missing offset or blur counts as 0. The glow below follows
 * the same pattern.
 */
const shadow = record<LayerShadow>(
  { color: text, opacity: number, xPct: number, yPct: number, blurPct: number },
  ['color', 'opacity'],
  () => ({ xPct: 0, yPct: 0, blurPct: 0 }),
)
const glow = record<LayerGlow>(
  { color: text, opacity: number, sizePct: number, spreadPct: number },
  ['color', 'opacity'],
  () => ({ sizePct: 0, spreadPct: 0 }),
)
/**
 * An effect may be null as well as absent, and nothing is filled in for either.
 */
const layerEffects = record<LayerEffects>({
  dropShadow: orNull(shadow),
  innerShadow: orNull(shadow),
  outerGlow: orNull(glow),
  innerGlow: orNull(glow),
})
/**
 * The stops are what a gradient cannot do without; kind and angle fall back to linear at 0
 * degrees.
 */
const gradient = record<Gradient>(
  {
    type: only('linear', 'radial', 'conic'),
    angleDeg: number,
    stops: listOf(record({ offset: within(0, 1), color: text }, ['offset', 'color'])),
  },
  ['stops'],
  () => ({ type: 'linear', angleDeg: 0 }),
)
const frame = record<ClipFrame>(
  {
    shape: only('circle', 'rounded', 'rect'),
    radiusPct: number,
    borderWidth: positive,
    borderColor: text,
    effects: layerEffects,
  },
  ['shape'],
  () => ({ borderWidth: 0, borderColor: '#FFFFFF' }),
)
/**
 * rotateDeg is optional and gets no default, so code that uses a transform has to cope without it.
 */
const transform = record<ClipTransform>({ xPct: number, yPct: number, scale: above(0), rotateDeg: number }, [
  'xPct',
  'yPct',
  'scale',
])

/**
 * Shared by a clip's shape and the shape values of a keyframe, so that both are read by the same
 * rules.
 */
const shapeStyleFields = {
  widthPct: number,
  heightPct: number,
  fill: orNull(text),
  strokeColor: orNull(text),
  strokeWidthPct: number,
  radiusPct: number,
}
/**
 * No fill, no stroke and square corners. The size is left out because both users of these defaults
 * demand it.
 */
const plainShape = () => ({ fill: null, strokeColor: null, strokeWidthPct: 0, radiusPct: 0 })
const shapeStyle = record<ShapeStyle>(shapeStyleFields, ['widthPct', 'heightPct'], plainShape)
/**
 * Adds to the shared style what belongs to the clip alone and is not read from keyframes: the
 * kind, gradient, effects and anchors.
 */
const shape = record<ClipShape>(
  {
    ...shapeStyleFields,
    kind: only('rect', 'circle', 'triangle', 'line'),
    gradient: orNull(gradient),
    effects: layerEffects,
    anchor: only('left', 'center', 'right'),
    anchorY: only('top', 'center', 'bottom'),
  },
  ['kind', 'widthPct', 'heightPct'],
  plainShape,
)

const captionWord = record<CaptionWord>(
  { text, startMs: number, endMs: number, xEm: number, wEm: number, emoji: flag },
  ['text', 'startMs', 'endMs', 'xEm', 'wEm'],
)
/**
 * All four parts are needed, the width of the line included. The styles lack 'classic', which a
 * caption look further down does accept.
 */
const captionAnim = record<CaptionAnim>(
  { style: only('pop', 'karaoke', 'pill'), highlight: text, words: listOf(captionWord), lineWEm: number },
  ['style', 'highlight', 'words', 'lineWEm'],
)
/**
 * With nothing but its content, a text reads as white, centered at 50/50 and 5 percent in size.
 * Font, gradient, effects and caption animation stay absent unless stored.
 */
const clipText = record<ClipText>(
  {
    content: text,
    fontSizePct: above(0),
    color: text,
    xPct: number,
    yPct: number,
    align: only('left', 'center', 'right'),
    bold: flag,
    italic: flag,
    background: orNull(text),
    fontFamily: text,
    gradient: orNull(gradient),
    effects: layerEffects,
    captionAnim,
  },
  ['content'],
  () => ({
    fontSizePct: 5,
    color: '#FFFFFF',
    xPct: 50,
    yPct: 50,
    align: 'center',
    bold: false,
    italic: false,
    background: null,
  }),
)

const opacity = within(0, 1)
/**
 * The same range as in setClipVolume: 1 is the default of a clip, 2 the most it can be raised to.
 * Keyframes share it.
 */
const volume = within(0, 2)
/**
 * Apart from its time a keyframe needs nothing. No values are filled in except the linear easing,
 * so a missing field still tells that this keyframe does not set it.
 */
const keyframe = record<Keyframe>(
  {
    ...easingFields,
    atMs: positive,
    xPct: number,
    yPct: number,
    scale: above(0),
    rotateDeg: number,
    opacity,
    fontSizePct: above(0),
    color: text,
    gradient: orNull(gradient),
    effects: layerEffects,
    shape: shapeStyle,
    frame: orNull(frame),
    volume,
    eq,
    grade,
    eases: mapOf(easing),
    hold: listOf(text),
  },
  ['atMs'],
  linear,
)
/**
 * Keyframes stored at 900, 0 and 400 come out as 0, 400 and 900. An empty list becomes undefined,
 * so a clip without keyframes has no list instead of an empty one.
 */
const keyframes: Reader<Keyframe[]> = value => {
  const read = listOf(keyframe)(value)?.sort((a, b) => a.atMs - b.atMs)
  return read && read.length > 0 ? read : undefined
}

// ---- Blocks ----

const ai = record<AiBlockState>(
  {
    prompt: text,
    status: only('empty', 'generating', 'error'),
    error: text,
    mode: only('continuous', 'independent'),
    aspect: only('16:9', '9:16', '1:1', '4:3', '3:4', '3:2', '2:3'),
    resolution: only('480p', '720p', '1080p', '1k', '2k'),
    quality: only('standard', 'high'),
  },
  [],
  () => ({ prompt: '', status: 'empty', mode: 'continuous' }),
)
/**
 * The asset must be fully identified, with its type and address; length and size are optional.
 */
const animateAsset = record<AnimateAsset>(
  {
    token: name,
    mediaId: name,
    name: text,
    kind: only('image', 'video'),
    mimeType: text,
    url: text,
    durationMs: positive,
    width: positive,
    height: positive,
  },
  ['token', 'mediaId', 'name', 'kind', 'mimeType', 'url'],
)
const animateMessage = record<AnimateMessage>(
  { id: name, at: number, role: only('user', 'assistant', 'event'), text, error: flag },
  ['id', 'role', 'text'],
  () => ({ at: 0 }),
)
/**
 * Only the html is needed. The other values describe a block that has not been rendered: 1920 by
 * 1080 at 30 frames per second, 5000 ms long, with new lists for assets and messages.
 */
const animate = record<AnimateBlock>(
  {
    html: text,
    width: above(0),
    height: above(0),
    fps: above(0),
    durationMs: above(0),
    assets: listOf(animateAsset),
    transcript: listOf(animateMessage),
    status: only('empty', 'thinking', 'ready', 'rendering'),
    error: orNull(text),
    renders: positive,
    renderedHtml: text,
    renderedAt: number,
  },
  ['html'],
  () => ({
    width: 1920,
    height: 1080,
    fps: 30,
    durationMs: 5000,
    assets: [],
    transcript: [],
    status: 'empty',
    error: null,
    renders: 0,
  }),
)
const voiceMode = only<VoiceMode>(
  'neutral',
  'energetic',
  'calm',
  'sympathetic',
  'serious',
  'excited',
  'whisper',
)
const castMember = record<VoiceCastMember>(
  { id: name, name: text, voiceId: text, voiceName: text, provider: text, mode: voiceMode, speed: above(0) },
  ['id', 'name', 'voiceId', 'voiceName', 'provider'],
  () => ({ mode: 'neutral', speed: 1 }),
)
/**
 * Unlike a cast member, a line gets no default mode or times; what was not stored stays undefined.
 */
const scriptLine = record<VoiceScriptLine>(
  { id: name, characterId: text, text, mode: voiceMode, startMs: number, pauseAfterMs: number },
  ['id', 'characterId', 'text'],
)
/**
 * Reads even an empty object, as an empty manual block without cast or script. The recorded file's
 * id passes the same check as a clip's file.
 */
const voice = record<VoiceBlock>(
  {
    status: only('empty', 'generating', 'done', 'error'),
    error: text,
    source: only('manual', 'prompt', 'video', 'recording'),
    prompt: text,
    instruction: text,
    cleanup: only('verbatim', 'natural', 'polished'),
    fit: only('none', 'speed'),
    cast: listOf(castMember),
    script: listOf(scriptLine),
    recordingOrgFileId: mediaId,
    recordingUrl: text,
    generatedDurationMs: number,
    linkedClipId: text,
  },
  [],
  () => ({ status: 'empty', source: 'manual', fit: 'none', cast: [], script: [] }),
)
/**
 * Both the original and the cleaned file must be named, but just the cleaned one needs its stream
 * path. Noise floors that were not stored become null.
 */
const voiceCleanup = record<VoiceCleanup>(
  {
    originalOrgFileId: mediaId,
    originalStreamPath: text,
    cleanedOrgFileId: mediaId,
    cleanedStreamPath: text,
    strength: only('light', 'standard', 'strong'),
    bypass: flag,
    noiseFloorBeforeDb: orNull(number),
    noiseFloorAfterDb: orNull(number),
  },
  ['originalOrgFileId', 'cleanedOrgFileId', 'cleanedStreamPath'],
  () => ({ strength: 'standard', bypass: false, noiseFloorBeforeDb: null, noiseFloorAfterDb: null }),
)
const unresolved = record<UnresolvedSource>({ fileName: text, reason: only('missing', 'upload-failed') }, [
  'fileName',
  'reason',
])
const slot = record<TemplateSlot>(
  { key: text, label: text, kind: only('media', 'text'), hint: text },
  ['kind'],
  () => ({
    key: '',
    label: '',
  }),
)

// ---- Project ----

const fadeCurve = only<FadeCurve>('linear', 'exponential', 'logistic')
const transition = record<ClipTransition>({ type: name, durationMs: above(0) }, ['type', 'durationMs'])

/**
 * A clip without an id, layer, source type, start or length cannot be read. Just five plain values
 * get a default; other fields stay undefined, which the edits allow for, as in `clip.reversed ??
 * false`. Speed and volume keep to the ranges the edits clamp to.
 */
export const readClip = record<EditorClip>(
  {
    id: name,
    trackId: name,
    sourceType: only('file', 'ai-video', 'ai-image', 'ai-voice', 'animate', 'text', 'shape'),
    orgFileId: mediaId,
    srcUrl: text,
    mimeType: text,
    srcDurationMs: above(0),
    label: text,
    startMs: positive,
    durationMs: above(0),
    inMs: positive,
    volume,
    muted: flag,
    opacity,
    transitionAfter: orNull(transition),
    hasAudio: no,
    audioDetached: yes,
    linkGroupId: name,
    compoundId: name,
    speed: within(MIN_SPEED, MAX_SPEED),
    speedCurve,
    reversed: yes,
    fadeInMs: positive,
    fadeOutMs: positive,
    fadeInCurve: fadeCurve,
    fadeOutCurve: fadeCurve,
    eq,
    color: grade,
    frame,
    transform,
    keyframes,
    animatedKeys: listOf(text),
    effects: listOf(lookEffect),
    fx: listOf(fxSpan),
    fxIn: legacyFx,
    fxOut: legacyFx,
    text: clipText,
    isCaption: yes,
    captionLine: record({ startMs: number, endMs: number }, ['startMs', 'endMs']),
    shape,
    slot,
    ai,
    animate,
    alphaVideo: yes,
    voice,
    voiceCleanup,
    unresolved,
  },
  ['id', 'trackId', 'sourceType', 'startMs', 'durationMs'],
  () => ({ inMs: 0, volume: 1, muted: false, opacity: 1, transitionAfter: null }),
)

/**
 * Height and the switches get no default, so isMain and disabled may be undefined, which counts as
 * false where they are tested.
 */
export const readTrack = record<EditorTrack>(
  {
    id: name,
    kind: only('video', 'audio', 'text'),
    label: text,
    isMain: flag,
    height: above(0),
    disabled: flag,
    autoCreated: flag,
  },
  ['id', 'kind'],
  () => ({ label: '' }),
)

const captionLook = record<CaptionLook>(
  {
    key: text,
    label: text,
    style: only('classic', 'pop', 'karaoke', 'pill'),
    highlight: text,
    fontKey: text,
    fontSizePct: above(0),
    yPct: number,
    bold: flag,
    uppercase: flag,
    emojis: flag,
    background: orNull(text),
    color: text,
  },
  ['key', 'style', 'highlight'],
  () => ({ label: '' }),
)
/**
 * A segment and its words carry the same three fields; a segment may lack its words, but not its
 * own times.
 */
const spokenTimes = { text, startMs: number, endMs: number }
const captionSegment = record<CaptionSegment>(
  { ...spokenTimes, words: listOf(record(spokenTimes, ['text', 'startMs', 'endMs'])) },
  ['text', 'startMs', 'endMs'],
)
/**
 * `active` is not demanded here, because readCaptions settles it.
 */
const captionSets = record<CaptionSets>(
  { active: text, byLang: mapOf(listOf(captionSegment)), look: captionLook },
  ['byLang'],
)
/**
 * The active language must be one of those read: with 'en' active and just 'de' stored, it becomes
 * empty. hasOwn keeps a name every object inherits, such as toString, from passing as a language.
 */
export const readCaptions: Reader<CaptionSets> = value => {
  const sets = captionSets(value)
  return sets && { ...sets, active: Object.hasOwn(sets.byLang, sets.active) ? sets.active : '' }
}

/**
 * The file id is enough for an item on the shelf; a missing length or label stays undefined.
 */
export const readShelfItem = record<ShelfItem>(
  { orgFileId: mediaId, srcUrl: text, mimeType: text, durationMs: positive, label: text, hasAudio: no },
  ['orgFileId'],
)
