/*
 * Runs whole exports into a temporary folder and reads the finished files back with ffprobe. Each
 * test compiles a plan from a small composition, hands it to the shell's jobs together with the
 * local files by name, and checks what streams and frames came out. The folder is removed even
 * when a check fails.
 */
import { execFileSync } from 'node:child_process'
import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { jobsIn } from '../../shell/render/testing/plans'
import { plainPicture } from './testing/runPlan'
import { countedFilm, planOf, sampleComposition } from './testing/sampleRender'

/**
 * Counting frames makes ffprobe decode the file, so the number is of real frames and not what the
 * container claims.
 */
const probed = (file: string, entries: string) =>
  execFileSync(
    'ffprobe',
    ['-v', 'error', '-count_frames', '-show_entries', entries, '-of', 'csv=p=0', file],
    {
      encoding: 'utf8',
    },
  ).trim()

// Both clips last 1167 ms, together 2334 ms, which is 70 frames at 30 per second; the fade between
// them takes nothing off.
test.each([
  { container: 'mp4', frames: 70 },
  { container: 'webm', frames: 70 },
] as const)('the shell makes a $container of a compiled plan', async ({ container, frames }) => {
  const folder = await mkdtemp(join(tmpdir(), 'tovu-export-'))
  try {
    const srcUrl = 'tovu-local://film'
    const color = {
      exposure: 0.2,
      contrast: 0,
      saturation: 0.1,
      temperature: 0,
      tint: 0,
      highlights: 0,
      shadows: 0,
    }
    const film = sampleComposition(
      [
        {
          id: 'M1',
          startMs: 0,
          durationMs: 1167,
          srcUrl,
          color,
          transitionAfter: { type: 'fade', durationMs: 300 },
        },
        { id: 'M2', startMs: 1167, durationMs: 1167, inMs: 3000, srcUrl },
      ],
      { extraAspects: ['1:1'] },
    )
    const result = await jobsIn(folder, { film: countedFilm() }).runLocalRenderPlan(
      planOf(film, { container }),
    )
    const path = result && 'path' in result ? result.path : ''
    // The first line is the video stream's, and ffprobe may end it with a comma.
    expect(probed(path, 'stream=nb_read_frames').split('\n')[0]?.replace(/,$/, '')).toBe(String(frames))
    expect(Number(probed(path, 'format=duration'))).toBeCloseTo(frames / 30, 1)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
})

test('a title alone becomes a silent film, whatever the project and its files are called', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovu-export-'))
  try {
    // Quotes, colons, brackets, commas and percent signs have a meaning in FFmpeg's filter or file
    // name syntax, so each would break a command that doesn't escape it.
    const name = `it's: a, [b] 100%d "c"; ✂️`
    const film = sampleComposition([
      { id: 'T1', startMs: 0, durationMs: 500 },
      { id: 'V1', startMs: 100, durationMs: 300, srcUrl: 'tovu-local://odd', label: name },
    ])
    const title = { clipId: 'T1', startMs: 0, endMs: 500, data: plainPicture('lime', 40, 20) }
    const textOverlays = [{ ...title, x: 140, y: 80, w: 40, h: 20, dx: 0, dy: 0 }]
    const odd = join(folder, `${name}.mp4`)
    await copyFile(countedFilm(), odd)
    const jobs = jobsIn(folder, { odd })
    const result = await jobs.runLocalRenderPlan(planOf(film, { textOverlays, outputName: name }))
    // Half a second at 30 frames per second is 15 frames. An audio stream must be there too, but
    // its count of frames isn't fixed here.
    expect(probed(result?.path ?? '', 'stream=codec_type,nb_read_frames').split('\n')).toEqual([
      'video,15',
      expect.stringMatching(/^audio,/),
    ])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
})
