import type { RenderEvent } from '../../../bridge/localRender'
import { isBeingMade, type FilmExport } from './renderState'

/** Writes into a film what the shell tells of its render. */
export function hearRender(film: FilmExport, event: RenderEvent): void {
  if (event.id !== film.renderId || !isBeingMade(film)) return
  if (event.type === 'waiting') {
    const { behind, isPaused } = event
    const other = behind
      ? `“${behind}”${isPaused ? ', which is paused' : ''}`
      : 'another export on this computer'
    film.phase = { is: 'preparing', stage: `Waiting for ${other}` }
    return
  }
  if (film.phase.is === 'preparing') film.phase = { is: 'running', progress: 0, stage: '', pause: null }
  const { phase } = film
  if (phase.is !== 'running') return
  if (event.type === 'paused') {
    const { code, detail, needBytes } = event
    phase.pause = { code, detail, needBytes }
  }
  // Progress from just before a pause can arrive after it, so only this ends one.
  if (event.type === 'resumed') phase.pause = null
  if (event.type === 'progress') {
    phase.progress = event.percent
    phase.remainingMs = event.remainingMs
    if (event.stage) phase.stage = event.stage
  }
}
