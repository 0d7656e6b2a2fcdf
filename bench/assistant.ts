/*
 * Measures how fast the running application answers an assistant over HTTP while its project holds
 * many clips. It fills a project by duplicating one short clip, then times reads, edits, pictures
 * of frames and the analysis of a generated drum track. The calls go through the assistant client,
 * while the long tasks are watched from inside the page. The steps share one project and run one
 * after another, so none slows another's timing.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { connectOverHttp, type Assistant } from '../e2e/assistantClient'
import { testMedia } from '../e2e/media'
import { withApplication } from './application'
import { timeMs, type Bench, type Figure } from './bench'

const CLIPS = 500
const SONG_S = 240

/** Copies a short clip until there are enough. */
async function fillTimeline({ call }: Assistant): Promise<string[]> {
  const { clip } = await call<{ clip: { id: string } }>('add_device_media', {
    path: testMedia('timer-10s.mp4'),
    duration_ms: 400,
  })
  // The list doubles with each call, 1, 2, 4 up to 256, and the last call copies only the 244 that
  // are still lacking, so nine calls make 500.
  const ids = [clip.id]
  while (ids.length < CLIPS) {
    const copied = ids.slice(0, CLIPS - ids.length)
    const { newClipIds } = await call<{ newClipIds: string[] }>('duplicate_clips', { clip_ids: copied })
    ids.push(...newClipIds)
  }
  return ids
}

/**
 * Writes a steady beat: a 180 Hz tone fills the first 0.06 s of every half second and the rest is
 * silent, which makes 120 beats a minute and 480 in 240 s.
 */
function drums(folder: string): string {
  const path = join(folder, 'drums.mp3')
  const beat = `aevalsrc='if(lt(mod(t,0.5),0.06),sin(2*PI*180*t),0)':d=${SONG_S}`
  spawnSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', beat, '-ac', '2', path])
  return path
}

/** How long the page answered nobody while something ran. */
async function longestTaskMs(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const tasks: number[] = []
    Object.assign(window, { longTasks: tasks })
    const note = (list: PerformanceObserverEntryList) =>
      void tasks.push(...list.getEntries().map(({ duration }) => duration))
    // Browsers report a task here only from 50 ms on, so shorter ones leave the list empty and the
    // result 0.
    new PerformanceObserver(note).observe({ type: 'longtask' })
  })
  await work()
  // Observer entries arrive a little after the task itself, so reading the list at once could miss
  // the last one.
  await page.waitForTimeout(100)
  return page.evaluate(() => Math.max(0, ...(window as unknown as { longTasks: number[] }).longTasks))
}

async function measure(page: Page, dataDir: string): Promise<Figure[]> {
  await page.getByText('Let’s make something').waitFor()
  const assistant = await connectOverHttp(dataDir)
  const { call, look } = assistant
  await call('create_project', { name: 'Many' })
  const ids = await fillTimeline(assistant)
  const middle = ids[CLIPS / 2]
  await page.waitForTimeout(2000)

  const read = await timeMs(40, () => call('describe_clip', { clip_id: middle }))
  const whole = await timeMs(20, () => call('describe_project'))
  // The volume climbs from 0.01 to 0.40 over the 40 calls, so that no call sets the value that is
  // already there.
  let volume = 0
  const edit = await timeMs(40, () =>
    call('set_clip_properties', { clip_id: middle, volume: (volume += 0.01) }),
  )
  // Each picture is taken 4.1 s further on, from 4200 ms to 61,600 ms, so that none repeats the
  // one before.
  let atMs = 100
  const frame = await timeMs(15, () => look('capture_frame', { at_ms: (atMs += 4100) }))
  await call('add_device_media', { path: drums(dataDir) })
  await page.waitForTimeout(5000) // its waveform is drawn first
  let beats = 0
  // One run gives both figures: the time of the call is kept in beats, and the longest task
  // meanwhile is returned. With a single timing the median is that timing.
  const blocked = await longestTaskMs(page, async () => {
    beats = (await timeMs(1, () => call('analyze_audio'))).median
  })

  const figure = (name: string, value: number, budget: number): Figure => ({
    name: `Assistant, ${CLIPS} clips: ${name}`,
    value,
    unit: 'ms',
    budget,
  })
  return [
    figure('reading a clip', read.median, 20),
    figure('reading the project', whole.median, 20),
    figure('an edit', edit.median, 40),
    figure('a picture of a frame', frame.median, 500),
    figure(`the beat of ${SONG_S / 60} minutes`, beats, 2000),
    figure('longest task of the page meanwhile', blocked, 100),
  ]
}

export const benches: Bench[] = [{ name: 'assistant', run: () => withApplication(measure) }]
