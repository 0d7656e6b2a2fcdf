import { test } from 'vitest'
import { addVideo, frameNumber, makeFootage, openStage } from './testing/stage'

test('race', async () => {
  const a = await makeFootage({ hue: [110, 150] })
  const out: string[] = []
  let bad = 0
  for (let i = 0; i < 150 && bad < 6; i++) {
    const s = await openStage(c => void addVideo(c, a))
    const seen: string[] = []
    const v0 = s.stage.querySelector('video')
    const t0 = performance.now()
    const onFrame = (_: number, m: VideoFrameCallbackMetadata) => { seen.push(`${m.mediaTime.toFixed(2)}@${(performance.now() - t0).toFixed(0)}`); v0?.requestVideoFrameCallback(onFrame) }
    v0?.requestVideoFrameCallback(onFrame)
    await s.show(2000)
    const v = s.stage.querySelector('video')
    if (!v) throw new Error()
    await new Promise(r => setTimeout(r, 150))
    const n = frameNumber(await s.picture())
    if (n !== 60) {
      bad++
      const steps = [
        ['opacity', () => { v.style.opacity = '0.99' }],
        ['display', async () => { v.style.display = 'none'; await new Promise(r => requestAnimationFrame(r)); await new Promise(r => requestAnimationFrame(r)); v.style.display = '' }],
        ['reseek', () => { v.currentTime = 2.002 }],
      ] as const
      const r: string[] = []
      for (const [name, f] of steps) {
        await f()
        await new Promise(r => setTimeout(r, 200))
        r.push(`${name}=${frameNumber(await s.picture())}`)
      }
      out.push(`${i}: ${n} seen=${seen.join(',')} ${r.join(' ')}`)
    } else if (i < 3) out.push(`ok seen=${seen.join(',')}`)
    s.close()
  }
  console.log('bad:', out.join('\n'))
}, 120000)
