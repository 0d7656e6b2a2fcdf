/*
 * Builds small render plans and render jobs for tests, without an editor or an application around
 * them. A test lists cuts for each chunk, and `planOf` turns them into sources, one sound graph
 * and a picture graph per chunk. `jobsIn` then looks clips up in a plain record, whose keys are
 * the clip ids of the cuts. `listener` gathers what the jobs report, its `hear` serving as the
 * callback and its `until` as the thing to await.
 */
import { join } from 'node:path'
import type { RenderEvent } from '../../../bridge/localRender'
import type { RenderPlan } from '../../../bridge/renderPlan'
import { renderTimings, type RenderTimings } from '../activeRender'
import { FfmpegFinder } from '../ffmpegFinder'
import { RenderJobs } from '../renderJobs'
import { ffmpeg } from './media'

export interface Cut {
  /** Grant id of the clip. */
  clip: string
  frames: number
}

/** A plan of plain cuts, one chunk for each list, as the editor would write it. */
export function planOf(chunks: Cut[][], changes: Partial<RenderPlan> = {}): RenderPlan {
  const fps = 25
  const cuts = chunks.flat()
  // A clip used twice is one source: cuts of a, b, a give the sources a, b and the indexes 0, 1,
  // 0.
  const clips = [...new Set(cuts.map(cut => cut.clip))]
  // Half a second more than needed is read, 1.5 s for 25 frames; the trims in the graphs set the
  // exact end.
  const inputOf = ({ clip, frames }: Cut) => ({ source: clips.indexOf(clip), durS: frames / fps + 0.5 })
  const pads = (count: number, kind: string) =>
    Array.from({ length: count }, (_, i) => `[${kind}${i}]`).join('')
  let offsetMs = 0
  return {
    version: 2,
    width: 160,
    height: 90,
    fps,
    videoBitrate: 400_000,
    durationMs: (cuts.reduce((sum, cut) => sum + cut.frames, 0) / fps) * 1000,
    outputName: 'My film',
    sources: clips.map(clip => ({ url: `tovu-local://${clip}`, label: clip })),
    audio: {
      inputs: cuts.map(inputOf),
      filterComplex: `${cuts
        .map(
          ({ frames }, i) => `[${i}:a]atrim=0:${frames / fps},asetpts=PTS-STARTPTS,aresample=48000[a${i}];`,
        )
        .join('')}${pads(cuts.length, 'a')}concat=n=${cuts.length}:v=0:a=1[aout]`,
      out: '[aout]',
    },
    chunks: chunks.map(chunk => {
      const frames = chunk.reduce((sum, cut) => sum + cut.frames, 0)
      const durationMs = (frames / fps) * 1000
      // Raised before the answer is built, which takes the length off again: chunks of 25 and 50
      // frames start at 0 and 1000 ms.
      offsetMs += durationMs
      return {
        offsetMs: offsetMs - durationMs,
        durationMs,
        frames,
        inputs: chunk.map(inputOf),
        filterComplex: `${chunk
          .map((cut, i) => `[${i}:v]trim=end_frame=${cut.frames},setpts=PTS-STARTPTS,setsar=1[v${i}];`)
          .join('')}${pads(chunk.length, 'v')}concat=n=${chunk.length}:v=1:a=0[vout]`,
        out: '[vout]',
      }
    }),
    ...changes,
  }
}

/** Jobs in a folder of their own. Clips are granted under their file names. */
export function jobsIn(
  folder: string,
  paths: Record<string, string>,
  program = ffmpeg,
  timings: Partial<RenderTimings> = {},
  person = () => '',
): RenderJobs {
  const finder = new FfmpegFinder({
    resourcesDir: join(folder, 'resources'),
    toolsDir: join(folder, 'tools'),
    ffmpegSetting: () => program,
  })
  const deps = {
    rendersDir: join(folder, 'renders'),
    person,
    pathForGrant: (id: string) => paths[id],
    keepAwake: () => () => {},
  }
  // Later spreads win, so a test's own timings replace these short waits.
  return new RenderJobs(deps, finder, { ...renderTimings, pollMs: 30, retryMs: 10, ...timings })
}

/** Collects events, and lets a test await one. */
export function listener() {
  const events: RenderEvent[] = []
  const waiting = new Set<() => void>()
  return {
    events,
    hear(event: RenderEvent) {
      events.push(event)
      for (const look of waiting) look()
    },
    // Looks through past events first, so one that came before the call still counts, and the
    // earliest match wins. Without a match it waits on.
    async until(test: (event: RenderEvent) => boolean): Promise<RenderEvent> {
      for (;;) {
        const found = events.find(test)
        if (found) return found
        // No event slips by between the search and this line, as nothing is awaited in between.
        // Old entries stay in the set, where calling them again does nothing.
        await new Promise<void>(done => waiting.add(done))
      }
    },
  }
}
