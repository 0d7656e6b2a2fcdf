/*
 * Plays a timeline with a click on each whole second while seeking, pausing and editing it at
 * random, and measures how far sound and picture stray from the playhead. A worklet in place of
 * the speakers reports when each click arrives, and a frame loop records the playhead to compare
 * it with. The result is figures on the console, with no limits set on them.
 */
import { test, vi } from 'vitest'
import { addVideo, makeFootage, openStage } from '../testing/stage'
import { soundUrl } from './testing/listening'

/**
 * The test's timeout of 1e7 ms leaves room for about 166 minutes.
 */
const MINUTES = Number(import.meta.env.VITE_SOAK_MIN ?? 0.5)
test('soak', async () => {
  const context = new AudioContext()
  await context.resume()
  // Reports the first sample above 0.1 after more than 4800 quiet ones, a tenth of a second at 48
  // kHz, so the swings within a click don't count again.
  const code = `registerProcessor('t', class extends AudioWorkletProcessor { constructor(){super();this.quiet=0} process([i],[o]) { const c=i[0]; if(c){ for(let k=0;k<c.length;k++){ if(Math.abs(c[k])>0.1){ if(this.quiet>4800) this.port.postMessage(currentTime+k/sampleRate); this.quiet=0 } else this.quiet++ } } return true } })`
  await context.audioWorklet.addModule(URL.createObjectURL(new Blob([code], { type: 'text/javascript' })))
  const node = new AudioWorkletNode(context, 't')
  node.connect(context.destination)
  // Must follow the connection above, or the node would be connected to itself. Whatever connects
  // to `destination` from now on reaches the detector.
  Object.defineProperty(context, 'destination', { value: node })
  // A plain function, as an arrow function can't be called with `new`. The engine asks for its
  // context only when first needed, so it gets this one.
  vi.stubGlobal('AudioContext', function () {
    return context
  })
  const audios: HTMLAudioElement[] = []
  const RealAudio = Audio
  vi.stubGlobal('Audio', function () {
    const a = new RealAudio()
    audios.push(a)
    return a
  })

  const f = await makeFootage({ seconds: 60, hue: [110, 150] })
  const silent = f
  const clicks = soundUrl(120, t => (t % 1 < 0.005 ? 0.5 * Math.sin(2 * Math.PI * 1000 * t) : 0))
  const s = await openStage(c => {
    const v = addVideo(c, silent, { durationMs: 60000 })
    c.setClipVolume(v, 0)
    const v2 = addVideo(c, silent, { trackId: c.addTrack('video')?.id ?? '', startMs: 0, durationMs: 60000 })
    c.setClipVolume(v2, 0)
    c.addFileClip(
      c.ensureAudioTrack().id,
      { orgFileId: 'x', srcUrl: clicks, mimeType: 'audio/wav', durationMs: 60000 },
      0,
    )
  })
  const { comp, playback } = s
  // perf→playhead samples
  const samples: [number, number][] = []
  // Audio time minus page time, in ms. `currentTime` moves in steps and tends to lag, so the
  // largest of the last 40 differences is the least stale.
  let off = -Infinity
  const offs: number[] = []
  const loop = () => {
    requestAnimationFrame(loop)
    samples.push([performance.now(), playback.playheadMs.value])
    if (samples.length > 600) samples.shift()
    offs.push(context.currentTime * 1000 - performance.now())
    if (offs.length > 40) offs.shift()
    off = Math.max(...offs)
  }
  loop()
  const errs: { steady: boolean; e: number }[] = []
  let lastOp = 0
  node.port.onmessage = ({ data }) => {
    const perf = data * 1000 - off
    // Waits for the frame after the click, since the playhead is interpolated between the samples
    // on either side.
    setTimeout(() => {
      const i = samples.findLastIndex(x => x[0] <= perf)
      const a = samples[i],
        b = samples[i + 1]
      if (!a || !b || !playback.rolling.value) return
      const ph = a[1] + ((b[1] - a[1]) * (perf - a[0])) / (b[0] - a[0])
      // Distance to the nearest whole second: a playhead of 5004 gives 4, so the sound is late,
      // and 4990 gives -10, so it is early.
      let e = ph % 1000
      if (e > 500) e -= 1000
      errs.push({ steady: perf - lastOp > 1500, e })
    }, 60)
  }
  const av: number[] = []
  let seed = 7
  // The fixed seed repeats the same series of choices in each run.
  const rnd = () => (seed = (seed * 16807) % 2147483647) / 2147483647
  playback.play()
  const end = performance.now() + MINUTES * 60000
  const ops: string[] = []
  while (performance.now() < end) {
    await new Promise(r => setTimeout(r, 3500))
    if (!playback.playing.value) {
      playback.seek(1000)
      playback.play()
    }
    const heard = audios.find(a => !a.paused)
    for (const v of s.stage.querySelectorAll('video'))
      if (!v.paused && heard) av.push(Math.round((v.currentTime - playback.playheadMs.value / 1000) * 1000))
    const r = rnd()
    lastOp = performance.now()
    const at = playback.playheadMs.value
    if (r < 0.5) playback.seek(rnd() * 50000)
    else if (r < 0.6) {
      playback.pause()
      setTimeout(() => playback.play(), 200)
    } else if (r < 0.75) comp.splitAtPlayhead(at)
    else if (r < 0.9) {
      const id = comp.addTextClip('title', at)?.id
      if (id) setTimeout(() => comp.removeClip(id), 1000)
    } else comp.undo()
    ops.push(r.toFixed(1))
  }
  const q = (xs: number[]) => {
    const t = xs.map(Math.abs).sort((a, b) => a - b)
    return { n: t.length, med: t[t.length >> 1], p95: t[Math.floor(t.length * 0.95)], max: t.at(-1) }
  }
  console.log(
    'sound vs clock steady',
    JSON.stringify(q(errs.filter(x => x.steady).map(x => x.e))),
    'soon after',
    JSON.stringify(q(errs.filter(x => !x.steady).map(x => x.e))),
  )
  console.log(
    'signed last',
    errs
      .slice(-30)
      .map(x => x.e.toFixed(0) + (x.steady ? '' : '*'))
      .join(' '),
  )
  console.log('video vs clock', JSON.stringify(q(av)), av.slice(-20).join(' '))
  s.close()
}, 1e7)
