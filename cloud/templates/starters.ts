/*
 * Describes the built-in edits in a short form and turns them into full compositions while the
 * module loads. `edit` sets the scenes one after another on the footage track, gives the titles
 * their own times, and then has `layersFor` spread them over text tracks. Scenes and titles share
 * one run of numbers, from which both clip ids and slot keys are made. A title has no track until
 * `layersFor` has written one into it, so that step must come before the composition is used.
 */
import type { TemplateClip, TemplateComposition } from './holes'

/** A finished edit that comes with the application. */
interface Starter {
  /**
   * The template's id is made from it, so it must differ from those of the other starters.
   */
  slug: string
  name: string
  category: string
  composition: TemplateComposition
  /** Of the poster, where no footage is. */
  tint: [from: string, to: string]
}

/** A place for footage on the main layer; the next one follows it. */
interface Scene {
  /**
   * Names both the clip and the slot to fill.
   */
  label: string
  /**
   * Fractions are fine: 1.5 becomes 1500 ms.
   */
  seconds: number
  hint?: string
  /**
   * Leads over to the scene that follows, in 400 ms. The last scene of each list below has none.
   */
  transition?: string
}

interface Words {
  content: string
  /** Names the slot; without one the words stay as they are. */
  label?: string
  /**
   * Counted from the start of the edit, not of a scene, and not tied to the scenes in any way.
   */
  fromS: number
  toS: number
  /**
   * In percent of the height, as is the size; the poster centres the words on this point.
   */
  yPct: number
  sizePct: number
  /**
   * Laid over the usual look of a title, so it wins where both name a property.
   */
  look?: Record<string, unknown>
}

function edit(width: number, height: number, scenes: Scene[], words: Words[]): TemplateComposition {
  // The running end of the scenes. Lengths of 3, 4, 4 and 4 seconds give starts at 0, 3000, 7000
  // and 11000.
  let startMs = 0
  const footage = scenes.map((scene, index) => {
    const clip = sceneClip(scene, index + 1, startMs)
    startMs += clip.durationMs
    return clip
  })
  // Numbers go on after the scenes: with four of them, the first title is 5 and its slot `slot-5`.
  // The keys thus stay distinct, and as `factsOfTemplate` sorts by that number, footage is listed
  // before words. A title without a label uses up its number but has no slot.
  const titles = words.map((line, index) => titleClip(line, scenes.length + index + 1))
  const textLayers = layersFor(titles)
  // The track ids here must match the `trackId` of the clips: `footage` is written in `sceneClip`,
  // the text layers come from `layersFor`. No clip is put on `sound`, and an edit without scenes
  // leaves `footage` empty as well.
  return {
    width,
    height,
    fps: 30,
    extraAspects: [],
    shelf: [],
    snapMode: true,
    tracks: [
      ...textLayers.map(id => ({ id, kind: 'text', label: 'Text' })),
      { id: 'footage', kind: 'video', label: 'Video', isMain: true },
      { id: 'sound', kind: 'audio', label: 'Audio' },
    ],
    clips: [...titles, ...footage],
  }
}

/** Puts titles that show at the same time on layers of their own, and answers the layers. */
function layersFor(titles: TemplateClip[]): string[] {
  // For each layer, when its last title ends.
  const ends: number[] = []
  for (const title of titles) {
    // A title may begin just as another ends and share its layer, so the three tips and their
    // headline, each starting where the last one stops, all fit on `words-1`. The titles of “Save
    // the date” overlap and need three layers. Titles out of order would still not collide, but
    // might take more layers than needed.
    const free = ends.findIndex(endMs => endMs <= title.startMs)
    // With no layer free, the index is one past the end, and the next line adds a layer there.
    const layer = free < 0 ? ends.length : free
    ends[layer] = title.startMs + title.durationMs
    title.trackId = `words-${layer + 1}`
  }
  return ends.map((_, layer) => `words-${layer + 1}`)
}

/**
 * What scenes and titles have in common; it is spread into each clip, so they don't share an
 * object.
 */
const plain = { inMs: 0, volume: 1, muted: false, opacity: 1 }

function sceneClip(
  { label, seconds, hint, transition }: Scene,
  number: number,
  startMs: number,
): TemplateClip {
  // Has no `orgFileId`: the clip is a hole from the start, in the form that `withHoles` gives to a
  // project's footage. A missing hint adds no property at all.
  return {
    ...plain,
    id: `scene-${number}`,
    trackId: 'footage',
    sourceType: 'file',
    label,
    startMs,
    durationMs: seconds * 1000,
    transitionAfter: transition ? { type: transition, durationMs: 400 } : null,
    slot: { key: `slot-${number}`, kind: 'media', label, ...(hint && { hint }) },
  }
}

function titleClip(words: Words, number: number): TemplateClip {
  const { content, label, fromS, toS, yPct, sizePct, look } = words
  // The empty `trackId` only holds the place until `layersFor` sets it. Without a label there is
  // no slot, so the words can't be asked for when the template is filled.
  return {
    ...plain,
    id: `words-${number}`,
    trackId: '',
    sourceType: 'text',
    label: 'Text',
    startMs: fromS * 1000,
    durationMs: (toS - fromS) * 1000,
    transitionAfter: null,
    text: {
      content,
      fontSizePct: sizePct,
      yPct,
      xPct: 50,
      align: 'center',
      color: '#FFFFFF',
      bold: true,
      italic: false,
      background: null,
      ...look,
    },
    fx: [
      { id: `rise-${number}`, type: 'float', startMs: 0, durationMs: 500, easing: 'ease-out', params: {} },
    ],
    ...(label && { slot: { key: `slot-${number}`, kind: 'text' as const, label } }),
  }
}

const small = { bold: false }
/**
 * Takes the place of the `null` background in `titleClip`.
 */
const onPlate = { background: 'rgba(0,0,0,0.55)' }

/**
 * The times of the words are matched to the scenes by hand, so a scene that gets longer or shorter
 * means moving the words after it too. In “Launch teaser”, three scenes of 1.5 seconds end at 4.5,
 * just where “Soon.” stops. With no footage, a poster shows the middle of the earliest title: for
 * “Save the date” that is 4 seconds, when all three titles are visible.
 */
export const STARTERS: readonly Starter[] = [
  {
    slug: 'three-quick-tips',
    name: 'Three quick tips',
    category: 'social',
    tint: ['#3f6f8f', '#16223c'],
    composition: edit(
      1080,
      1920,
      [
        { label: 'Opening', seconds: 3, hint: 'You, or what it is about', transition: 'slide-up' },
        { label: 'First tip', seconds: 4, transition: 'slide-up' },
        { label: 'Second tip', seconds: 4, transition: 'slide-up' },
        { label: 'Third tip', seconds: 4 },
      ],
      [
        { content: '3 quick tips', label: 'Title', fromS: 0, toS: 3, yPct: 40, sizePct: 6 },
        {
          content: '1. Start here',
          label: 'First tip',
          fromS: 3,
          toS: 7,
          yPct: 78,
          sizePct: 3.6,
          look: onPlate,
        },
        {
          content: '2. Then this',
          label: 'Second tip',
          fromS: 7,
          toS: 11,
          yPct: 78,
          sizePct: 3.6,
          look: onPlate,
        },
        {
          content: '3. And that’s it',
          label: 'Third tip',
          fromS: 11,
          toS: 15,
          yPct: 78,
          sizePct: 3.6,
          look: onPlate,
        },
      ],
    ),
  },
  {
    slug: 'product-tour',
    name: 'Product tour',
    category: 'promo',
    tint: ['#8a6a4a', '#2b2026'],
    composition: edit(
      1920,
      1080,
      [
        { label: 'The whole product', seconds: 4, hint: 'A wide view', transition: 'fade' },
        { label: 'First detail', seconds: 4, hint: 'Close up', transition: 'slide-left' },
        { label: 'Second detail', seconds: 4, hint: 'Close up', transition: 'slide-left' },
        { label: 'In use', seconds: 5, hint: 'Somebody with it', transition: 'fade' },
        { label: 'Last look', seconds: 4 },
      ],
      [
        { content: 'Meet your product', label: 'Headline', fromS: 0, toS: 4, yPct: 46, sizePct: 10 },
        {
          content: 'What it does best',
          label: 'Main benefit',
          fromS: 12,
          toS: 17,
          yPct: 84,
          sizePct: 6,
          look: onPlate,
        },
        { content: 'yourshop.example', label: 'Where to get it', fromS: 17, toS: 21, yPct: 50, sizePct: 8 },
      ],
    ),
  },
  {
    slug: 'quote-card',
    name: 'Quote card',
    category: 'testimonial',
    tint: ['#7b5a86', '#231d38'],
    composition: edit(
      1080,
      1080,
      [{ label: 'Background', seconds: 8, hint: 'A calm photo or video' }],
      [
        {
          content: '“The best day of our summer.”',
          label: 'Quote',
          fromS: 0,
          toS: 8,
          yPct: 44,
          sizePct: 7.5,
        },
        { content: 'Mira, guest', label: 'Who said it', fromS: 1, toS: 8, yPct: 70, sizePct: 4, look: small },
      ],
    ),
  },
  {
    slug: 'save-the-date',
    name: 'Save the date',
    category: 'announcement',
    tint: ['#4c7d6c', '#14282b'],
    composition: edit(
      1080,
      1350,
      [{ label: 'Background', seconds: 8, hint: 'The place, or last year' }],
      [
        { content: 'Save the date', label: 'Occasion', fromS: 0, toS: 8, yPct: 32, sizePct: 5, look: small },
        { content: '14 June', label: 'Date', fromS: 1, toS: 8, yPct: 47, sizePct: 13 },
        {
          content: 'At the old harbour',
          label: 'Place',
          fromS: 2,
          toS: 8,
          yPct: 62,
          sizePct: 4.5,
          look: small,
        },
      ],
    ),
  },
  {
    slug: 'before-and-after',
    name: 'Before and after',
    category: 'demo',
    tint: ['#6c7a92', '#1d2233'],
    composition: edit(
      1920,
      1080,
      [
        { label: 'Before', seconds: 4, transition: 'wipe-left' },
        { label: 'After', seconds: 5, hint: 'From the same spot' },
      ],
      [
        { content: 'Before', fromS: 0, toS: 4, yPct: 88, sizePct: 6, look: onPlate },
        { content: 'After', fromS: 4, toS: 9, yPct: 88, sizePct: 6, look: onPlate },
      ],
    ),
  },
  {
    slug: 'launch-teaser',
    name: 'Launch teaser',
    category: 'promo',
    tint: ['#a0524d', '#2a1526'],
    composition: edit(
      1080,
      1920,
      [
        { label: 'First glimpse', seconds: 1.5, transition: 'flash' },
        { label: 'Second glimpse', seconds: 1.5, transition: 'flash' },
        { label: 'Third glimpse', seconds: 1.5, transition: 'flash' },
        { label: 'The reveal', seconds: 4 },
      ],
      [
        { content: 'Soon.', label: 'Teaser', fromS: 0, toS: 4.5, yPct: 50, sizePct: 9 },
        { content: 'Out on Friday', label: 'When', fromS: 5, toS: 8.5, yPct: 50, sizePct: 6 },
      ],
    ),
  },
  {
    slug: 'closing-card',
    name: 'Closing card',
    category: 'general',
    tint: ['#41466e', '#15162a'],
    composition: edit(
      1920,
      1080,
      [],
      [
        { content: 'Thank you for watching', label: 'Closing words', fromS: 0, toS: 5, yPct: 45, sizePct: 9 },
        { content: '@yourname', label: 'Your name', fromS: 0.5, toS: 5, yPct: 60, sizePct: 5, look: small },
      ],
    ),
  },
]
