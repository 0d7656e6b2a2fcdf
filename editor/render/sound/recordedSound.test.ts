/*
 * Renders short made films to samples and measures where their sound starts, to prove that it
 * follows the file's timestamps and not its count of samples.
 */
import { expect, test } from 'vitest'
import { madeFootage, renderedSound } from '../testing/runPlan'
import { planOf, sampleComposition } from '../testing/sampleRender'

/** Thirty seconds with a beep at every second of the file's time, in which the device has recorded too few samples. */
const slowDevice = () =>
  madeFootage('slow-device.mp4', [
    ...['-f', 'lavfi', '-i', 'testsrc2=s=64x36:r=30:d=30'],
    ...['-f', 'lavfi', '-i', 'aevalsrc=if(lt(mod(t*1.002\\,1)\\,0.1)\\,0.8*sin(2764*t)):s=48000:d=29.94'],
    ...['-filter_complex', '[1:a]asetpts=PTS*1.002[a]', '-map', '0:v', '-map', '[a]'],
    ...['-c:v', 'libx264', '-preset', 'ultrafast', '-c:a', 'aac'],
  ])

test('the sound of a long take stays with its picture, though its device counts slowly', async () => {
  const clip = { id: 'M1', startMs: 0, durationMs: 30_000, srcUrl: slowDevice(), srcDurationMs: 30_000 }
  const sound = await renderedSound(planOf(sampleComposition([clip])))
  const lateMs = [5, 15, 28].map(second => {
    // The search starts 200 ms ahead of the beep, in the silence after the previous one, so a beep
    // in its place is found near sample 9600. Finding none gives -1, which fails as well.
    const from = (second - 0.2) * 48_000
    const beep = sound.subarray(from).findIndex(value => Math.abs(value) > 0.2)
    return Math.abs(beep / 48 - 200)
  })
  // Played by sample count alone, the beep at 28 s would come about 56 ms early.
  expect(Math.max(...lateMs)).toBeLessThan(12)
})

test('sound that begins after its picture is heard in its place', async () => {
  const srcUrl = madeFootage('late-sound.mp4', [
    ...['-f', 'lavfi', '-i', 'color=s=64x36:r=30:d=3'],
    ...['-itsoffset', '1', '-f', 'lavfi', '-i', 'sine=d=2'],
    ...['-c:v', 'libx264', '-preset', 'ultrafast', '-c:a', 'aac'],
  ])
  const clip = { id: 'M1', startMs: 0, durationMs: 3000, srcUrl, srcDurationMs: 3000 }
  const sound = await renderedSound(planOf(sampleComposition([clip])))
  const firstMs = sound.findIndex(value => Math.abs(value) > 0.05) / 48
  // Were the silent first second lost, the sound would start near 0 and miss by about 1000 ms.
  expect(Math.abs(firstMs - 1000)).toBeLessThan(30)
})
