/*
 * Starts the platform's runtime with a page that measures itself, and turns what it reports into
 * figures. The page times small calls, one of 5 MB and the reading of a large file, then sends the
 * numbers over the same bridge. Meanwhile this process samples its own memory, starting anew when
 * the page announces the stream.
 */
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startRuntime } from '../platform/runtime'
import { percentiles, type Bench, type Figure } from './bench'

const calls = 1000
const gigabytes = 2

/** Measures in the page, where the user's waiting happens, and reports to the shell. */
const page = `<!doctype html><title>Benchmark</title><script>
  const call = (method, ...args) => __tovuHost.call(method, args)
  async function measure() {
    const trips = []
    for (let i = 0; i < ${calls}; i++) {
      const start = performance.now()
      await call('echo', { i })
      trips.push(performance.now() - start)
    }
    const bytes = new Uint8Array(5e6)
    let start = performance.now()
    await call('echo', bytes)
    const bytesMs = performance.now() - start

    await call('streaming')
    let read = 0
    start = performance.now()
    // One buffer throughout: a new one for each chunk would cost the page more than the transfer.
    const reader = (await fetch('http://media.localhost/big')).body.getReader({ mode: 'byob' })
    let buffer = new ArrayBuffer(4e6)
    for (;;) {
      const { value, done } = await reader.read(new Uint8Array(buffer))
      if (done) break
      read += value.length
      buffer = value.buffer
    }
    await call('measured', { trips, bytesMs, read, streamMs: performance.now() - start })
  }
  measure().catch(error => call('failed', String(error)))
</script>`

/**
 * The shape is agreed with the page's script, which is plain text here, so the compiler can't
 * notice a difference.
 */
interface Measured {
  trips: number[]
  bytesMs: number
  read: number
  streamMs: number
}

async function run(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-runtime-'))
  const big = join(folder, 'big.mp4')
  const file = await open(big, 'w')
  // Sets the length without writing 2 GiB; what was never written reads as zeros.
  await file.truncate(gigabytes * 2 ** 30)
  await file.close()
  await writeFile(join(folder, 'index.html'), page)

  const runtime = await startRuntime({
    profile: join(folder, 'profile'),
    headless: true,
    pageFolder: folder,
    media: () => ({ path: big, mimeType: 'video/mp4' }),
  })
  let before = 0
  let most = 0
  // Samples the peak every 20 ms. The streaming call sets both values to the present size, so that
  // what the calls before it used does not count as growth.
  const watch = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 20)
  try {
    const measured = await new Promise<Measured>((resolve, reject) => {
      // The handlers are set before the window opens, as the page starts calling when it loads.
      // The first to resolve or reject decides; a later end of the browser changes nothing.
      runtime.handle('echo', (_window, value: unknown) => value)
      runtime.handle('streaming', () => void (before = most = process.memoryUsage.rss()))
      runtime.handle('measured', (_window, result: Measured) => resolve(result))
      runtime.handle('failed', (_window, message: string) => reject(new Error(message)))
      runtime.on('ended', () => reject(new Error('The browser ended')))
      runtime.openWindow().catch(reject)
    })
    // A transfer cut short would give a speed for too little data: all 2,147,483,648 bytes must
    // have arrived.
    if (measured.read !== gigabytes * 2 ** 30) throw new Error(`Only ${measured.read} bytes arrived`)
    return [
      { name: 'Bridge round trip, median', value: percentiles(measured.trips).median, unit: 'ms', budget: 2 },
      { name: 'Bridge, 5 MB there and back', value: measured.bytesMs, unit: 'ms' },
      {
        name: 'Media host, a 2 GB file',
        value: measured.read / 1e6 / (measured.streamMs / 1000),
        unit: 'MB/s',
        budget: 300,
        atLeast: true,
      },
      { name: 'Memory growth while it streams', value: (most - before) / 1e6, unit: 'MB', budget: 50 },
    ]
  } finally {
    clearInterval(watch)
    // The browser has to be gone before its profile is deleted; the retries cover files that are
    // released late.
    await runtime.quit()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}

export const benches: Bench[] = [{ name: 'runtime', run }]
