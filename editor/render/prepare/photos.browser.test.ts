/*
 * Checks that photos keep their colours on the way into a film, by rendering a frame and comparing
 * it with the browser's own picture. Photos are drawn on a canvas and probed, and the facts found
 * go into the plan as `sourceDims`. The other tests look at the probing alone: which pictures get
 * a profile, and where a size comes from when the page can't open the file.
 */
import { expect, test } from 'vitest'
import { commands } from 'vitest/browser'
import { compWith } from '../../model/testing/sampleComp'
import { colorAt, imageDataOf } from '../../preview/testing/stage'
import { compileRenderPlan } from '../plan/compileRenderPlan'
import '../testing/compareStage'
import { letShellKnow } from '../testing/letShellKnow'
import { probeOverlayDims, probeSourceSize } from './probeSources'

const SIZE = { width: 64, height: 36 }

/** Halves of brick red and of a dark green, as phones store them. */
function photoWith(colorSpace: PredefinedColorSpace, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(SIZE.width, SIZE.height)
  const context = canvas.getContext('2d', { colorSpace })
  // The left half starts at 0 and the right one at 32, which fills the width of 64.
  for (const [i, color] of ['0.72 0.27 0.19', '0.1 0.2 0.08'].entries()) {
    if (context) context.fillStyle = `color(display-p3 ${color})`
    context?.fillRect(32 * i, 0, 32, 36)
  }
  return canvas.convertToBlob({ type, quality: 1 })
}

const colours = (picture: ImageBitmap) => {
  const data = imageDataOf(picture, SIZE.width, SIZE.height)
  // Samples the middle of each half, at a quarter and three quarters of the width, far from the
  // edge where JPEG mixes the two colours.
  return [colorAt(data, 0.25, 0.5), colorAt(data, 0.75, 0.5)]
}

/** The same numbers with the meaning that photographers' widest colours give them. */
async function photographersPhoto(): Promise<Blob> {
  // Only the profile is rewritten; the stored pixels stay as they are. Latin1 gives one character
  // for each byte, so places in the text are places in the file.
  const file = await (await photoWith('display-p3', 'image/jpeg')).arrayBuffer()
  const text = new TextDecoder('latin1').decode(file)
  const profile = new DataView(file, text.indexOf('acsp') - 36)
  const colors = { rXYZ: [0.7977, 0.288, 0], gXYZ: [0.1352, 0.7119, 0], bXYZ: [0.0313, 0.0001, 0.8249] }
  for (const [name, parts] of Object.entries(colors)) {
    // The name is first met in the profile's table of parts, with the part's place 4 bytes after
    // it. That place counts from the start of the profile, so the view's own offset is taken off.
    const place = profile.getUint32(text.indexOf(name) - profile.byteOffset + 4)
    // The numbers begin 8 bytes into the part, in steps of 1/65536: 0.7977 is stored as 52278.
    for (const [i, part] of parts.entries()) profile.setInt32(place + 8 + 4 * i, Math.round(65_536 * part))
  }
  return new Blob([file], { type: 'image/jpeg' })
}

test.each([
  { colors: 'a phone', photoOf: () => photoWith('display-p3', 'image/png') },
  { colors: 'a photographer', photoOf: photographersPhoto },
])('a photo with the colours of $colors has them in the film too', async ({ photoOf }) => {
  const photo = await photoOf()
  const facts = await probeSourceSize(URL.createObjectURL(photo), true)
  // This scheme gets past the check for reachable media; nothing has to answer at the address.
  const source = { srcUrl: 'tovu-local://photo', mimeType: 'image/png' }
  const clip = { id: 'M1', startMs: 0, durationMs: 1000, ...source }
  const { composition } = compWith([clip], { ...SIZE, fps: 15 })
  const { plan, reasons } = compileRenderPlan(composition, { sourceDims: facts ? { M1: facts } : {} })
  if (!plan) throw new Error(reasons.join('; '))
  const data = btoa(String.fromCharCode(...new Uint8Array(await photo.arrayBuffer())))
  // The plan knows the photo only by its made-up address, so the sources are replaced by one entry
  // with the real bytes. That is enough for a single clip.
  const [frame = ''] = await commands.renderFrames({ ...plan, sources: [{ data, label: 'photo' }] }, [3])
  const film = await createImageBitmap(await (await fetch(`data:image/png;base64,${frame}`)).blob())
  const shown = colours(await createImageBitmap(photo))
  // Differences for each channel of both samples; the largest may be 3 levels.
  const apart = colours(film).flatMap((color, i) => color.map((level, j) => level - (shown[i]?.[j] ?? 0)))
  expect(Math.max(...apart.map(Math.abs))).toBeLessThanOrEqual(3)
})

test.each(['image/png', 'image/jpeg', 'image/webp'])(
  'only other colours count as a profile: %s',
  async type => {
    const factsOf = async (colorSpace: PredefinedColorSpace) =>
      probeSourceSize(URL.createObjectURL(await photoWith(colorSpace, type)), true)
    // `toEqual` passes over undefined keys, so this holds whether `profile` is absent or
    // undefined.
    expect(await factsOf('srgb')).toEqual({ w: 64, h: 36 })
    const { profile } = (await factsOf('display-p3')) ?? {}
    // The red row from Display P3 to sRGB light. It adds up to 1, so white stays white. Without a
    // profile the comparison fails.
    expect(profile?.matrix[0]).toEqual([1.225, -0.225, 0].map(part => expect.closeTo(part, 2)))
  },
)

test('the export knows the size of a picture that the page can’t open', async () => {
  // The size expected below, under the clip's id, is the one given here.
  letShellKnow({ width: 300, height: 400 })
  const source = { srcUrl: 'tovu-local://unknown', mimeType: 'image/tiff' }
  const { composition } = compWith([{ id: 'V1', startMs: 0, durationMs: 1000, ...source }])
  expect(await probeOverlayDims(composition)).toEqual({ V1: { w: 300, h: 400 } })
})
