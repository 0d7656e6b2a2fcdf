import { afterEach, expect, test } from 'vitest'
import type { CompositionStore } from '../model/store'
import { addVideo, frameNumber, imageDataOf, makeFootage, openStage, type TestStage } from './testing/stage'

let open: TestStage | null = null
afterEach(() => open?.close())

async function stageWith(fill: (comp: CompositionStore, url: string) => void) {
  const url = await makeFootage()
  open = await openStage(comp => fill(comp, url))
  return open
}

test('each seek paints the frame that the cuts, speeds and directions ask for', async () => {
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: 1000, inMs: 1000 })
    addVideo(comp, url, { startMs: 1000, durationMs: 1033, inMs: 5033 })
    addVideo(comp, url, { startMs: 2033, durationMs: 1000, inMs: 500, speed: 2 })
    addVideo(comp, url, { startMs: 3033, durationMs: 1000, inMs: 2000, reversed: true })
  })
  const seeks = [
    { atMs: 0, frame: 30 },
    { atMs: 500, frame: 45 },
    { atMs: 999, frame: 60 }, // the frame that begins within this millisecond
    { atMs: 1000, frame: 151 },
    { atMs: 2033, frame: 15 },
    { atMs: 2533, frame: 45 },
    { atMs: 3533, frame: 75 },
    { atMs: 3933, frame: 63 },
    { atMs: 1016.7, frame: 151 }, // half a frame on
    { atMs: 1033.4, frame: 152 },
  ]
  for (const { atMs, frame } of seeks) {
    await stage.show(atMs)
    expect(frameNumber(await stage.picture()), `at ${atMs} ms`).toBe(frame)
  }
  expect(stage.stage.dataset.frameMs).toBe('1033')
})

test('in a transition both clips show what lies around their cut', async () => {
  const stage = await stageWith((comp, url) => {
    const first = addVideo(comp, url, { startMs: 0, durationMs: 2000, inMs: 1000 })
    const second = addVideo(comp, url, { startMs: 2000, durationMs: 2000, inMs: 4000 })
    addVideo(comp, url, { startMs: 4000, durationMs: 2000 })
    comp.setTransition(first, { type: 'slide-left', durationMs: 1000 })
    comp.setTransition(second, { type: 'fade', durationMs: 1000 })
  })
  const framesAt = async (atMs: number) => {
    await stage.show(atMs)
    const videos = [...stage.stage.querySelectorAll('video')]
    return videos.map(video => frameNumber(imageDataOf(video, 320, 180))).sort((a, b) => a - b)
  }
  expect(await framesAt(1600)).toEqual([78, 108])
  expect(await framesAt(2400)).toEqual([102, 132])
  expect(await framesAt(3600)).toEqual([0, 168]) // nothing lies before the source's start
})

test('playing on over a cut shows the next clip from its first frames, which wait ready', async () => {
  const cutMs = 3500 // leaves the next clip all of the time that it may take to get ready
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: cutMs })
    addVideo(comp, url, { startMs: cutMs, durationMs: 1000, inMs: 5000 })
  })
  await stage.show(0)
  stage.playback.play()
  /** What is seen of the next clip. */
  const seen: { frame: number; atMs: number }[] = []
  let wasReady = false
  while (stage.playback.playing.value) {
    await new Promise(requestAnimationFrame)
    const atMs = stage.playback.displayMs.value
    for (const role of stage.stage.querySelectorAll<HTMLElement>('.epv-role')) {
      const video = role.querySelector('video')
      if (!video || video.readyState < 2) continue
      const frame = frameNumber(imageDataOf(video, 320, 180))
      if (frame < 120) continue
      if (role.style.opacity === '1') seen.push({ frame, atMs })
      else if (atMs < cutMs) wasReady = true
    }
  }
  expect(wasReady).toBe(true)
  const [first = { frame: 0, atMs: 0 }] = seen
  expect(Math.abs(first.frame - 150 - (30 * (first.atMs - cutMs)) / 1000)).toBeLessThan(15)
  // Late on a busy machine, it may be put right once by a few frames; it never starts anew.
  const stepsBack = seen.map(({ frame }, at) => (seen[at - 1]?.frame ?? frame) - frame)
  expect(Math.max(...stepsBack)).toBeLessThanOrEqual(5)
})

test('a clip that outlasts its source stays on the last frame', async () => {
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: 3000, inMs: 7000 })
  })
  await stage.show(2500)
  expect(frameNumber(await stage.picture())).toBe(239)
})
