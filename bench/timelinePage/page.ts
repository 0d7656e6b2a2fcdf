/*
 * Sets up a store with 1,000 clips, a playback clock and an application around the timeline as
 * soon as it loads, but mounts nothing. Mounting waits for `openTimeline` on the window, so
 * whoever calls it can time the timeline's appearance without the making of the data.
 */
import 'vuetify/styles'
import '@mdi/font/css/materialdesignicons.css'
import '../../page/styles/tokens.css'
import '../../page/styles/vuetify.css'
import { computed, createApp, h } from 'vue'
import { createPlaybackClock } from '../../editor/model/playbackClock'
import { createCompositionStore } from '../../editor/model/store'
import EditorTimeline from '../../editor/timeline/EditorTimeline.vue'
import { createInterface } from '../../page/vuetify'

/** 1,000 clips on 10 layers: two of titles, four of overlays, the main track and three of sound. */
const kinds = [
  'text',
  'text',
  'video',
  'video',
  'video',
  'video',
  'video',
  'audio',
  'audio',
  'audio',
] as const
/**
 * The position of the last video layer in `kinds`; it has to follow when that order changes.
 */
const MAIN = 6

const tracks = kinds.map((kind, layer) => ({
  ...{ id: `layer-${layer}`, kind, label: `Layer ${layer}` },
  ...{ isMain: layer === MAIN },
}))
/**
 * Clips start 3 s apart, so those on the main track touch and the others leave half a second free.
 */
const clips = kinds.flatMap((kind, layer) =>
  Array.from({ length: 100 }, (_, i) => ({
    ...{ id: `${layer}-${i}`, trackId: `layer-${layer}`, startMs: i * 3000, inMs: 0, label: `Clip ${i}` },
    ...{
      durationMs: layer === MAIN ? 3000 : 2500,
      volume: 1,
      muted: false,
      opacity: 1,
      transitionAfter: null,
    },
    ...(kind === 'text'
      ? { sourceType: 'text', text: { content: `Title ${i}` } }
      : { sourceType: 'file', orgFileId: 'film', srcUrl: '/film.mp4', srcDurationMs: 4000 }),
    mimeType: kind === 'audio' ? 'audio/mp4' : 'video/mp4',
  })),
)

const comp = createCompositionStore()
comp.loadComposition({ width: 1920, height: 1080, fps: 30, snapMode: true, tracks, clips })
/**
 * Computed, so that the clock follows the store when an edit changes the duration.
 */
const playback = createPlaybackClock(computed(() => comp.durationMs))

/** The application around the timeline is there before it. */
const app = createApp({ render: () => h(EditorTimeline, { comp, playback }) }).use(createInterface())

async function openTimeline(): Promise<void> {
  app.mount('#app')
  // This callback comes before the frame is painted, hence the timeout after it.
  await new Promise(requestAnimationFrame)
  await new Promise(resolve => setTimeout(resolve)) // by then the first frame is drawn
}
Object.assign(window, { openTimeline })
