/*
 * Mounts the real timeline with a store and a playback clock of its own, for tests in a browser.
 * Clips are given as short descriptions that get filled up with defaults. What the timeline emits
 * is collected in one list of names and payloads, in order. Tests then find elements by test id,
 * work them with made-up pointer events through press, and read the outcome from the store or from
 * the boxes on the page.
 */
import 'vuetify/styles'
import '../../../page/styles/tokens.css'
import '../../../page/styles/vuetify.css'
import { computed, createApp, h, nextTick, ref } from 'vue'
import { createInterface } from '../../../page/vuetify'
import { createPlaybackClock } from '../../model/playbackClock'
import { createCompositionStore } from '../../model/store'
import type { EditorClip, EditorTrack } from '../../model/types'
import EditorTimeline from '../EditorTimeline.vue'

/**
 * What a test must say about a clip; the rest has defaults, which it may override.
 */
type Place = Partial<EditorClip> & Pick<EditorClip, 'id' | 'trackId' | 'startMs' | 'durationMs'>

/**
 * From top to bottom, the order in which new layers and reordering are checked.
 */
const TRACKS: EditorTrack[] = [
  { id: 'titles', kind: 'text', label: 'Titles' },
  { id: 'over', kind: 'video', label: 'Overlay' },
  { id: 'main', kind: 'video', label: 'Story', isMain: true },
  { id: 'sound', kind: 'audio', label: 'Sound' },
]

/** A timeline in a page of its own, at 60 px a second, and a hand to work it with. */
export async function openTimeline(places: Place[], { snapMode = true, tracks = TRACKS } = {}) {
  const comp = createCompositionStore()
  const clips = places.map(place => ({
    sourceType: place.trackId === 'titles' ? 'text' : 'file',
    orgFileId: 'film',
    mimeType: 'video/mp4',
    srcDurationMs: 10_000,
    inMs: 0,
    volume: 1,
    muted: false,
    opacity: 1,
    transitionAfter: null,
    label: place.id,
    hasAudio: false,
    ...place,
  }))
  comp.loadComposition({ width: 1920, height: 1080, fps: 30, snapMode, tracks, clips })
  const playback = createPlaybackClock(computed(() => comp.durationMs))

  const host = document.createElement('div')
  // The size is fixed because tests reckon in pixels.
  host.style.cssText = 'position: fixed; inset: 0; display: flex; width: 1200px; height: 600px'
  document.body.append(host)
  const events: [string, unknown][] = []
  const listen = (name: string) => (payload: unknown) => events.push([name, payload])
  const timeline = ref<InstanceType<typeof EditorTimeline> | null>(null)
  const app = createApp({
    render: () =>
      h(EditorTimeline, {
        ref: timeline,
        comp,
        playback,
        onJunctionClick: listen('junction-click'),
        onOsFilesDrop: listen('os-files-drop'),
        onLibraryDrop: listen('library-drop'),
      }),
  })
  app.use(createInterface()).mount(host)
  await nextTick()
  // Where a timeline was scrolled just before, clips get their handles a moment later.
  while (host.querySelector('.etl-clip:not(.etl-clip--narrow)') && !host.querySelector('.etl-trim')) {
    // Loops until a trim handle is there, but not at all when no clip is wide enough to get one.
    await new Promise(requestAnimationFrame)
  }

  // Searches the document the host is in now, since a test may move it into a frame.
  function find(testId: string): HTMLElement {
    const element = host.ownerDocument.querySelector<HTMLElement>(`[data-testid="${CSS.escape(testId)}"]`)
    if (!element) throw new Error(`Nothing on the page has the test id ${testId}`)
    return element
  }
  const boxOf = (testId: string) => {
    // Rounded, so that fractions of a pixel don't make equal places differ.
    const { left, top, width } = find(testId).getBoundingClientRect()
    return [left, top, width].map(Math.round)
  }

  interface Grip {
    /** Where on the element, from its left or, when negative, its right edge. */
    x?: number
    y?: number
    part?: string
    keys?: PointerEventInit
  }
  /** Presses on an element and answers how to go on. */
  function press(testId: string, { x = 20, y = 30, part, keys }: Grip = {}) {
    const whole = find(testId)
    const element = part ? whole.querySelector(part) : whole
    if (!element) throw new Error(`${testId} has no ${part}`)
    const box = element.getBoundingClientRect()
    const view = element.ownerDocument.defaultView ?? window
    // A negative x counts from the right edge. With a part, x and y are ignored and the press
    // lands 2 px inside its top left corner.
    const at = { clientX: (x < 0 ? box.right : box.left) + (part ? 2 : x), clientY: box.top + (part ? 2 : y) }
    const send = (target: EventTarget, type: string, dx = 0, dy = 0) =>
      target.dispatchEvent(
        new PointerEvent(type, {
          bubbles: true,
          cancelable: true,
          button: 0,
          ...keys,
          clientX: at.clientX + dx,
          clientY: at.clientY + dy,
        }),
      )
    // The press goes to the element, but moves and release go to its window, so the code under
    // test has to listen there.
    send(element, 'pointerdown')
    const hand = {
      async move(dx: number, dy = 0) {
        // Two events for a move, at half the way and at its end: 60 px arrive as 30 and then 60.
        send(view, 'pointermove', dx / 2, dy / 2)
        send(view, 'pointermove', dx, dy)
        // The hand stays where it got to, so a second move goes on from there and the release
        // happens there.
        at.clientX += dx
        at.clientY += dy
        await nextTick()
        return hand
      },
      async release() {
        send(view, 'pointerup')
        await nextTick()
      },
    }
    return hand
  }

  return {
    comp,
    playback,
    host,
    events,
    find,
    boxOf,
    press,
    // A getter, because the component's ref is filled by mounting and emptied by unmounting.
    get timeline() {
      if (!timeline.value) throw new Error('The timeline is closed')
      return timeline.value
    },
    // Layer, start and length by clip id, in whole milliseconds, to compare the state before and
    // after a gesture.
    places: () =>
      Object.fromEntries(
        comp.composition.clips.map(({ id, trackId, startMs, durationMs }) => [
          id,
          [trackId, Math.round(startMs), Math.round(durationMs)],
        ]),
      ),
    close() {
      app.unmount()
      host.remove()
    },
  }
}
