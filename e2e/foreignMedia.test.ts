/*
 * Puts media that must be converted into a project, exports the film and checks lengths and
 * colours. makeMedia gives every picture a plain colour of its own, so colourAt can tell from one
 * averaged pixel which clip shows at a moment. Most files come in through the file picker and one
 * through the assistant's connection. The commands ffmpeg and heif-enc have to be installed.
 */
import { execFileSync } from 'node:child_process'
import { readFile, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { newFfmpeg } from '../shell/render/testing/newFfmpeg'
import { startApp, temporaryFolder } from './app'
import { connectOverHttp } from './assistantClient'
import { newProject } from './project'

/**
 * Returns what the command writes to its output, up to 256 MiB, and throws if the command fails.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', ...args], { maxBuffer: 1 << 28 })
const plain = (look: string, seconds: number) => [
  '-f',
  'lavfi',
  '-i',
  `color=${look}:size=320x180:duration=${seconds}`,
]
const tone = (seconds: number) => ['-f', 'lavfi', '-i', `sine=frequency=440:duration=${seconds}`]

/** Files as phones, cameras, messengers and browsers make them, none of which the page opens as it is. */
async function makeMedia(folder: string): Promise<(name: string) => string> {
  const at = (name: string) => join(folder, name)
  ffmpeg(...plain('blue', 1), '-frames:v', '1', at('photo.png'))
  execFileSync('heif-enc', [at('photo.png'), '-o', at('photo.heic')], { stdio: 'ignore' })
  const shape = '<rect width="640" height="360" fill="lime"/>'
  await writeFile(
    at('drawing.svg'),
    `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360">${shape}</svg>`,
  )
  // Halves the opacity; the 4444 profile is one that keeps transparency.
  const half = 'format=yuva444p10le,colorchannelmixer=aa=0.5'
  ffmpeg(...plain('red', 2), '-vf', half, '-c:v', 'prores_ks', '-profile:v', '4444', at('transparent.mov'))
  const pq = 'colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc:log-level=none'
  const white = 'format=yuv420p10le,lutyuv=y=572' // as bright as paper, which such films store as little more than half
  ffmpeg(
    ...plain('white', 2),
    '-vf',
    white,
    '-c:v',
    'libx265',
    '-x265-params',
    pq,
    '-tag:v',
    'hvc1',
    at('hdr.mov'),
  )
  // Written live into a pipe, the file can't be completed afterwards and so doesn't state its
  // length.
  const recording = ['-c:v', 'libvpx', '-c:a', 'libopus', '-f', 'webm', '-live', '1', 'pipe:1']
  await writeFile(at('recording.webm'), ffmpeg(...plain('yellow', 6), ...tone(6), ...recording))
  ffmpeg(...plain('magenta', 5), '-c:v', 'mpeg4', at('camera.avi'))
  ffmpeg(...tone(5), at('voice.opus'))
  // The first 900 bytes of the AVI, so camera.avi has to be made before this.
  await writeFile(at('broken.mp4'), (await readFile(at('camera.avi'))).subarray(0, 900))
  return at
}

/**
 * Shrinks the frame to one pixel by averaging, which gives exactly three bytes.
 */
const oneColour = '-frames:v 1 -vf scale=1:1:flags=area -f rawvideo -pix_fmt rgb24 pipe:1'.split(' ')

/** The mean colour of a moment: red, green and blue, each 0, 1 or 2. */
const colourAt = (film: string, seconds: number) =>
  [...ffmpeg('-ss', String(seconds), '-i', film, ...oneColour)].map(level => Math.round(level / 128))

test.runIf(process.platform === 'linux')(
  'what the page can’t open has its length, colours and sound in the film',
  async () => {
    const folder = await temporaryFolder()
    const at = await makeMedia(folder)
    const picked = 'photo.heic drawing.svg transparent.mov hdr.mov recording.webm voice.opus broken.mp4'
    const app = await startApp({
      env: {
        HOME: folder,
        TOVU_FFMPEG: await newFfmpeg(folder),
        TOVU_PICK_FILES: picked.split(' ').map(at).join(delimiter),
      },
    })
    const { page } = app
    await newProject(page)
    await page.getByRole('button', { name: 'Choose files' }).click()
    // Seven files are picked, and the broken one must not hold up the other six.
    await page.getByText('6 added to your media · 1 couldn’t be read (broken.mp4)').waitFor()
    for (const tile of await page.getByTestId('elp-media').all()) await tile.click()

    const { call, says } = await connectOverHttp(app.dataDir)
    await call('add_device_media', { path: at('camera.avi') })
    expect(await says('add_device_media', { path: at('broken.mp4') })).toContain('can’t be read')
    const { clips } = await call<{ clips: { label: string; startMs: number; durationMs: number }[] }>(
      'describe_project',
    )
    // Stills last 4 seconds: 0, 4, then 8 for the first film. Two films of 2 seconds lead to 12,
    // and the recording's 6 seconds to 18, which shows that its length was found.
    expect(Object.fromEntries(clips.map(({ label, startMs }) => [label, startMs / 1000]))).toEqual({
      'photo.heic': 0,
      'voice.opus': 0, // on the layer for sound
      'drawing.svg': 4,
      'transparent.mov': 8,
      'hdr.mov': 10,
      'recording.webm': 12,
      'camera.avi': 18,
    })
    expect(clips.find(({ label }) => label === 'camera.avi')?.durationMs).toBe(5000)

    const film = join(folder, 'film.mp4')
    await call('export_video', { destination_path: film, resolution: '720p' })
    // Each moment lies within another clip, in the order of the starts above.
    expect([1, 5, 9, 11, 13, 19].map(seconds => colourAt(film, seconds))).toEqual([
      [0, 0, 2],
      [0, 2, 0],
      [1, 0, 0], // half of the red, on black
      [2, 2, 2], // grey, if its range of brightness were not known
      [2, 2, 0],
      [2, 0, 2],
    ])
  },
)
