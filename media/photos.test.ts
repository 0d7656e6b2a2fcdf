/*
 * Runs the real `ffmpeg` and `heif-enc` on generated pictures, turns the HEIC files back into a
 * PNG and a JPEG, and measures the results by FFmpeg's own description of them. Everything happens
 * in one temporary folder, which is removed when the test ends.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { factsIn } from './mediaFacts'
import { decodePhoto, firstPicture } from './photos'
import { runFfmpeg } from './startFfmpeg'

const run = (program: string, ...args: string[]) => execFileSync(program, args, { stdio: 'ignore' })

test.runIf(process.platform === 'linux')(
  'a photo of an iPhone becomes a picture of the wanted size',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'tovu-photos-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    const at = (name: string) => join(folder, name)
    for (const [name, size] of Object.entries({ 'photo.png': '1200x900', 'second.png': '300x200' }))
      run('ffmpeg', '-f', 'lavfi', '-i', `color=red:size=${size}`, '-frames:v', '1', at(name))
    run('heif-enc', at('photo.png'), '-o', at('one.heic'))
    // Two pictures of different shape in one file: only the first, 1200x900, comes out at 400x300
    // when scaled to a width of 400.
    run('heif-enc', at('photo.png'), at('second.png'), '-o', at('burst.heic'))
    // Listed before any decoding, so that the last check also notices a working folder left beside
    // a picture.
    const before = await readdir(folder)

    const sizeOf = async (name: string) => {
      // Without an output FFmpeg ends with an error, but by then it has described the input in its
      // log, which is all that is needed here.
      const { picture } =
        factsIn((await runFfmpeg('ffmpeg', { inputs: [{ file: at(name) }], output: [] })).log) ?? {}
      return [picture?.width, picture?.height]
    }
    expect(await decodePhoto('ffmpeg', at('one.heic'), at('whole.png'))).toBe(true)
    const look = { filter: 'scale=400:-2', quality: 4 }
    expect(await decodePhoto('ffmpeg', at('burst.heic'), at('small.jpg'), look)).toBe(true)
    expect([await sizeOf('whole.png'), await sizeOf('small.jpg')]).toEqual([
      [1200, 900],
      [400, 300],
    ])
    expect(await firstPicture('ffmpeg', at('whole.png'), at('copy.png'))).toBe(true)
    expect((await readdir(folder)).sort()).toEqual([...before, 'copy.png', 'small.jpg', 'whole.png'].sort())
  },
)
