/*
 * Feeds the watch made-up readings, one per supposed second, and looks at which of them it first
 * reports a fault.
 */
import { expect, test } from 'vitest'
import { createOutputWatch, type OutputReading } from './outputWatch'

const running = (clockS: number): OutputReading => ({ state: 'running', clockS, playing: true })
const suspended = (playing: boolean): OutputReading => ({ state: 'suspended', clockS: 1, playing })
const closed: OutputReading = { state: 'closed', clockS: 1, playing: false }

// `faultAt` counts from 0. A clock reading 1, 1, 1 has stood still twice by index 2; in 1, 1, 2,
// 2, 3 each advance resets the count. Suspended playback fails at its fourth reading, index 3.
test.each([
  { name: 'a clock that moves', readings: [running(1), running(2), running(3)], faultAt: null },
  { name: 'a clock that stops', readings: [running(1), running(1), running(1)], faultAt: 2 },
  { name: 'a clock that stumbles', readings: [1, 1, 2, 2, 3].map(running), faultAt: null },
  { name: 'silence wanted while suspended', readings: Array(9).fill(suspended(false)), faultAt: null },
  { name: 'sound wanted while suspended', readings: Array(5).fill(suspended(true)), faultAt: 3 },
  { name: 'a closed context', readings: [running(1), closed], faultAt: 1 },
])('$name', ({ readings, faultAt }) => {
  const check = createOutputWatch()
  const faults = readings.map(check)
  expect(faults.findIndex(fault => fault !== null)).toBe(faultAt ?? -1)
})
