/*
 * Checks how load is graded, how hardware is judged and how byte counts are written, then runs the
 * whole monitor on fake timers. The fake observer hands its callback to `reportTask`, so a test
 * feeds long tasks by hand, and an installed shell supplies the memory figures.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installEditorShell, type EditorShell } from '../../../services/editorShell'
import { formatByteCount } from './byteCount'
import { startPressureMonitor, stopPressureMonitor, useDevicePressure } from './devicePressure'
import { hardwareCheck, readHardwareProfile } from './hardwareProfile'
import { createPressureClassifier } from './pressureClassifier'

const shellWith = (systemResources: EditorShell['systemResources']): EditorShell => ({
  platform: 'desktop',
  connection: { apiBase: '' },
  capabilities: {},
  systemResources,
})

afterEach(() => installEditorShell(null))

// Each number in `busy` is the busy share of one reading. A share of 0.3 needs two readings in a
// row for elevated, while 0.5 is critical at once. The way down takes four calm readings for each
// step, and a 0.08 among them starts the count again.
test.each([
  { name: 'two busy readings', busy: [0.3, 0.3], levels: 'ok elevated' },
  { name: 'a pause between busy readings', busy: [0.3, 0.1, 0.3], levels: 'ok ok ok' },
  { name: 'one critical reading', busy: [0.5, 0.3, 0.3], levels: 'critical critical critical' },
  { name: 'little memory', busy: [0.25], freeMb: 200, levels: 'critical' },
  { name: 'enough memory', busy: [0.25, 0.25], freeMb: 300, levels: 'ok elevated' },
  {
    name: 'calm returning step by step',
    busy: [0.5, 0, 0, 0, 0, 0, 0, 0, 0],
    levels: 'critical critical critical critical elevated elevated elevated elevated ok',
  },
  {
    name: 'calm interrupted',
    busy: [0.5, 0, 0, 0, 0.08, 0, 0, 0],
    levels: Array(8).fill('critical').join(' '),
  },
])('$name', ({ busy, freeMb = null, levels }) => {
  const { feed } = createPressureClassifier()
  expect(busy.map(part => feed(part, freeMb)).join(' ')).toBe(levels)
})

test.each([
  { cores: 2, memoryGb: 16, reasons: ['2 CPU cores (recommended: 4+)'] },
  { cores: 8, memoryGb: null, reasons: [] },
  { cores: 1, memoryGb: 4, reasons: ['1 CPU core (recommended: 4+)', '4 GB memory (recommended: 8+)'] },
])('$cores cores and $memoryGb GB', ({ cores, memoryGb, reasons }) => {
  expect(hardwareCheck(cores, memoryGb)).toMatchObject({ reasons, belowMinimum: reasons.length > 0 })
})

test('the memory that the host tells of is rounded; a host that fails is no obstacle', async () => {
  const memory = { totalMemBytes: 7.6 * 2 ** 30, freeMemBytes: 1, cpuCount: 8 }
  installEditorShell(shellWith(() => Promise.resolve(memory)))
  expect((await readHardwareProfile()).memoryGb).toBe(8)
  // Null comes only where `navigator` has no `deviceMemory` either, since that is the fallback.
  installEditorShell(shellWith(() => Promise.reject(new Error('gone'))))
  expect((await readHardwareProfile()).memoryGb).toBeNull()
})

// The unit is chosen before rounding, so one byte short of a megabyte reads 1024 KB.
test.each([
  [0, '0 B'],
  [1536, '2 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [5 * 1024 ** 2, '5.0 MB'],
  [1.5 * 1024 ** 3, '1.50 GB'],
])('%d bytes are %s', (bytes, text) => expect(formatByteCount(bytes)).toBe(text))

let reportTask = (_ms: number) => {}

beforeEach(() => {
  class FakeObserver {
    /**
     * Without this entry the monitor would take long tasks as unsupported and never make an
     * observer.
     */
    static supportedEntryTypes = ['longtask']
    constructor(report: (list: { getEntries(): { duration: number }[] }) => void) {
      reportTask = duration => report({ getEntries: () => [{ duration }] })
    }
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('PerformanceObserver', FakeObserver)
  vi.useFakeTimers()
  // Vitest runs the returned function after each test. The monitor stops first, while the fake
  // timers that hold its interval are still in place.
  return () => {
    stopPressureMonitor()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  }
})

test('the monitor follows the long tasks of each two seconds', async () => {
  const asked = vi.fn(() => Promise.resolve({ totalMemBytes: 2 ** 34, freeMemBytes: 2 ** 33, cpuCount: 8 }))
  installEditorShell(shellWith(asked))
  const { pressure, profile } = useDevicePressure()
  startPressureMonitor()
  // The second start must do nothing; a second interval would ask for memory more often than the
  // count below allows.
  startPressureMonitor()
  // Together the two tasks fill 1000 ms of a 2000 ms tick, a share of 0.5.
  reportTask(500)
  reportTask(500)
  await vi.advanceTimersByTimeAsync(2000)
  expect(pressure.value).toBe('critical')
  expect(profile.value?.memoryGb).toBe(16)
  // Four quiet ticks bring the level down by one step.
  await vi.advanceTimersByTimeAsync(8000)
  expect(pressure.value).toBe('elevated')
  expect(asked).toHaveBeenCalledTimes(3) // the profile, and the memory at the first and fourth tick
  stopPressureMonitor()
  expect(pressure.value).toBe('ok')
})
