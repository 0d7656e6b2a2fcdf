/*
 * Sets up a composition store and a playback clock in the page, shows the editor's preview and
 * inspector on them, and puts measure and play on window for the script that drives the browser.
 * measure is one fixed sequence: bare seeks while the editor is not yet mounted, then the editor's
 * seeks, frame costs while playing, the offset of sound and picture, and the inspector at the end.
 */
import { createApp, toRef, type Component } from 'vue'
import { createPlaybackClock } from '../../editor/model/playbackClock'
import { createCompositionStore } from '../../editor/model/store'
import EditorPreview from '../../editor/preview/EditorPreview.vue'
import EditorInspector from '../../editor/workspace/inspector/EditorInspector.vue'

/** Two videos, a picture, a title and a graded overlay, as the benchmark of the preview asks for. */
const comp = createCompositionStore()
comp.init([])
const playback = createPlaybackClock(toRef(() => comp.durationMs))

function addMedia(srcUrl: string, mimeType: string, values: Parameters<typeof comp.updateClip>[1]) {
  // The main track is used while it is empty; later media each get a track of their own, so they
  // overlap in time instead of following one another.
  const track =
    comp.mainTrack && comp.clipsOf(comp.mainTrack.id).length === 0 ? comp.mainTrack : comp.addTrack('video')
  const media = { orgFileId: `file-${srcUrl}`, srcUrl, mimeType, durationMs: 20_000 }
  const clip = comp.addFileClip(track?.id ?? '', media, 0)
  comp.updateClip(clip.id, { durationMs: 20_000, ...values })
}

function fill(video: string) {
  const picture = document.createElement('canvas')
  Object.assign(picture, { width: 1920, height: 1080 })
  const context = picture.getContext('2d')
  if (context) context.fillStyle = 'teal'
  context?.fillRect(0, 0, 1920, 1080)
  const look = { contrast: 0.3, saturation: 0.2, temperature: 0.2, tint: 0, highlights: 0, shadows: 0.1 }
  addMedia(video, 'video/mp4', {})
  addMedia(video, 'video/mp4', { transform: { xPct: 25, yPct: 30, scale: 0.4 } })
  addMedia(picture.toDataURL(), 'image/png', { transform: { xPct: 25, yPct: 75, scale: 0.3 } })
  addMedia(picture.toDataURL(), 'image/png', {
    transform: { xPct: 75, yPct: 30, scale: 0.4 },
    color: { exposure: 0.2, ...look },
    effects: [{ type: 'vignette', amount: 0.5 }],
  })
  const title = comp.addTextClip('title', 0)
  // The fade lasts 10 seconds, so the title is still changing while measure plays from second 2 to
  // 8.
  if (title) comp.updateClip(title.id, { durationMs: 20_000, fadeInMs: 10_000 })
}

/** What each frame costs this thread: the callbacks of the frame, and what they set off before it is painted. */
function frameCosts() {
  const costs: number[] = []
  const native = window.requestAnimationFrame.bind(window)
  let current = 0
  let spent = 0
  window.requestAnimationFrame = callback =>
    native(nowMs => {
      // Callbacks of one frame get the same timestamp, so a new one means the previous frame is
      // complete: callbacks of 2 and 3 ms become one cost of 5. Frames without measured work are
      // left out.
      if (nowMs !== current) {
        if (spent > 0) costs.push(spent)
        current = nowMs
        spent = 0
      }
      const start = performance.now()
      callback(nowMs)
      // Microtasks run in order, so those the callback queued, such as an update by Vue, are
      // finished before this one reads the clock.
      queueMicrotask(() => void (spent += performance.now() - start))
    })
  return costs
}

async function seekMs(
  atMs: number,
  video = document.querySelector('video'),
  seek: (ms: number) => void = playback.seek,
): Promise<number> {
  if (!video) throw new Error('no video')
  const start = performance.now()
  seek(atMs)
  return new Promise((resolve, reject) => {
    // Fails the seek instead of waiting forever. Once a frame has resolved the promise, this late
    // reject has no effect.
    setTimeout(() => reject(new Error(`No frame for ${atMs} ms`)), 10_000)
    // Each request is good for one frame only, so it is repeated until a frame within 40 ms of the
    // target is shown; frames left from the old place are passed over. mediaTime is in seconds.
    const look = (_nowMs: number, { mediaTime }: VideoFrameCallbackMetadata) => {
      if (Math.abs(mediaTime * 1000 - atMs) < 40) resolve(performance.now() - start)
      else video.requestVideoFrameCallback(look)
    }
    video.requestVideoFrameCallback(look)
  })
}

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** The same seeks by an element alone in its page. */
async function bareSeeks(url: string): Promise<number[]> {
  const video = document.createElement('video')
  Object.assign(video, { src: url, preload: 'auto', width: 1280 })
  document.body.append(video)
  await wait(1000)
  const seeks = await seekAbout(ms => seekMs(ms, video, () => (video.currentTime = ms / 1000)))
  // Once removed, it can't be what seekMs finds as the first video of the page.
  video.remove()
  return seeks
}

async function seekAbout(seek: (ms: number) => Promise<number>): Promise<number[]> {
  const seeks: number[] = []
  for (let i = 0; i < 24; i++) {
    // The places are scattered but the same in each run: 10, 7,929, 15,848, 4,767. None is beyond
    // 19,009, which is inside the 20 seconds of the clips.
    seeks.push(await seek(((i * 7919) % 19_000) + 10))
    await wait(50)
  }
  return seeks
}

/** How far sound and picture of the same file are apart after playing on from many places. */
async function soundOffsets(video: string): Promise<number[]> {
  const sounds: HTMLAudioElement[] = []
  const native = document.createElement.bind(document)
  // An audio element can play without being in the document, so it is caught when it is made. This
  // has to be in place before the clip is added below.
  document.createElement = (name: string) => {
    const element = native(name)
    if (element instanceof HTMLAudioElement) sounds.push(element)
    return element
  }
  const track = comp.ensureAudioTrack()
  const media = { orgFileId: 'sound', srcUrl: video, mimeType: 'audio/mp4', durationMs: 20_000 }
  comp.addFileClip(track.id, media, 0)
  const offsets: number[] = []
  for (let i = 0; i < 4; i++) {
    await seekMs(((i * 7919) % 15_000) + 10)
    playback.play()
    await wait(1500)
    for (let k = 0; k < 10; k++) {
      await wait(30)
      const sound = sounds.find(({ paused }) => !paused)
      const picture = document.querySelector('video')
      if (sound && picture) offsets.push(Math.abs(sound.currentTime - picture.currentTime) * 1000)
    }
    playback.pause()
  }
  return offsets
}

const show = (panel: Component, place: string) => createApp(panel, { comp, playback }).mount(place)

async function measure(video: string) {
  const bare = await bareSeeks(video)
  fill(video)
  // Has to come before the preview is mounted, so that its callbacks go through the replacement.
  const costs = frameCosts()
  show(EditorPreview, '#app')
  await wait(2000)
  const seeks = await seekAbout(ms => seekMs(ms))
  playback.seek(0)
  await wait(500)
  playback.play()
  await wait(2000)
  // Emptied in place, because frameCosts keeps pushing to this same array. The costs of seeking
  // and of the first two seconds of playing are dropped.
  costs.length = 0
  await wait(6000)
  playback.pause()
  const offsets = await soundOffsets(video)
  show(EditorInspector, '#inspector')
  comp.selectClip(comp.composition.clips.find(({ color }) => color)?.id ?? null)
  return { costs, seeks, bare, offsets }
}

/** Plays on from the start. */
function play() {
  playback.seek(0)
  playback.play()
}

export type PreviewMeasure = typeof measure
Object.assign(window, { measure, play })
