/*
 * Describes the timed effects that can be put on a clip: what they are called, which layers may
 * have them, how long they last at first and which settings they take. It is plain data, built
 * once when the module loads, so the settings, layer lists and builders have to stand above the
 * list that uses them. The catalogue joins the list with the transitions, finds entries by key and
 * filters them by layer. Nothing is drawn from here; the drawing code goes by an effect's key,
 * mode and settings.
 */
import { DEFAULT_DUOTONE } from '../look/lookEffects'
import type { FxCatalogEntry, FxLayer, FxParam } from './entry'

/**
 * One object shared by the eight effects that work both ways, so a change to it reaches them all.
 * Spans carry the strings `in` and `out` in their params, and whatever matches neither falls back
 * to `in`. Pop and neon leave this setting out because they are entrances only. The direction also
 * bears on a new span: a fade out gets the easing `ease-in`.
 */
const DIRECTION: FxParam = {
  key: 'direction',
  label: 'Direction',
  kind: 'choice',
  choices: [
    { value: 'in', label: 'In', icon: 'mdi-login-variant' },
    { value: 'out', label: 'Out', icon: 'mdi-logout-variant' },
  ],
  default: 'in',
  hint: 'In brings the layer on; Out takes it off.',
}

/**
 * The key is `from`, but it names the edge for both directions: with `top` and `out` the layer
 * leaves by the top. In a frame 800 high, halfway through an entrance from the top, a title stands
 * 100 above its place and footage 240. A value that is not among the choices, such as `diagonal`,
 * becomes `left`.
 */
const SIDE: FxParam = {
  key: 'from',
  label: 'Side',
  kind: 'choice',
  choices: [
    { value: 'left', label: 'Left', icon: 'mdi-arrow-left' },
    { value: 'right', label: 'Right', icon: 'mdi-arrow-right' },
    { value: 'top', label: 'Top', icon: 'mdi-arrow-up' },
    { value: 'bottom', label: 'Bottom', icon: 'mdi-arrow-down' },
  ],
  default: 'left',
  hint: 'The edge it comes in from, or leaves by.',
}

/**
 * Makes a new setting for each effect, since the defaults differ, while key and range stay the
 * same so that a strength survives a change of type. The default counts only once it is written
 * into a span's params: a shine with empty params is read as 1, not as 0.7. The defaults used
 * below are multiples of the step, so that a slider can return to them.
 */
const strength = (amount: number): FxParam => ({
  key: 'strength',
  label: 'Strength',
  kind: 'range',
  min: 0,
  max: 1,
  step: 0.05,
  default: amount,
})

/**
 * The defaults come from the look effects, so both places start with the same pair. The order
 * matters to code that reads settings by position: duotone lists strength first, then shadows,
 * then highlights. On a change of type any string passes as a colour; `clampFxParam` is stricter
 * and turns `red` into the default, but keeps `#abc`.
 */
const DUOTONE_COLORS: FxParam[] = [
  { key: 'shadow', label: 'Shadows', kind: 'color', default: DEFAULT_DUOTONE[0] },
  { key: 'highlight', label: 'Highlights', kind: 'color', default: DEFAULT_DUOTONE[1] },
]

/**
 * The layer names must match those given to `effectsForLayer`, which looks them up in these lists.
 * Fade, zoom and glitch use this one. The entries share the arrays, so none of them may be changed
 * in place.
 */
const ALL: FxLayer[] = ['main', 'video', 'text', 'shape']
/**
 * For what moves or resizes the layer itself, slide and pop. A clip that brings a slide along to
 * the main layer keeps the span, but `rampSpans` passes over it there.
 */
const OVERLAYS: FxLayer[] = ['video', 'text', 'shape']
/**
 * Used by 17 effects, from flash to light leak, which together with the three for all layers make
 * the 20 of the main layer. None of them is offered for a title or shape.
 */
const PICTURES: FxLayer[] = ['main', 'video']
/**
 * Four of the five effects with this list, dissolve, smoke, shine and neon, work on the pixels of
 * the title, as `CANVAS_FX_KINDS` says; float merely moves it. The typewriter has a list of its
 * own, because a shape has no characters to type.
 */
const TITLES: FxLayer[] = ['text', 'shape']

/**
 * An entry without its kind, which the two builders below fill in. They take away `mode` as well
 * and make `phases` optional. Because they spread the entry last, phases that it does give replace
 * the usual ones: pop's `['in']` takes the place of `['in', 'out']`, and glitch adds `in` to
 * `between`.
 */
type Entry = Omit<FxCatalogEntry, 'kind'>

/** An entrance or exit. */
const ramp = (entry: Omit<Entry, 'mode' | 'phases'> & Partial<Pick<Entry, 'phases'>>): FxCatalogEntry => ({
  kind: 'effect',
  mode: 'ramp',
  phases: ['in', 'out'],
  ...entry,
})

/** Something that lasts while the layer is on screen. */
const presence = (
  entry: Omit<Entry, 'mode' | 'phases'> & Partial<Pick<Entry, 'phases'>>,
): FxCatalogEntry => ({
  kind: 'effect',
  mode: 'presence',
  phases: ['between'],
  ...entry,
})

/**
 * A key must be unique among the transitions too, as the catalogue's map keeps the last entry of a
 * key. Spans refer to it by their type, so after a renaming the old ones find no entry and are
 * passed over. The mode decides whether an effect is read as an entrance or exit, or as something
 * lasting. How it is drawn is a separate matter: snow must also stand in `ATMOS_KINDS`, and neon,
 * though a ramp, in `CANVAS_FX_KINDS`. `defaultMs` is only a wish: in a clip of 1000 ms, snow gets
 * 1000 instead of 4000.
 */
export const FX_EFFECTS: readonly FxCatalogEntry[] = [
  ramp({
    key: 'fade',
    title: 'Fade',
    category: 'Motion',
    layers: ALL,
    defaultMs: 600,
    params: [DIRECTION],
    icon: 'mdi-transition-masked',
    tags: ['fade in', 'fade out', 'opacity', 'appear', 'disappear', 'dissolve to black', 'soft'],
    description:
      'Goes from invisible to fully there, or back again. Main footage comes out of black or sinks into it; an overlay or title uncovers whatever lies behind.',
  }),
  ramp({
    key: 'slide',
    title: 'Slide',
    category: 'Motion',
    layers: OVERLAYS,
    defaultMs: 600,
    params: [DIRECTION, SIDE],
    icon: 'mdi-arrow-right-bold-box-outline',
    tags: ['slide in', 'slide out', 'push', 'enter from left', 'exit right', 'move', 'lower third'],
    description:
      'Moves into place from one side of the frame, or away to it. Footage crosses more than half the frame, a title only a quarter, so that words stay readable.',
  }),
  ramp({
    key: 'zoom',
    title: 'Zoom',
    category: 'Motion',
    layers: ALL,
    defaultMs: 600,
    params: [DIRECTION],
    icon: 'mdi-magnify-plus-outline',
    tags: ['zoom in', 'zoom out', 'scale', 'grow', 'shrink', 'push in', 'punch in', 'ken burns'],
    description:
      'Begins too large and settles to size while it appears; on the way out it grows and vanishes. Main footage is pushed into, overlays and titles change their own size.',
  }),
  ramp({
    key: 'pop',
    title: 'Pop',
    category: 'Motion',
    phases: ['in'],
    layers: OVERLAYS,
    defaultMs: 500,
    params: [],
    icon: 'mdi-arrow-expand-all',
    tags: ['pop in', 'bounce', 'overshoot', 'spring', 'sticker', 'punchy', 'appear'],
    description:
      'Jumps up from small, goes a touch too far and comes back to size. Good for badges, callouts and stickers.',
  }),
  ramp({
    key: 'float',
    title: 'Float',
    category: 'Motion',
    layers: TITLES,
    defaultMs: 600,
    params: [DIRECTION],
    icon: 'mdi-arrow-up-thin',
    tags: ['float up', 'float down', 'rise', 'sink', 'drift', 'gentle', 'title', 'subtitle'],
    description:
      'The title drifts up the last little way into place as it becomes visible. On the way out it sinks by the same distance and is gone.',
  }),
  ramp({
    key: 'flash',
    title: 'Flash',
    category: 'Light',
    layers: PICTURES,
    defaultMs: 400,
    params: [DIRECTION],
    icon: 'mdi-flash',
    tags: ['flash in', 'flash out', 'white', 'strobe', 'camera flash', 'burst', 'blink', 'impact'],
    description:
      'Starts in pure white that drops away from the picture, like a camera flash. Used as an exit, the picture burns out to white.',
  }),
  ramp({
    key: 'typewriter',
    title: 'Typewriter',
    category: 'Type',
    layers: ['text'],
    defaultMs: 900,
    params: [DIRECTION],
    icon: 'mdi-keyboard-outline',
    tags: ['typing', 'type on', 'letter by letter', 'character', 'text reveal', 'terminal', 'code'],
    description:
      'Types the text one character after another, or takes it away again in the same manner. The length of the effect is the time for the whole text.',
  }),
  ramp({
    key: 'dissolve',
    title: 'Dissolve',
    category: 'Reveal',
    layers: TITLES,
    defaultMs: 1000,
    params: [DIRECTION, strength(0.8)],
    icon: 'mdi-dots-grid',
    tags: ['crumble', 'particles', 'disintegrate', 'sand', 'thanos', 'break apart', 'assemble', 'dust'],
    description:
      'Letters crumble away patch by patch, or gather out of the same crumbs. Strength makes the edge of the crumbling harder.',
  }),
  ramp({
    key: 'smoke',
    title: 'Smoke',
    category: 'Reveal',
    layers: TITLES,
    defaultMs: 1400,
    params: [DIRECTION],
    icon: 'mdi-weather-windy',
    tags: ['vapour', 'vapor', 'mist', 'evaporate', 'blur away', 'wisps', 'drift up', 'ghost', 'fog'],
    description:
      'The title turns to vapour from its top edge down, blurring and rising as it thins. As an entrance it condenses out of the air instead.',
  }),
  presence({
    key: 'shine',
    title: 'Shine',
    category: 'Light',
    layers: TITLES,
    defaultMs: 1500,
    params: [strength(0.7)],
    icon: 'mdi-flare',
    tags: ['glint', 'gleam', 'sweep', 'specular', 'metallic', 'gold', 'logo', 'sparkle', 'highlight'],
    description:
      'A single soft streak of light travels over the letters, once per effect. It brightens them without changing their outline; strength is how bright.',
  }),
  presence({
    key: 'glitch',
    title: 'Glitch',
    category: 'Retro',
    phases: ['between', 'in'],
    layers: ALL,
    defaultMs: 700,
    params: [strength(0.6)],
    icon: 'mdi-television-classic',
    tags: [
      'digital',
      'corrupt',
      'rgb split',
      'chromatic',
      'tear',
      'datamosh',
      'vhs',
      'error',
      'static',
      'jitter',
    ],
    description:
      'Strips of the layer jump sideways and their red and blue come apart, several times a second. Strength is how far they jump.',
  }),
  ramp({
    key: 'neon',
    title: 'Neon',
    category: 'Light',
    phases: ['in'],
    layers: TITLES,
    defaultMs: 1000,
    params: [strength(0.7)],
    icon: 'mdi-lightbulb-on-outline',
    tags: ['flicker', 'sign', 'buzz', 'strike', 'tube light', 'bar sign', 'switch on', 'stutter'],
    description:
      'Switches on like a neon sign: a few tries that fail, then a steady light. A longer effect flickers more slowly; strength is how bright it glows.',
  }),
  presence({
    key: 'snow',
    title: 'Snowfall',
    category: 'Weather',
    layers: PICTURES,
    defaultMs: 4000,
    params: [strength(0.7)],
    icon: 'mdi-snowflake',
    tags: ['snow', 'winter', 'christmas', 'flakes', 'falling', 'cold', 'holiday', 'blizzard'],
    description:
      'Soft flakes fall in front of the picture at three distances, the near ones big and quick, all swaying a little. Strength is how heavily it snows.',
  }),
  presence({
    key: 'rain',
    title: 'Rain',
    category: 'Weather',
    layers: PICTURES,
    defaultMs: 4000,
    params: [strength(0.65)],
    icon: 'mdi-weather-pouring',
    tags: ['rain', 'storm', 'downpour', 'drizzle', 'streaks', 'wet', 'weather', 'moody'],
    description:
      'Thin slanted streaks rush down at two distances. Strength takes it from a drizzle to a downpour.',
  }),
  presence({
    key: 'spotlight',
    title: 'Spotlight',
    category: 'Light',
    layers: PICTURES,
    defaultMs: 4000,
    params: [strength(0.6)],
    icon: 'mdi-spotlight-beam',
    tags: [
      'spot',
      'stage',
      'theatre',
      'follow light',
      'darken',
      'vignette moving',
      'reveal',
      'focus',
      'torch',
    ],
    description:
      'Dims the picture except for a soft circle of light that roams about the middle. Strength is how dark it gets outside.',
  }),
  presence({
    key: 'fog',
    title: 'Fog',
    category: 'Weather',
    layers: PICTURES,
    defaultMs: 5000,
    params: [strength(0.5)],
    icon: 'mdi-weather-fog',
    tags: ['mist', 'haze', 'smoke', 'atmosphere', 'moody', 'dreamy', 'soft', 'cloud'],
    description:
      'Two pale banks of mist pass each other slowly and soften the dark parts of the picture. Strength is how thick they are.',
  }),
  presence({
    key: 'bokeh',
    title: 'Bokeh',
    category: 'Light',
    layers: PICTURES,
    defaultMs: 4000,
    params: [strength(0.6)],
    icon: 'mdi-blur-radial',
    tags: ['lights', 'orbs', 'warm', 'party', 'festive', 'fairy lights', 'out of focus', 'sparkle', 'golden'],
    description:
      'Golden discs of unfocused light float slowly through the frame. Strength makes them more and brighter.',
  }),
  presence({
    key: 'grain',
    title: 'Film grain',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.4)],
    icon: 'mdi-grain',
    tags: ['grain', 'noise', 'film', 'texture', 'analogue', 'analog', 'organic', '35mm'],
    description: 'Fine grain that is new in every frame, as on film stock. Strength is how coarse it looks.',
  }),
  presence({
    key: 'vignette',
    title: 'Vignette',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.5)],
    icon: 'mdi-circle-box-outline',
    tags: ['dark corners', 'edges', 'frame', 'focus', 'lens', 'moody', 'cinematic'],
    description:
      'Darkens the corners and edges so that the eye goes to the middle. Strength is how far the dark reaches in.',
  }),
  presence({
    key: 'aberration',
    title: 'RGB split',
    category: 'Retro',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.4)],
    icon: 'mdi-blur-linear',
    tags: ['chromatic aberration', 'colour fringe', 'color fringe', 'red blue', '3d', 'anaglyph', 'lens'],
    description:
      'Shifts red to one side and blue to the other, which leaves coloured fringes. They stand still; strength is how wide they are.',
  }),
  presence({
    key: 'scanlines',
    title: 'Scanlines',
    category: 'Retro',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.4)],
    icon: 'mdi-monitor-shimmer',
    tags: ['crt', 'tv', 'monitor', 'lines', 'retro', 'vhs', 'arcade', 'screen'],
    description:
      'Lays the thin dark lines of an old tube screen across the picture. Strength is how dark they are.',
  }),
  presence({
    key: 'glow',
    title: 'Dreamy glow',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.45)],
    icon: 'mdi-blur-radial',
    tags: ['bloom', 'soft', 'dreamy', 'haze', 'diffusion', 'pro-mist', 'romantic', 'halation'],
    description:
      'Adds a blurred copy of the picture to itself, so that bright places spill over. Strength is how much is added.',
  }),
  presence({
    key: 'duotone',
    title: 'Duotone',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.8), ...DUOTONE_COLORS],
    icon: 'mdi-invert-colors',
    tags: [
      'two colour',
      'two color',
      'tint',
      'gradient map',
      'poster',
      'spotify',
      'brand colours',
      'monochrome',
    ],
    description:
      'Repaints the picture in two colours of your choice, one for its dark and one for its bright parts. Strength mixes the result with the original.',
  }),
  presence({
    key: 'posterize',
    title: 'Posterize',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.5)],
    icon: 'mdi-image-filter-black-white',
    tags: ['bands', 'flat colour', 'flat color', 'cartoon', 'print', 'screen print', 'levels'],
    description:
      'Reduces smooth colour to flat steps, as in a screen print. More strength leaves fewer steps, down to three.',
  }),
  presence({
    key: 'blur',
    title: 'Soft blur',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.35)],
    icon: 'mdi-blur',
    tags: ['defocus', 'out of focus', 'gaussian', 'background', 'soften', 'hide', 'privacy'],
    description:
      'Takes the picture out of focus, for a calm backdrop or to hide something. Strength is how far.',
  }),
  presence({
    key: 'sharpen',
    title: 'Sharpen',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.4)],
    icon: 'mdi-image-filter-center-focus-strong',
    tags: ['crisp', 'detail', 'unsharp', 'clarity', 'edge'],
    description:
      'Emphasises edges so that details look crisper. Strength is how much; too much makes noise visible.',
  }),
  presence({
    key: 'cinema-bars',
    title: 'Cinema bars',
    category: 'Look',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.5)],
    icon: 'mdi-crop-landscape',
    tags: ['letterbox', 'widescreen', 'black bars', 'anamorphic', 'film', 'cinematic', '2.39'],
    description:
      'Covers the top and bottom with black bars for the shape of a cinema screen. Strength is how tall the bars are.',
  }),
  presence({
    key: 'light-leak',
    title: 'Light leak',
    category: 'Light',
    layers: PICTURES,
    defaultMs: 3000,
    params: [strength(0.5)],
    icon: 'mdi-white-balance-sunny',
    tags: ['flare', 'warm', 'film burn', 'orange', 'pink', 'sun', 'vintage', 'lomo'],
    description:
      'Orange and pink light seeps in from two opposite corners, as if the camera had not been quite closed. Strength is how bright it is.',
  }),
]
