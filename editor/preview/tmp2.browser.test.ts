/*
 * Seeks to 250 random frames, some after a short scrub, and logs those where the picture carries
 * another number than the one asked for.
 */
import { test } from 'vitest'
import { addVideo, frameNumber, makeFootage, openStage } from './testing/stage'

test('race', async () => {
  const a = await makeFootage({ hue: [110, 150] })
  const out: string[] = []
  const s = await openStage(c => void addVideo(c, a))
  await s.show(2000)
  await new Promise(r => setTimeout(r, 500))
  for (let i = 0; i < 250; i++) {
    // From 0 to 234 of the clip's 240 frames; frame 234 begins at 7800 ms.
    const f = Math.floor(Math.random() * 235)
    // a short scrub on the way
    for (let k = 0; k < i % 4; k++) { s.playback.seek(Math.random() * 7000); await new Promise(r => requestAnimationFrame(r)) }
    await s.show((f * 1000) / 30)
    await new Promise(r => setTimeout(r, 30))
    const n = frameNumber(await s.picture())
    if (n !== f) out.push(`${i} want ${f} got ${n}`)
  }
  console.log('bad:', out.join('\n'))
}, 120000)
