/*
 * Builds the catalog entries for transitions between two shots. Each entry passes through one
 * helper, which adds the fields that all transitions share and turns the type into a function of
 * the settings. A caller can therefore ask any entry for its clip transition in the same way,
 * whether the name is fixed or depends on a direction or motion. The table is built once, when the
 * module loads, and entries with the same choice share one parameter object.
 */
import { DEFAULT_TRANSITION_MS } from '../limits'
import type { FxCatalogEntry, FxParam, FxParams } from './entry'

/**
 * Slide and wipe both hold this same object, so a change made to it shows in both. Its values
 * become the endings of transition names, so renaming one here also changes the name that directed
 * builds.
 */
const DIRECTION: FxParam = {
  key: 'direction',
  label: 'Direction',
  kind: 'choice',
  choices: [
    { value: 'left', label: 'Left', icon: 'mdi-arrow-left' },
    { value: 'right', label: 'Right', icon: 'mdi-arrow-right' },
    { value: 'up', label: 'Up', icon: 'mdi-arrow-up' },
    { value: 'down', label: 'Down', icon: 'mdi-arrow-down' },
  ],
  default: 'left',
}

/**
 * Unlike the directions, these values are not pasted into a name: the circle entry compares them
 * itself.
 */
const CIRCLE_MOTION: FxParam = {
  key: 'motion',
  label: 'Motion',
  kind: 'choice',
  choices: [
    { value: 'open', label: 'Open', icon: 'mdi-circle-expand' },
    { value: 'close', label: 'Close', icon: 'mdi-circle-slice-8' },
  ],
  default: 'open',
}

/**
 * Takes the name first and the settings later, so the result fits the function form of a
 * transition's type. Settings with direction 'up' turn 'slide' into 'slide-up'; without a
 * direction it is 'slide-left', which repeats the default of the parameter and has to change along
 * with it. Any other value goes into the name unchecked.
 */
const directed = (name: string) => (params: FxParams) => `${name}-${params.direction ?? 'left'}`

/**
 * What an entry has to say for itself; the helper fills in the rest of the catalog fields.
 */
interface Transition extends Pick<FxCatalogEntry, 'key' | 'title' | 'icon' | 'tags' | 'description'> {
  params?: FxParam[]
  /** A clip transition, or how the settings name one. */
  type: string | ((params: FxParams) => string)
}

/**
 * Takes params and type out first, so that the rest holds just the descriptive fields and the
 * final spread leaves the shared ones alone. A fixed type is wrapped in a function that ignores
 * its settings. Without params the entry gets an empty list, so readers need no check for a
 * missing one.
 */
const transition = ({ params = [], type, ...entry }: Transition): FxCatalogEntry => ({
  kind: 'transition',
  category: 'Cut',
  phases: ['between'],
  layers: [],
  defaultMs: DEFAULT_TRANSITION_MS,
  mode: 'ramp',
  params,
  transitionType: typeof type === 'string' ? () => type : type,
  ...entry,
})

/**
 * The key identifies the catalog entry, while the type names the clip transition, and the two can
 * differ: 'tr-dip-black' yields 'fade-black' and 'tr-clock' yields 'radial'.
 */
export const FX_TRANSITIONS: readonly FxCatalogEntry[] = [
  transition({
    key: 'tr-fade',
    title: 'Cross fade',
    type: 'fade',
    icon: 'mdi-transition-masked',
    tags: ['crossfade', 'cross dissolve', 'mix', 'blend', 'soft cut', 'transition'],
    description: 'One shot melts into the next across the cut. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-dissolve',
    title: 'Dissolve',
    type: 'dissolve',
    icon: 'mdi-blur',
    tags: ['dither', 'grainy fade', 'film dissolve', 'transition'],
    description:
      'A cross fade made of fine grain: the next shot comes through dot by dot. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-dip-black',
    title: 'Dip to black',
    type: 'fade-black',
    icon: 'mdi-brightness-3',
    tags: ['fade to black', 'fade through black', 'chapter', 'scene change', 'transition'],
    description: 'A moment of black separates the two shots. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-dip-white',
    title: 'Dip to white',
    type: 'fade-white',
    icon: 'mdi-brightness-7',
    tags: ['fade to white', 'flash cut', 'bright', 'memory', 'dream', 'transition'],
    description:
      'The first shot bleaches to white and the next one emerges, gentler than through black. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-flash',
    title: 'Flash',
    type: 'flash',
    icon: 'mdi-flash',
    tags: ['strobe', 'camera flash', 'hit', 'beat', 'impact', 'transition'],
    description: 'A single hard burst of white hides the cut. Put it on a beat.',
  }),
  transition({
    key: 'tr-slide',
    title: 'Slide',
    type: directed('slide'),
    params: [DIRECTION],
    icon: 'mdi-arrow-right-bold-box-outline',
    tags: ['push', 'slide left', 'slide right', 'slide up', 'slide down', 'move', 'transition'],
    description:
      'Both shots move together, the next one pushing the first out in the direction you choose. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-wipe',
    title: 'Wipe',
    type: directed('wipe'),
    params: [DIRECTION],
    icon: 'mdi-chevron-triple-right',
    tags: ['wipe left', 'wipe right', 'wipe up', 'wipe down', 'reveal', 'star wars', 'transition'],
    description:
      'A sharp edge crosses the frame and uncovers the next shot; the pictures themselves stay put. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-circle',
    title: 'Circle',
    // Anything but 'close', a missing motion included, opens the circle, in line with the
    // parameter's default.
    type: params => (params.motion === 'close' ? 'circle-close' : 'circle-open'),
    params: [CIRCLE_MOTION],
    icon: 'mdi-circle-expand',
    tags: ['iris', 'circle open', 'circle close', 'looney tunes', 'round', 'reveal', 'transition'],
    description:
      'The next shot opens up from the centre in a circle, or the circle closes over the first one. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-zoom',
    title: 'Zoom',
    type: 'zoom-in',
    icon: 'mdi-magnify-plus-outline',
    tags: ['zoom in', 'push in', 'punch', 'scale', 'transition'],
    description:
      'Dives into the first shot and arrives in the next. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-pixelize',
    title: 'Pixelize',
    type: 'pixelize',
    icon: 'mdi-view-grid-outline',
    tags: ['pixelate', 'mosaic', 'blocks', '8-bit', 'retro', 'game', 'transition'],
    description:
      'The picture breaks into ever larger squares, which then sharpen into the next shot. It goes to the cut nearest the playhead.',
  }),
  transition({
    key: 'tr-clock',
    title: 'Clock wipe',
    type: 'radial',
    icon: 'mdi-clock-outline',
    tags: ['radial', 'clock', 'sweep', 'time passing', 'transition'],
    description:
      'A hand sweeps round the frame and leaves the next shot behind it. It goes to the cut nearest the playhead.',
  }),
]
