/*
 * Turns recognised speech, kept per language in `state.captions`, into caption clips on a text
 * layer, and reads them back once they were edited on the timeline. On the way out, lines get
 * display times that don't overlap, then text and perhaps a word animation, and replace the
 * caption clips already there. On the way back, clips are matched with the stored lines, so that
 * letter case and word times survive a look in capitals. Clips are the truth for the active
 * language and the store is for the others, so edits have to be read before the clips are
 * rewritten.
 */
import { computed } from 'vue'
import { MIN_CLIP_MS } from '../limits'
import { clipEndMs } from '../media'
import { pickCaptionEmoji } from '../text/captionEmoji'
import { layoutCaptionWords } from '../text/captionLayout'
import type { CaptionLook } from '../text/captionLooks'
import type { CaptionAnim, ClipText, EditorClip, EditorTrack } from '../types'
import { ORIGINAL, type CaptionsByLanguage, type CaptionSegment } from './captionSegments'
import { linesFollowing, settleCaptions } from './captionTimes'
import { copyOf } from './copies'
import { wordsShifted } from './cuts'
import { CAPTION_LAYER_LABEL, insertLayer, moveAside } from './layers'
import { newClip } from './newClips'
import { isFree } from './placing'
import { inStartOrder, type StoreState } from './state'

const isSameText = (one: CaptionSegment, other: CaptionSegment) =>
  one.text.trim().toLowerCase() === other.text.trim().toLowerCase()

/** A line that was moved or corrected, its letters as they were heard and its words where it now is. */
function movedLine(line: CaptionSegment, known: readonly CaptionSegment[]): CaptionSegment {
  // The first line with the same words is taken, even if they were said twice. That does no harm
  // to the shift below, which is measured from that same line's start: words heard at 1000 in a
  // line from 1000 come to 3000 when the line now starts at 3000.
  const heard = known.find(old => isSameText(old, line))
  if (!heard) return line
  const { text } = heard
  if (!line.words) {
    const words = heard.words && wordsShifted(heard.words, line.startMs - heard.startMs)
    return { ...line, text, ...(words && { words }) }
  }
  // Letters are matched by position: under a look in capitals, "HELLO WORLD" gets "Hello world"
  // back while the word times stay. A word beyond the heard ones keeps its own text.
  const letters = text.trim().split(/\s+/)
  return { ...line, text, words: line.words.map((word, i) => ({ ...word, text: letters[i] ?? word.text })) }
}

/** Lines that start this near to each other, with the same words, are the same line. */
const SAME_LINE_MS = 2

/** Sound words of a caption layout, back in timeline time. */
function wordsOf(clip: EditorClip): CaptionSegment['words'] {
  // Layout times count from the clip's start, so a word at 200 in a clip at 5000 is at 5200.
  // Emojis are left out because they were added by the look and would otherwise come back as
  // spoken words.
  return clip.text?.captionAnim?.words
    .filter(word => !word.emoji)
    .map(({ text, startMs, endMs }) => ({
      text,
      startMs: Math.round(clip.startMs + startMs),
      endMs: Math.round(clip.startMs + endMs),
    }))
}

function animationOf(
  look: CaptionLook,
  segment: CaptionSegment,
  clip: { startMs: number; durationMs: number },
  bold: boolean,
): CaptionAnim | null {
  const { style, highlight, fontKey } = look
  // Null means plain text: the classic style has no animation, and without word times there is
  // nothing to animate by.
  if (style === 'classic' || !segment.words?.length) return null
  // The case is changed on copies, so the stored line keeps its letters as they were.
  const words = segment.words.map(word => ({ ...word, text: cased(word.text, look) }))
  const picked = look.emojis ? pickCaptionEmoji(words) : null
  return layoutCaptionWords({
    words,
    clipStartMs: clip.startMs,
    clipDurationMs: clip.durationMs,
    style,
    highlight,
    fontKey,
    bold,
    emoji: picked && { char: picked.emoji, triggerIndex: picked.index },
  })
}

function cased(text: string, look: CaptionLook): string {
  return look.uppercase ? text.toUpperCase() : text
}

function captionClip(trackId: string, timed: TimedLine, look: CaptionLook): EditorClip {
  const { line, startMs, durationMs } = timed
  const content = cased(line.text.trim(), look)
  // A look with a font of its own isn't made bold as well.
  const bold = look.bold === true && !look.fontKey
  // An absent background means the default box, while null is a choice and means none. Only the
  // classic style uses either.
  const box = look.background === undefined ? 'rgba(0,0,0,0.6)' : look.background
  const text: ClipText = {
    content,
    fontSizePct: look.fontSizePct ?? 5,
    color: look.color ?? '#FFFFFF',
    xPct: 50,
    yPct: look.yPct ?? 86,
    align: 'center',
    bold,
    italic: false,
    background: look.style === 'classic' ? box : null,
    ...(look.fontKey && { fontFamily: look.fontKey }),
  }
  const captionAnim = animationOf(look, line, { startMs, durationMs }, bold)
  if (captionAnim) text.captionAnim = captionAnim
  const fields = {
    label: 'Caption',
    startMs,
    durationMs,
    volume: 0,
    muted: true,
    isCaption: true,
    captionLine: { startMs: line.startMs, endMs: line.endMs },
    text,
  } as const
  return newClip(trackId, 'text', fields)
}

interface TimedLine {
  line: CaptionSegment
  startMs: number
  durationMs: number
}

/**
 * When each line is shown. Recognised speech overlaps and very short lines are lengthened, but only one line
 * can be read at a time: each gives way to the next, which starts late rather than moving all that follow.
 */
function timedLines(segments: readonly CaptionSegment[]): TimedLine[] {
  const lines = segments
    .filter(({ text, startMs, endMs }) => text.trim() && Number.isFinite(endMs - startMs))
    .sort((a, b) => a.startMs - b.startMs)
  let freeMs = 0
  return lines.map((line, i) => {
    const spokenMs = Math.max(0, Math.round(line.startMs))
    const startMs = Math.max(spokenMs, freeMs)
    // A late start is taken off the length, so the line still ends where its speech does. Spoken
    // 2000–3000 but free only from 2200, it lasts 800.
    const lengthMs = Math.round(line.endMs - line.startMs) - (startMs - spokenMs)
    const roomMs = Math.round(lines[i + 1]?.startMs ?? Infinity) - startMs
    // Lines at 1000–3000 and 2500–4000 give the first a room of 1500, so it ends at 2500. The
    // minimum wins over the room, even a negative one, and `freeMs` then pushes the next start.
    // The last line has endless room.
    const durationMs = Math.max(MIN_CLIP_MS, Math.min(lengthMs, roomMs))
    freeMs = startMs + durationMs
    return { line, startMs, durationMs }
  })
}

export function captionEdits(state: StoreState) {
  const { composition, captions, captionLook: look, history } = state
  const captionClips = () => inStartOrder(composition.clips.filter(clip => clip.isCaption))

  const captionState = computed(() => ({
    active: captions.value.active,
    languages: Object.keys(captions.value.byLang),
    hasCaptions: composition.clips.some(clip => clip.isCaption),
    look: look.value,
  }))

  function captionLayer(): EditorTrack | undefined {
    const textLayers = composition.tracks.filter(({ kind }) => kind === 'text')
    const own = textLayers.find(({ label }) => label === CAPTION_LAYER_LABEL)
    if (own) return own
    // When no layer can be inserted, the first text layer serves. It takes the caption label only
    // while empty, so a layer with other text keeps its name.
    const layer = insertLayer(state, 'text', 'top', { label: CAPTION_LAYER_LABEL }) ?? textLayers[0]
    if (layer && state.clipsOf(layer.id).length === 0) layer.label = CAPTION_LAYER_LABEL
    return layer
  }

  function segments(withWords: boolean): CaptionSegment[] {
    return captionClips().flatMap(clip => {
      const text = clip.text?.content.trim()
      if (!text) return []
      const words = withWords ? wordsOf(clip) : undefined
      const times = { startMs: Math.round(clip.startMs), endMs: Math.round(clipEndMs(clip)) }
      return [{ ...times, text, ...(words && { words }) }]
    })
  }

  function writeClips(lines: readonly CaptionSegment[]): number {
    // Old captions go first, so that the layer may count as empty and the loop below meets only
    // clips that aren't captions.
    state.remove(clip => clip.isCaption === true)
    const layer = captionLayer()
    if (!layer) return 0
    const clips = timedLines(lines).map(line => captionClip(layer.id, line, look.value))
    // Whatever else lies under a new caption makes way before the captions are added; afterwards
    // the loop would find the captions themselves.
    for (const other of state.clipsOf(layer.id)) {
      if (!isFree(clips, other.startMs, other.durationMs)) moveAside(state, other)
    }
    composition.clips.push(...clips)
    captions.value = { ...captions.value, look: look.value }
    return clips.length
  }

  // Leaves the languages as they are, so there can be captions on the timeline while no language
  // is active.
  function addCaptionClips(lines: CaptionSegment[]): number {
    history.record()
    return writeClips(lines)
  }

  /**
   * The languages with the edits made on the timeline, whose texts are those of the active one; its words are kept
   * where a line only changed case, or with `keepsWords` all of them.
   */
  function withTimelineEdits(keepsWords = false): typeof captions.value {
    const { active, byLang } = captions.value
    if (!active) return captions.value
    const known = byLang[active] ?? []
    const lines = segments(keepsWords).map(line => {
      // Rounding may shift a start by a fraction, so 1000.4 and 1000 still match; a difference of
      // 2 no longer does.
      const same = known.find(
        old => Math.abs(old.startMs - line.startMs) < SAME_LINE_MS && isSameText(old, line),
      )
      if (same) return { ...same, startMs: line.startMs, endMs: line.endMs }
      return keepsWords ? movedLine(line, known) : line
    })
    // The active language comes last in the spread, so its lines from the timeline replace those
    // that merely followed the clips.
    return { active, byLang: { ...linesFollowing(composition.clips, byLang), [active]: lines } }
  }

  /** Records a step and shows a language. The languages belong to the step, so that undo brings both back. */
  function show(sets: typeof captions.value): number {
    history.record()
    captions.value = sets
    return writeClips(sets.byLang[sets.active] ?? [])
  }

  return {
    captionState,
    addCaptionClips,
    getCaptionSegments: () => segments(false),
    captionSegmentsByLang: (): CaptionsByLanguage => copyOf(withTimelineEdits(true).byLang),

    setCaptionLanguages(byLanguage: CaptionsByLanguage, active: string, newLook?: CaptionLook): number {
      // The look is set before `show`, since `writeClips` reads it for every clip.
      if (newLook) look.value = copyOf(newLook)
      return show({ active, byLang: copyOf(byLanguage) })
    },

    switchCaptionLang(language: string): boolean {
      // Only own keys count, so a name such as "constructor" isn't taken for a language.
      if (!Object.hasOwn(captions.value.byLang, language)) return false
      show({ ...withTimelineEdits(), active: language })
      return true
    },

    setCaptionStyle(newLook: CaptionLook): number {
      // Read with all words, because a new style may animate lines that were moved or corrected.
      const sets = withTimelineEdits(true)
      look.value = copyOf(newLook)
      if (sets.active) return show(sets)
      const lines = segments(true)
      // Captions without a language become the original one here, so later edits have a stored set
      // to match. Without any caption no step is recorded, but the new look stays for the next
      // ones.
      return lines.length > 0 ? show({ active: ORIGINAL, byLang: { ...sets.byLang, [ORIGINAL]: lines } }) : 0
    },

    syncActiveCaptions(): void {
      if (!captions.value.active) return
      // The edits are taken before the clips are settled and stored after it. No step is recorded
      // here, and the stored look is kept.
      const sets = withTimelineEdits()
      settleCaptions(state)
      captions.value = { ...captions.value, ...sets }
    },
  }
}
