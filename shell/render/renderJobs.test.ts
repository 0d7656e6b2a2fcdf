/*
 * Renders small films with FFmpeg and inspects what comes out, frame by frame and tone by tone.
 * The tests share three clips made by beforeAll, and each works in its own folder below the media
 * folder, which afterAll deletes as a whole. jobsIn opens the renderer on such a folder; opening
 * it again on the same folder plays the part of the next start of the application. A listener
 * hears the events of a render, and its until lets a test step in at a known moment to pause,
 * cancel, quit or spoil a clip. expectCuts then tells whether the film still came out right.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import {
  appendFile,
  chmod,
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { RenderEvent } from '../../bridge/localRender'
import type { RenderPlan } from '../../bridge/renderPlan'
import { bundle } from '../testing/bundle'
import { persist } from './manifest'
import { ffmpeg, frameColours, loudSpans, makeClip, probe, runFfmpeg } from './testing/media'
import { newFfmpeg } from './testing/newFfmpeg'
import { jobsIn, listener, planOf, type Cut } from './testing/plans'

let media: string
const newFolder = () => mkdtemp(join(media, 'test-'))
let clips: Record<string, string>

beforeAll(async () => {
  media = await mkdtemp(join(tmpdir(), 'render-media-'))
  // The red clip's name holds signs that mean something to FFmpeg: a quote, brackets and a comma
  // in filter graphs, and %d in numbered image files. It also has the words of a full disk's error
  // in it, so a log that merely quotes the name must not pause the render.
  const [red, blue, mute] = await Promise.all([
    makeClip(media, "it's 100%d [red], no space left.mp4", { seconds: 2, colour: 'red' }),
    makeClip(media, 'blue.mp4', { seconds: 2, colour: 'blue', toneHz: 440 }),
    makeClip(media, 'mute.mp4', { seconds: 1, colour: 'lime', toneHz: null }),
  ])
  clips = { red, blue, mute }
})
afterAll(() => rm(media, { recursive: true, force: true }))

/**
 * These are 80 frames, which last 3.2 s at 25 a second. The chunks hold 31, 32 and 17 frames, so
 * the blue clips start at frame 13, at 31 + 9 = 40 and at 63 + 3 = 66.
 */
const cuts: Cut[][] = [
  [
    { clip: 'red', frames: 13 },
    { clip: 'blue', frames: 7 },
    { clip: 'red', frames: 11 },
  ],
  [
    { clip: 'mute', frames: 9 },
    { clip: 'blue', frames: 23 },
  ],
  [
    { clip: 'red', frames: 3 },
    { clip: 'blue', frames: 14 },
  ],
]

/** Every frame shows the clip it should, and the blue clips, which alone have a tone, are heard when they are seen. */
async function expectCuts(path: string) {
  const colours = await frameColours(path)
  const expected = cuts.flat().flatMap(({ clip, frames }) => Array<string>(frames).fill(clip))
  // The colours are told apart roughly, as compression shifts them a little, but the lists are
  // compared whole: one frame too many, too few or from the neighbouring clip fails.
  expect(colours.map(({ r, g, b }) => (b > 150 ? 'blue' : g > r ? 'mute' : 'red'))).toEqual(expected)

  const spans = await loudSpans(path)
  expect(spans).toHaveLength(3)
  // The tones must start at 0.52, 1.6 and 2.64 s. A frame lasts 0.04 s, so a tone that is off by a
  // single frame misses the limit of 0.012 s.
  for (const [place, fromFrame] of [13, 40, 66].entries())
    expect(Math.abs((spans[place]?.fromS ?? 0) - fromFrame / 25)).toBeLessThan(0.012)
}

// flat puts all seven cuts into one chunk, without which isMadeAtOnce answers false; the three
// chunks of the other row are made as parts and joined.
test.each([
  { made: 'in parts', chunks: cuts },
  { made: 'at once', chunks: [cuts.flat()] },
])('cuts fall on their frames and the sound stays with them in a film made $made', async ({ chunks }) => {
  const folder = await newFolder()
  const { events, hear } = listener()
  const result = await jobsIn(folder, clips).runLocalRenderPlan(planOf(chunks), hear)
  const path = result?.path ?? ''
  await expectCuts(path)

  const { streams } = await probe(path)
  expect(streams[0]).toMatchObject({ codec_name: 'h264', width: 160, height: 90, color_space: 'bt709' })
  expect(streams[1]).toMatchObject({ codec_name: 'aac', sample_rate: '48000' })
  expect(await readdir(dirname(path))).not.toContain('chunk-0000.mp4')
  expect(existsSync(clips.red ?? '')).toBe(true)

  const percents = events.map(event => ('percent' in event ? event.percent : NaN))
  // Progress may stand still but not go back, so the percents must equal their own sorted copy.
  expect(percents).toEqual(percents.toSorted((a, b) => a - b))
  expect(events.at(-1)).toMatchObject({ type: 'progress', percent: 100, stage: 'Finished' })
})

test.each([
  { made: 'in parts', chunks: cuts },
  { made: 'at once', chunks: [cuts.flat()] },
])('an FFmpeg that has dropped its old options makes the same film $made', async ({ chunks }) => {
  const folder = await newFolder()
  const jobs = jobsIn(folder, clips, await newFfmpeg(folder))
  const extraAspects = [{ key: '1:1' as const, width: 90, height: 90 }]
  const result = await jobs.runLocalRenderPlan(planOf(chunks, { extraAspects }))
  // A variant that fails is named here and does not reject the render, so this has to be checked
  // apart from the film.
  expect(result?.missingVariants).toBeUndefined()
  await expectCuts(result?.path ?? '')
})

describe('outputs', () => {
  const soundOnly = { audioOnly: true, chunks: [] }
  test.each<{ changes: Partial<RenderPlan>; name: string; codecs: string[] }>([
    { changes: { container: 'webm' }, name: 'My film.webm', codecs: ['vp9', 'opus'] },
    { changes: { container: 'mov', audio: null }, name: 'My film.mov', codecs: ['h264'] },
    // The names of a job's own parts must not be taken by its output.
    { changes: { outputName: 'chunk-0000' }, name: '_chunk-0000.mp4', codecs: ['h264', 'aac'] },
    {
      changes: { ...soundOnly, audioFormat: 'mp3', outputName: 'audio' },
      name: '_audio.mp3',
      codecs: ['mp3'],
    },
    { changes: { ...soundOnly, audioFormat: 'flac' }, name: 'My film.flac', codecs: ['flac'] },
  ])('$name', async ({ changes, name, codecs }) => {
    const plan = planOf(cuts, changes)
    const result = await jobsIn(await newFolder(), clips).runLocalRenderPlan(plan)
    const path = result?.path ?? ''
    expect(path.endsWith(`/${name}`)).toBe(true)
    const { streams, format } = await probe(path)
    expect(streams.map(stream => stream.codec_name)).toEqual(codecs)
    // Sound is coded in blocks, which can make a file slightly longer than the 3.2 s of its plan,
    // hence the room of 0.05 s.
    expect(Math.abs(Number(format.duration) - plan.durationMs / 1000)).toBeLessThan(0.05)
  })

  test('extra aspects are cut from the middle, and one that fails is named', async () => {
    // A picture of 0 by 0 can't be encoded, so the second aspect is bound to fail, while the film
    // and the first aspect must still come through.
    const plan = planOf(cuts, {
      extraAspects: [
        { key: '9:16', width: 90, height: 160 },
        { key: '1:1', width: 0, height: 0 },
      ],
    })
    const result = await jobsIn(await newFolder(), clips).runLocalRenderPlan(plan)
    expect(result?.missingVariants).toEqual(['1:1'])
    expect(result?.variants).toMatchObject([{ key: '9:16', width: 90, height: 160 }])
    const path = result?.variants?.[0]?.path ?? ''
    expect(path).toMatch(/My film-9x16\.mp4$/)
    await expectCuts(path)
  })
})

describe('going on after an interruption', () => {
  test('a killed application resumes to the same film, wherever it was', async () => {
    const folder = await newFolder()
    const program = join(folder, 'render.mjs')
    await bundle(join(import.meta.dirname, 'testing/renderAlone.ts'), program, true)
    const planFile = join(folder, 'plan.json')
    const plan = planOf(cuts, { extraAspects: [{ key: '1:1', width: 90, height: 90 }] })
    await writeFile(planFile, JSON.stringify({ plan, clips }))

    // Starts the same job over and over in one folder and kills it after a growing number of
    // events. Lane 0 is killed at its 1st, 3rd and 5th event and so on, lane 1 at its 2nd, 4th and
    // 6th, so together they stop the render at odd and even places. A run that gets to print a
    // path ends the loop; 30 runs without one count as a render that never ends.
    const killAgainAndAgain = async (lane: number) => {
      const dir = join(folder, `lane-${lane}`)
      await mkdir(dir)
      for (let run = 0; run < 30; run++) {
        const child = spawn(process.execPath, [program, dir, planFile], {
          stdio: ['ignore', 'pipe', 'inherit'],
        })
        let events = 0
        let path: string | undefined
        createInterface(child.stdout).on('line', line => {
          path = (JSON.parse(line) as { path?: string }).path
          // Each run gets a little further than the one before, so every stage is hit and the job still ends.
          if (++events > run * 2 + lane) child.kill('SIGKILL')
        })
        // Node sends close once the output has ended too, while exit may come earlier, when the
        // line with the path could still be unread.
        await once(child, 'close')
        if (path) return path
      }
      throw new Error('the render never ended')
    }
    const paths = await Promise.all([0, 1].map(killAgainAndAgain))
    for (const path of paths) {
      await expectCuts(path)
      const left = await readdir(dirname(path))
      expect(left.filter(name => name.endsWith('.mp4')).sort()).toEqual(['My film-1x1.mp4', 'My film.mp4'])
    }
  })

  test('a quit leaves the job to the next start, which does not repeat finished parts', async () => {
    const folder = await newFolder()
    const { hear, until } = listener()
    const first = jobsIn(folder, clips)
    const run = first.runLocalRenderPlan(planOf(cuts), hear)
    // The expectation is attached before the quit, since a promise that rejects with nobody
    // listening would be reported as an error of its own.
    const closed = expect(run).rejects.toThrow('closed')
    // Once part 2 is reported, part 1 is finished, so after the restart no stage may mention part
    // 1 again.
    await until(event => event.type === 'progress' && event.stage.includes('part 2'))
    expect(await first.pendingLocalRenderPlan()).toBeNull()
    first.abandonForQuit()
    await closed

    const next = jobsIn(folder, clips)
    expect(await next.localRenderStatus()).toBeNull()
    const pending = await next.pendingLocalRenderPlan()
    expect(pending).toMatchObject({ outputName: 'My film', durationMs: 3200 })
    const resumed = listener()
    const result = await next.resumePendingLocalRenderPlan(resumed.hear)
    const stages = resumed.events.map(event => ('stage' in event ? event.stage : ''))
    expect(stages.some(stage => stage.includes('part 1'))).toBe(false)
    await expectCuts(result?.path ?? '')

    const status = await next.localRenderStatus()
    expect(status).toMatchObject({ kind: 'done', result })
    await next.acknowledgeLocalRender(status?.id ?? '')
    expect(await next.localRenderStatus()).toBeNull()
    await expect(next.resumePendingLocalRenderPlan()).rejects.toThrow('no interrupted render to resume')
  })
})

describe('pause, cancel and a second render', () => {
  test('a paused render stands still, tells followers so, and goes on', async () => {
    const jobs = jobsIn(await newFolder(), clips)
    const { events, hear, until } = listener()
    const run = jobs.runLocalRenderPlan(planOf(cuts), hear)
    await until(event => event.type === 'progress' && event.percent >= 8)
    jobs.pauseLocalRenderPlan()
    expect(await jobs.localRenderStatus()).toMatchObject({ kind: 'running', paused: true })
    // A second render without an id is refused while one is there, even a paused one; those with
    // an id wait for their turn instead.
    await expect(jobs.runLocalRenderPlan(planOf(cuts))).rejects.toThrow('already in progress')

    const follower = listener()
    const followed = jobs.attachLocalRender(follower.hear)
    // Both events are there without an await, so attaching has to hand them over before it
    // returns. Otherwise someone who joins a paused render would see nothing until it goes on.
    expect(follower.events).toMatchObject([{ type: 'progress' }, { type: 'paused', code: 'user' }])
    const gone = () => {
      throw new Error('window closed')
    }
    // A follower whose window is gone throws at each event, and the render must get to its end all
    // the same.
    void jobs.attachLocalRender(gone)
    await wait(150)
    expect(events.at(-1)).toMatchObject({ type: 'paused', code: 'user' })

    jobs.resumeLocalRenderPlan()
    const result = await run
    expect(await followed).toEqual(result)
    expect(events.map(event => event.type)).toContain('resumed')
    await expectCuts(result?.path ?? '')
  })

  test('named renders wait for each other, and a quit leaves all of them to the next start', async () => {
    const folder = await newFolder()
    const jobs = jobsIn(folder, clips)
    const order = (id: string) => {
      const plan = planOf([[{ clip: 'mute', frames: 5 }]], { audio: null, id, outputName: id })
      const { events, hear, until } = listener()
      return { ended: jobs.runLocalRenderPlan(plan, hear), events, until }
    }
    const isWaiting = ({ type }: RenderEvent) => type === 'waiting'
    const first = order('r1')
    // Paused before the others are ordered, so that r1 can't end early and all three have to wait.
    // r3 is told of r1, which holds the place, and not of r2, which was ordered just before it.
    jobs.pauseLocalRenderPlan()
    const [second, third, fourth] = [order('r2'), order('r3'), order('r4')]
    expect(await third.until(isWaiting)).toEqual({ id: 'r3', type: 'waiting', behind: 'r1', isPaused: true })
    jobs.cancelLocalRenderPlan('r3')
    expect(await third.ended).toBeNull()
    jobs.resumeLocalRenderPlan()
    expect((await first.ended)?.path).toContain('r1.mp4')

    // Two waited for the same end, and only one can be next.
    await fourth.until(event => event.type === 'waiting' && event.behind === 'r2')
    const closed = [second, fourth].map(({ ended }) => expect(ended).rejects.toThrow('closed'))
    jobs.abandonForQuit()
    await Promise.all(closed)

    const next = jobsIn(folder, clips)
    const pending = await next.pendingLocalRenderPlan()
    expect(pending).toMatchObject({ id: 'r2', others: [{ id: 'r4' }] })
    const resumed = listener()
    // Both are resumed at once, yet they run one after the other: r4 is told that it waits behind
    // r2.
    const results = await Promise.all(
      ['r2', 'r4'].map(id => next.resumePendingLocalRenderPlan(resumed.hear, id)),
    )
    expect(resumed.events.filter(isWaiting)).toMatchObject([{ id: 'r4', behind: 'r2' }])
    expect(results.map(result => basename(result?.path ?? ''))).toEqual(['r2.mp4', 'r4.mp4'])
    expect(await next.pendingLocalRenderPlan()).toBeNull()
  })

  test('who follows a film by its name gets its file, never that of the next one', async () => {
    const folder = await newFolder()
    const jobs = jobsIn(folder, clips)
    const order = (id: string) =>
      jobs.runLocalRenderPlan(planOf([[{ clip: 'mute', frames: 5 }]], { audio: null, id, outputName: id }))
    const first = order('r1')
    const followed = jobs.attachLocalRender(undefined, 'r1')
    const second = order('r2')
    const film = await first
    expect(await followed).toEqual(film)
    expect(await jobs.localRenderStatus()).toMatchObject({ kind: 'running', id: 'r2' })
    // r1 has ended and r2 is running, so there is nothing left to follow under the name r1; its
    // file comes from the finished films instead.
    expect(jobs.attachLocalRender(undefined, 'r1')).toBeUndefined()
    expect(await jobs.finishedLocalRender('r1')).toEqual(film)
    expect(await jobs.finishedLocalRender('r2')).toBeUndefined()
    await second
  })

  test('a cancelled render leaves nothing behind, even when paused', async () => {
    const folder = await newFolder()
    const jobs = jobsIn(folder, clips)
    const { hear, until } = listener()
    const run = jobs.runLocalRenderPlan(planOf(cuts), hear)
    await until(event => event.type === 'progress' && event.stage.startsWith('Rendering the picture'))
    jobs.pauseLocalRenderPlan()
    jobs.cancelLocalRenderPlan()
    expect(await run).toBeNull()
    expect(await readdir(join(folder, 'renders'))).toEqual([])
  })
})

describe('several people on one computer', () => {
  const short = (id: string) => planOf([[{ clip: 'mute', frames: 5 }]], { audio: null, id, outputName: id })

  test('a film goes on when its person signs out just after ordering it', async () => {
    const granted = { ...clips }
    const film = jobsIn(await newFolder(), granted).runLocalRenderPlan(short('r1'))
    // Nothing is awaited between the order and this loop, so the paths of the clips must have been
    // looked up before runLocalRenderPlan first gives way. Looked up any later, they would be
    // gone. The loop empties a copy, as other tests use clips too.
    for (const id of Object.keys(granted)) delete granted[id]
    expect((await film)?.path).toContain('r1.mp4')
  })

  test('each finds, stops and deletes only their own, and what somebody left paused is in nobody’s way', async () => {
    const folder = await newFolder()
    let person = ''
    const open = () => jobsIn(folder, clips, ffmpeg, {}, () => person)
    const atFirst = open()
    await atFirst.runLocalRenderPlan(short('r0')) // as earlier versions did

    person = 'ada'
    const jobs = open()
    expect(await jobs.localRenderStatus()).toMatchObject({ kind: 'done', id: 'r0' })
    const hers = jobs.runLocalRenderPlan(short('r1'))
    jobs.pauseLocalRenderPlan()

    person = 'bo'
    expect(await jobs.localRenderStatus()).toBeNull()
    const { events, hear } = listener()
    expect((await jobs.runLocalRenderPlan(short('r2'), hear))?.path).toContain('r2.mp4')
    expect(events.some(({ type }) => type === 'waiting')).toBe(false)
    // None of bo's calls may touch what is ada's, whether they name r1 and r0 or leave the id out.
    // When ada is back, r1 must still be paused and r0 still be listed.
    jobs.resumeLocalRenderPlan()
    jobs.cancelLocalRenderPlan('r1')
    jobs.cancelLocalRenderPlan()
    await jobs.acknowledgeLocalRender('r0')
    expect(jobs.attachLocalRender(undefined, 'r1')).toBeUndefined()
    expect(await jobs.finishedLocalRender('r0')).toBeUndefined()

    person = 'ada'
    expect(await jobs.localRenderStatus()).toMatchObject({ id: 'r1', paused: true, others: [{ id: 'r0' }] })
    const closed = expect(hers).rejects.toThrow('closed')
    jobs.abandonForQuit()
    await closed

    person = 'bo'
    const next = open()
    expect(await next.pendingLocalRenderPlan()).toBeNull()
    await next.discardPendingLocalRenderPlan()
    await expect(next.resumePendingLocalRenderPlan(undefined, 'r1')).rejects.toThrow('no interrupted render')
    person = 'ada'
    expect(await next.pendingLocalRenderPlan()).toMatchObject({ id: 'r1' })
    const resumed = next.resumePendingLocalRenderPlan(undefined, 'r1')
    await vi.waitFor(async () => expect(await next.localRenderStatus()).toMatchObject({ kind: 'running' }))
    person = 'bo'
    const his = listener()
    const last = next.runLocalRenderPlan(short('r3'), his.hear)
    // Here ada's render is running, not paused, so bo does have to wait. He is told so with an
    // empty name, which keeps the id of somebody else's render from him.
    expect(await his.until(({ type }) => type === 'waiting')).toMatchObject({ behind: '' })
    // Forgetting ada ends her running render with null, which lets r3 have its turn. Her r0 and r1
    // are deleted with it, and bo's r2 and r3 stay.
    await next.forgetLocalRenders('ada')
    expect(await resumed).toBeNull()
    await last
    expect((await readdir(join(folder, 'renders'))).sort()).toEqual(['r2', 'r3'])
  })
})

describe('trouble', () => {
  /** An FFmpeg that does something else the first time it renders a certain step. */
  async function ffmpegThatFirst(folder: string, step: string, trouble: string) {
    const program = join(folder, 'ffmpeg')
    // The file named done is what makes the trouble happen once: the next run finds it and goes on
    // to the FFmpeg proper. It has to be touched before the trouble, because each trouble ends the
    // script or replaces it, so that nothing after it would run. Calls whose arguments don't
    // contain the step pass straight through.
    const once = `if [ ! -e "${folder}/done" ]; then touch "${folder}/done"; ${trouble}; fi`
    await writeFile(program, `#!/bin/sh\ncase "$*" in *${step}*) ${once};; esac\nexec "${ffmpeg}" "$@"\n`)
    await chmod(program, 0o755)
    return program
  }

  // Rows without paused expect that no pause is reported at all, so the renderer has to get over
  // them by itself. Two rows end with exit code 0, one with ENOSPC in its log and one with nothing
  // made, so the exit code alone can't tell success. The sleep of 60 s outlasts the 8 s of stallMs
  // and so has to be cut short.
  test.each<{ name: string; trouble: string; paused?: string; stallMs?: number }>([
    { name: 'a full disk', trouble: 'echo "No space left on device" >&2; exit 1', paused: 'disk-full' },
    { name: 'a full disk that FFmpeg ignores', trouble: 'echo ENOSPC >&2; exit 0', paused: 'disk-full' },
    { name: 'a killed encoder', trouble: 'kill -9 $$' },
    { name: 'a part that is too short', trouble: 'exit 0' },
    { name: 'an encoder that stopped', trouble: 'exec sleep 60', stallMs: 8000 },
  ])('$name does not end the render', async ({ trouble, paused, stallMs }) => {
    const folder = await newFolder()
    const program = await ffmpegThatFirst(folder, 'chunk-1.graph', trouble)
    const jobs = jobsIn(folder, clips, program, stallMs ? { stallMs, watchMs: 100 } : {})
    const { events, hear } = listener()
    const result = await jobs.runLocalRenderPlan(planOf(cuts), hear)
    expect(events.find(event => event.type === 'paused')?.code).toBe(paused)
    await expectCuts(result?.path ?? '')
  })

  test('a lost drive pauses the render until it is back', async () => {
    const folder = await newFolder()
    const drive = join(folder, 'drive')
    await mkdir(drive)
    const onDrive = {
      ...clips,
      blue: await makeClip(drive, 'b.mp4', { seconds: 2, colour: 'blue', toneHz: 440 }),
    }
    const jobs = jobsIn(folder, onDrive)
    // The clip is made first and its folder moved away afterwards, so its path is known but leads
    // nowhere when the render starts. Moving the folder back is enough to end the pause, as no
    // resume is called.
    await rename(drive, `${drive}-away`)
    const { hear, until } = listener()
    const run = jobs.runLocalRenderPlan(planOf(cuts), hear)
    expect(await until(event => event.type === 'paused')).toMatchObject({
      code: 'source-missing',
      detail: 'blue',
    })
    await rename(`${drive}-away`, drive)
    await expectCuts((await run)?.path ?? '')
  })

  test('a render that can not succeed says why, and is not offered again', async () => {
    const jobs = jobsIn(await newFolder(), clips)
    const plan = planOf(cuts)
    // The broken filter fails at each attempt, so trying again can't help; the job has to end as
    // failed and must not turn up as pending.
    for (const chunk of plan.chunks) chunk.filterComplex = '[0:v]scale=nonsense[vout]'
    const { events, hear } = listener()
    await expect(jobs.runLocalRenderPlan(plan, hear)).rejects.toThrow(
      /could not make the picture of “\w+”, “blue”/,
    )
    expect(events.at(-1)).toMatchObject({ type: 'failed', code: 'ffmpeg-failed' })
    expect(await jobs.pendingLocalRenderPlan()).toBeNull()
  })

  test.each([
    { made: 'in parts', chunks: cuts },
    { made: 'at once', chunks: [cuts.flat()] },
  ])('a clip that can not be decoded is named by a film made $made', async ({ chunks }) => {
    const folder = await newFolder()
    const film = await readFile(clips.blue ?? '')
    // Four bytes replace four, so nothing in the file moves and it stays a well-formed MP4 with a
    // codec that FFmpeg doesn't know. The last avc1 is taken because the same letters can also
    // stand near the head of the file, among its brands, where changing them would not matter to
    // decoding.
    film.write('none', film.lastIndexOf('avc1')) // as a camera maker's own codec would look
    const blue = join(folder, 'blue.mp4')
    await writeFile(blue, film)
    const run = jobsIn(folder, { ...clips, blue }).runLocalRenderPlan(planOf(chunks))
    await expect(run).rejects.toThrow('“blue” can’t be read to its end. Replace or remove it')
  })
})

describe('clips that are not whole', () => {
  test.each(['mp4', 'mkv'])('an %s that broke off is named, unless what is there is enough', async kind => {
    const folder = await newFolder()
    const whole = join(folder, `whole.${kind}`)
    const copied = ['-c', 'copy', '-movflags', '+faststart']
    // Looping four times plays the clip five times, which makes 10 s out of 2 s. For the MP4,
    // faststart puts the index in front, where it survives the cut that follows; at the end of the
    // file it would be lost, and the clip could not be opened.
    await runFfmpeg('-stream_loop', '4', '-i', clips.blue ?? '', ...copied, whole)
    const film = await readFile(whole)
    const blue = join(folder, `blue.${kind}`)
    await writeFile(blue, film.subarray(0, film.length * 0.6)) // its index still speaks of ten seconds
    const jobs = jobsIn(folder, { ...clips, blue })
    expect(await jobs.runLocalRenderPlan(planOf(cuts))).toMatchObject({ path: expect.any(String) })
    // About 6 s of the clip are left, so the first plan finds all it needs. From 5.5 s on, the 14
    // blue frames take 0.56 s and run to 6.06 s, just past the break, while 9 s lies wholly beyond
    // it.
    for (const seekS of [5.5, 9]) {
      const plan = planOf(cuts)
      for (const input of plan.chunks[2]?.inputs ?? []) input.seekS = seekS
      await expect(jobs.runLocalRenderPlan(plan)).rejects.toThrow('“blue” breaks off before your clip ends')
    }
  })

  // appendFile leaves a clip that still plays but is longer than before. writeFile leaves four
  // bytes that are no video, and that too must be reported as a change and not as a clip that
  // can't be read.
  test.each([
    { made: 'in parts', chunks: cuts, write: appendFile },
    { made: 'at once', chunks: [cuts.flat()], write: appendFile },
    { made: 'in parts, also when no clip any more', chunks: cuts, write: writeFile },
  ])('one that is written anew meanwhile is named by a film made $made', async ({ chunks, write }) => {
    const folder = await newFolder()
    const blue = join(folder, 'blue.mp4')
    await copyFile(clips.blue ?? '', blue)
    const { hear, until } = listener()
    const run = jobsIn(folder, { ...clips, blue }).runLocalRenderPlan(planOf(chunks), hear)
    const refused = expect(run).rejects.toThrow('“blue” has changed since this export began')
    await until(event => event.type === 'progress' && event.percent >= 8)
    await write(blue, 'more')
    await refused
  })

  test('one whose drive tells its time less exactly than at first is still the same', async () => {
    const folder = await newFolder()
    const blue = await makeClip(folder, 'blue.mp4', { seconds: 2, colour: 'blue', toneHz: 440 })
    const { hear, until } = listener()
    const run = jobsIn(folder, { ...clips, blue }).runLocalRenderPlan(planOf(cuts), hear)
    await until(event => event.type === 'progress' && event.percent >= 8)
    // Rounds the time down to an even second, as drives with a two-second clock store it: 7345 ms
    // becomes floor(3.67) * 2 = 6 s. The clip now seems up to 2 s older with the same content, and
    // that must not count as a change.
    const seconds = Math.floor((await stat(blue)).mtimeMs / 2000) * 2
    await utimes(blue, seconds, seconds)
    await expectCuts((await run)?.path ?? '')
  })
})

test('old jobs are deleted once nobody will ask for them', async () => {
  const folder = await newFolder()
  const renders = join(folder, 'renders')
  const result = { path: '/gone', sizeBytes: 1 }
  const hours = 3_600_000
  // The ages lie on both sides of each limit. A failed job stays after 23 hours and goes after 25,
  // and so does a film that was acknowledged 25 hours after it was made. One that nobody has seen
  // stays for 6 days, and so does an interrupted job, which is gone after 8. A film saved
  // elsewhere goes at once, even at an age of 1 ms.
  const jobs = [
    { id: 'failed-new', state: 'failed' as const, ageMs: 23 * hours },
    { id: 'failed-old', state: 'failed' as const, ageMs: 25 * hours },
    { id: 'seen', state: 'done' as const, result, acknowledged: true, ageMs: 25 * hours },
    { id: 'unseen', state: 'done' as const, result, ageMs: 6 * 24 * hours },
    { id: 'saved', state: 'done' as const, result, acknowledged: true, saved: true, ageMs: 1 },
    { id: 'interrupted', state: 'running' as const, ageMs: 6 * 24 * hours },
    { id: 'forgotten', state: 'running' as const, ageMs: 8 * 24 * hours },
  ]
  for (const { ageMs, ...job } of jobs) {
    await mkdir(join(renders, job.id), { recursive: true })
    await persist(join(renders, job.id), {
      ...job,
      version: 2,
      createdAt: Date.now() - ageMs,
      percent: 0,
      plan: planOf(cuts),
      sourcePaths: [],
      chunksDone: [],
      audioDone: false,
    })
  }
  // A crash while the pictures of an export were being written leaves a folder without a manifest.
  await mkdir(join(renders, 'rabc123'))
  await writeFile(join(renders, 'rabc123', 'src-0.png'), 'x')
  await jobsIn(folder, clips).sweepOldRenders()
  expect((await readdir(renders)).sort()).toEqual(['failed-new', 'interrupted', 'unseen'])
})

test('videos are offered until they are saved elsewhere, and then go when dismissed or when the application ends', async () => {
  const folder = await newFolder()
  const jobs = jobsIn(folder, clips)
  const made = async () => {
    const result = await jobs.runLocalRenderPlan(planOf([[{ clip: 'mute', frames: 5 }]], { audio: null }))
    return { path: result?.path ?? '', id: (await jobs.localRenderStatus())?.id ?? '' }
  }
  const dismissed = await made()
  await jobs.acknowledgeLocalRender(dismissed.id, 'saved')
  expect(existsSync(dismissed.path)).toBe(true)
  await jobs.acknowledgeLocalRender(dismissed.id, 'dismissed')
  expect(existsSync(dismissed.path)).toBe(false)

  // The second film is ordered after the first has ended, as the elements of the array are awaited
  // in turn. The newer one then leads the status, and the older one follows among the others.
  const [unsaved, saved] = [await made(), await made()]
  const { id, others } = (await jobs.localRenderStatus()) ?? {}
  expect([id, others?.map(film => film.id)]).toEqual([saved.id, [unsaved.id]])
  // Dismissing a film that was not saved elsewhere takes it off the list but keeps its file, which
  // may be the only copy. The saved film goes when the application ends, and its file must be gone
  // as soon as abandonForQuit returns, since nothing is awaited before the check.
  await jobs.acknowledgeLocalRender(unsaved.id, 'dismissed')
  await jobs.acknowledgeLocalRender(saved.id, 'saved')
  jobs.abandonForQuit()
  expect([unsaved, saved].map(({ path }) => existsSync(path))).toEqual([true, false])
})
