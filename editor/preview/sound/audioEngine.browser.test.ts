/*
 * Plays generated tones through the engine in a real browser and judges it by the sound that comes
 * out. The engine gets recording contexts in place of the page's own, and the tests measure how
 * strong one frequency is in what was recorded last. Where sound alone can't show the order of
 * steps, the tests read the route's `sequence` and `commanded` instead. Elements are unrouted at
 * the end, which also stops the engine's watchdog once none is left.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { levelOf, pause, recordedContext, soundUrl, tone } from './testing/listening'
import { createAudioEngine } from './audioEngine'

/**
 * Emptied by `splice`, so no context is closed for two tests. One that a test closed itself is
 * passed over, since closing it again would be rejected.
 */
const open: AudioContext[] = []
afterEach(() => Promise.all(open.splice(0).map(context => context.state !== 'closed' && context.close())))

/**
 * Hands the first context to the engine's first request and the second to later ones, as after a
 * rebuild. Both run beforehand, because the engine makes no route while its context is suspended.
 */
async function startEngine() {
  const recorders = [recordedContext(), recordedContext()]
  open.push(...recorders.map(({ context }) => context))
  const [first, second] = recorders
  if (!first || !second) throw new Error('no recorder')
  await Promise.all(recorders.map(({ context }) => context.resume()))
  let made = 0
  const engine = createAudioEngine(() => (made++ === 0 ? first : second).context)
  return { engine, first, second }
}

/**
 * Answers once the element has really moved on. With no output open yet, the level is only
 * remembered for the route that `playElement` makes.
 */
async function play(engine: ReturnType<typeof createAudioEngine>, url: string, level = 1) {
  const element = new Audio()
  engine.setElementSource(element, url)
  engine.setElementVolume(element, level)
  engine.playElement(element)
  await vi.waitFor(() => expect(element.currentTime).toBeGreaterThan(0.1))
  return element
}

// Level 3 makes about 0.6 of the recorded 0.2. The low cut at 8000 Hz lies four octaves above the
// tone and all but removes it, and NaN counts as level 0.
test('plays louder than an element could by itself, and equalised', async () => {
  const { engine, first } = await startEngine()
  const element = await play(engine, soundUrl(20, tone(500)), 3)
  const heard = () => levelOf(first.take(), 500)
  await expect.poll(heard).toBeGreaterThan(0.4) // recorded at 0.2
  engine.applyElementEq(element, { bands: [], lowCutHz: 8000 })
  await expect.poll(heard).toBeLessThan(0.05)
  engine.applyElementEq(element, null)
  await expect.poll(heard).toBeGreaterThan(0.4)
  engine.setElementVolume(element, NaN)
  await expect.poll(heard).toBeLessThan(0.001)
  engine.unrouteElement(element)
})

// Played 3 dB quieter, the voice would reach only 0.14. The surround tone adds up to 0.2 × (1 +
// 0.707 + 0.707), about 0.48; with two channels alone it would stay at 0.2.
test('a voice is as loud beside surround sound, and in it', async () => {
  const { engine, first } = await startEngine()
  const surround = await play(engine, soundUrl(20, tone(900), 8))
  const voice = await play(engine, soundUrl(20, tone(500)))
  const heard = (hz: number) => () => levelOf(first.take(), hz)
  await expect.poll(heard(500)).toBeGreaterThan(0.18) // recorded at 0.2
  await expect.poll(heard(900)).toBeGreaterThan(0.4) // the left speaker and parts of two others
  for (const element of [surround, voice]) engine.unrouteElement(element)
})

test('seeks and pauses happen in silence, one at a time', async () => {
  const { engine, first } = await startEngine()
  const element = await play(engine, soundUrl(10, tone(500)))
  const route = engine.routeMediaElement(element)
  // The start is a sequence too, and a seek during it would be dropped.
  await vi.waitFor(() => expect(route?.sequence).toBeNull())
  const levels: (number | undefined)[] = []
  for (const event of ['seeking', 'pause']) {
    element.addEventListener(event, () => levels.push(route?.commanded))
  }

  engine.seekElement(element, 6)
  engine.seekElement(element, 1) // dropped, since the first is on its way
  engine.setElementVolume(element, 2) // heard afterwards
  await vi.waitFor(() => expect(route?.sequence).toBeNull())
  expect(element.currentTime).toBeGreaterThan(5.9)
  // The new level went into `target` while the seek was in flight, and the end of the sequence
  // restored it.
  expect(route?.commanded).toBe(2)

  engine.pauseElement(element)
  await vi.waitFor(() => expect(levels).toEqual([0, 0]))
  expect(element.paused).toBe(true)
  await pause(100)
  // Throws away what was recorded so far, so the next measurement can't hear the tone from before
  // the pause.
  first.take()
  engine.playElement(element)
  await vi.waitFor(() => expect(levelOf(first.take(), 500)).toBeGreaterThan(0.3))
  engine.unrouteElement(element)
})

test('a dead output is replaced, and new elements are heard', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { engine, first, second } = await startEngine()
  const url = soundUrl(10, tone(500))
  const old = await play(engine, url)
  const rebuilt = vi.fn()
  engine.onAudioEngineRebuilt(rebuilt)
  await first.context.close()
  // The watchdog takes a reading once a second and reports a closed context at the first one. The
  // listener gets the generation, which counts up from 0.
  await vi.waitFor(() => expect(rebuilt).toHaveBeenCalledWith(1))
  expect(warn).toHaveBeenCalledWith('[tovu-mallo] audio engine rebuilt: the audio context closed')
  expect(engine.routeMediaElement(old)).toBeNull()

  const element = await play(engine, url)
  await expect.poll(() => levelOf(second.take(), 500)).toBeGreaterThan(0.1)
  engine.unrouteElement(element)
})

test('sound that the page may not process is left to the element', () => {
  const engine = createAudioEngine(() => recordedContext().context)
  const element = new Audio()
  element.src = 'https://media.example/song.mp3'
  engine.setElementVolume(element, 3)
  expect(element.volume).toBe(1)
  engine.setElementVolume(element, 0.4)
  expect(element.volume).toBe(0.4)
  expect(engine.routeMediaElement(element)).toBeNull()
})
