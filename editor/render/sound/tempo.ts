import { num } from '../../model/numbers'
import { tempoPair } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import { speedSteps } from '../sourceTime'
import type { TimeSpan } from './soundLanes'

/**
 * Plays sound at a clip's speed without changing its pitch. Along a speed curve commands turn the tempo as the
 * sound goes by; they reach filters only by full names, which the prefix keeps apart from those of other clips.
 */
export function tempoFilters(clip: EditorClip, stretch: TimeSpan, prefix: string): string[] {
  const { speed = 1, speedCurve } = clip
  if (!speedCurve) return speed === 1 ? [] : [tempoPair(speed)]

  const steps = speedSteps(clip, stretch)
  const commands: string[] = []
  let playedMs = 0
  let tempo = ''
  let firstSpeed = 1
  for (const [i, { clipMs, sourceMs }] of steps.slice(0, -1).entries()) {
    const next = steps[i + 1]
    if (!next) break
    const passedMs = Math.abs(next.sourceMs - sourceMs)
    const speedHere = Math.min(4, Math.max(0.25, passedMs / Math.max(1e-3, next.clipMs - clipMs)))
    if (i === 0) firstSpeed = speedHere
    const wanted = num(Math.sqrt(speedHere), 4)
    if (wanted !== tempo) {
      for (const stage of ['sp1', 'sp2']) {
        commands.push(`${num(playedMs / 1000, 4)} atempo@${prefix}${stage} tempo ${wanted}`)
      }
      tempo = wanted
    }
    playedMs += passedMs
  }
  return [`asendcmd=c='${commands.join(';')}'`, tempoPair(firstSpeed).replaceAll('@', `@${prefix}`)]
}
