import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { jobsIn } from '../../shell/render/testing/plans'
import { countedFilm, planOf, sampleComposition } from './testing/sampleRender'

const probed = (file: string, entries: string) =>
  execFileSync(
    'ffprobe',
    ['-v', 'error', '-count_frames', '-show_entries', entries, '-of', 'csv=p=0', file],
    {
      encoding: 'utf8',
    },
  ).trim()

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
    expect(probed(path, 'stream=nb_read_frames').split('\n')[0]?.replace(/,$/, '')).toBe(String(frames))
    expect(Number(probed(path, 'format=duration'))).toBeCloseTo(frames / 30, 1)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
})
