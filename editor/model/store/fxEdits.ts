/*
 * Adds, retypes, moves, resizes and removes the effect spans in a clip's `fx` list, working on the
 * clips, history and selection of one store state. An edit first looks up its clip or span and
 * returns without a step if it is missing or unfit, then records the state and only then changes
 * it; recorded later, the undo step would already hold the change. Times in a span count from the
 * start of its clip. An easing that was merely the standard one follows along when the span
 * changes, while a chosen one stays.
 */
import { effectEntry, fxEntry, fxParams } from '../fx/catalog'
import type { FxLayer, FxParams } from '../fx/entry'
import { legacyPresetSpan } from '../fx/legacy'
import { clampFxParam, defaultFxEasing, fitFxSpan, fxDirection, makeFxSpan } from '../fx/span'
import { MIN_FX_MS } from '../limits'
import { clamp } from '../numbers'
import type { EasingName, EditorClip, FxSpan, LegacyFx } from '../types'
import { editKey, soundFields } from './clipValues'
import { assignFields } from './copies'
import { setFx } from './cuts'
import type { StepOption } from './options'
import { edgeClip } from './speedAndFades'
import type { StoreState } from './state'

/** Spans this near to a clip's edge stand at it. */
const EDGE_MS = 1

export function fxEdits(state: StoreState) {
  const { history, selection } = state

  function fxLayerOf(clip: EditorClip): FxLayer | null {
    // Text and shape are asked first, so such a clip keeps its own layer whatever track it lies
    // on. Null, as for a clip on a track that is neither main nor video, makes `allowedEntry`
    // refuse every effect.
    if (clip.text) return 'text'
    if (clip.shape) return 'shape'
    if (state.isMainClip(clip)) return 'main'
    return state.track(clip.trackId)?.kind === 'video' ? 'video' : null
  }

  /** The effect of that key, if the clip can carry it. */
  function allowedEntry(clip: EditorClip, key: string) {
    const layer = fxLayerOf(clip)
    const entry = effectEntry(key)
    return entry && layer && entry.layers.includes(layer) ? entry : undefined
  }

  function find(clipId: string, spanId: string): { clip: EditorClip; span: FxSpan } | null {
    const clip = state.clip(clipId)
    const span = clip?.fx?.find(({ id }) => id === spanId)
    return clip && span ? { clip, span } : null
  }

  const standardEasing = (span: FxSpan) => defaultFxEasing(span.type, fxDirection(span))

  /** Keeps an easing that the user chose, and renews one that only followed from type and direction. */
  function keepingStandardEasing(span: FxSpan, change: () => void): void {
    // Has to be read before `change` runs, because the standard easing depends on the type and
    // direction that `change` may replace.
    const wasStandard = span.easing === standardEasing(span)
    change()
    if (wasStandard) span.easing = standardEasing(span)
  }

  return {
    fxLayerOf,

    addFx(
      clipId: string,
      key: string,
      options: {
        atMs?: number
        durationMs?: number
        params?: FxParams
        easing?: EasingName
        select?: boolean
      } = {},
    ): FxSpan | null {
      const clip = state.clip(clipId)
      if (!clip || !allowedEntry(clip, key)) return null
      const { atMs, durationMs, params, easing, select } = options
      const span = makeFxSpan(clip, key, { startMs: atMs, durationMs, params, easing })
      // Still ahead of `history.record()`, so a span that cannot be made leaves no empty undo
      // step.
      if (!span) return null
      history.record()
      setFx(clip, [...(clip.fx ?? []), span])
      if (select !== false) selection.selectFx(clipId, span.id)
      // Looked up again, so the caller gets the span as the clip now holds it, or null if it is
      // not there.
      return find(clipId, span.id)?.span ?? null
    },

    updateFx(
      clipId: string,
      spanId: string,
      patch: Partial<Pick<FxSpan, 'params' | 'easing' | 'curve' | 'startMs' | 'durationMs'>>,
      options: StepOption = {},
    ): void {
      const found = find(clipId, spanId)
      if (!found) return
      const { clip, span } = found
      // Within 500 ms, edits with the same key share one undo step, so a slider drag does not fill
      // the history.
      if (options.snapshot !== false) history.recordCoalesced(editKey('fx', spanId, patch.params ?? patch))

      const { params = {}, easing, curve, startMs, durationMs } = soundFields(patch)
      keepingStandardEasing(span, () => {
        // Goes through the parameters that the catalog lists for this type, so unknown keys in the
        // patch are ignored and known ones are clamped.
        for (const param of fxEntry(span.type)?.params ?? []) {
          if (Object.hasOwn(params, param.key))
            span.params[param.key] = clampFxParam(param, params[param.key])
        }
      })
      // Comes after the renewal of the standard easing, so an easing named in the patch wins. A
      // missing easing or curve leaves the old one alone.
      assignFields(span, { ...(easing && { easing }), ...(curve && { curve }) })
      if (startMs === undefined && durationMs === undefined) return
      delete span.whole
      // A patch may give only one of the two times; the other is taken from the span before both
      // are fitted.
      Object.assign(span, fitFxSpan(clip.durationMs, startMs ?? span.startMs, durationMs ?? span.durationMs))
      setFx(clip, clip.fx ?? [])
    },

    setFxType(clipId: string, spanId: string, key: string): void {
      const found = find(clipId, spanId)
      const entry = found && allowedEntry(found.clip, key)
      if (!found || !entry || found.span.type === key) return
      history.record()
      const { clip, span } = found
      // Read before the type is overwritten, since the check below compares the two modes.
      const oldMode = fxEntry(span.type)?.mode
      keepingStandardEasing(span, () => {
        span.type = key
        span.params = fxParams(entry, span.params)
      })
      // Within one mode the span keeps its place and length. Another mode starts from the same
      // point, with the default length of the new effect.
      if (entry.mode === oldMode) return
      delete span.whole
      Object.assign(span, fitFxSpan(clip.durationMs, span.startMs, entry.defaultMs))
      setFx(clip, clip.fx ?? [])
    },

    moveFx(clipId: string, spanId: string, startMs: number, options: StepOption = {}): number | null {
      const found = find(clipId, spanId)
      if (!found || !Number.isFinite(startMs)) return null
      if (options.snapshot !== false) history.record()
      const { clip, span } = found
      delete span.whole
      // Only the start is taken from the fitted span; the length stays as it was.
      span.startMs = fitFxSpan(clip.durationMs, startMs, span.durationMs).startMs
      setFx(clip, clip.fx ?? [])
      return span.startMs
    },

    resizeFx(
      clipId: string,
      spanId: string,
      edge: 'start' | 'end',
      clipMs: number,
      options: StepOption = {},
    ): number | null {
      const found = find(clipId, spanId)
      if (!found || !Number.isFinite(clipMs)) return null
      if (options.snapshot !== false) history.record()
      const { clip, span } = found
      delete span.whole
      // The edge that is not dragged stays put. For a span from 1000 to 3000 in a clip of 5000, a
      // start dragged to -50 becomes 0 and the length 3000; an end dragged to 6000 becomes 5000
      // and the length 4000.
      const endMs = span.startMs + span.durationMs
      if (edge === 'start') {
        span.startMs = clamp(Math.round(clipMs), 0, endMs - MIN_FX_MS)
        span.durationMs = endMs - span.startMs
        return span.startMs
      }
      const newEndMs = clamp(Math.round(clipMs), span.startMs + MIN_FX_MS, clip.durationMs)
      span.durationMs = newEndMs - span.startMs
      return newEndMs
    },

    removeFx(clipId: string, spanId: string): void {
      const found = find(clipId, spanId)
      if (!found) return
      history.record()
      setFx(found.clip, found.clip.fx?.filter(({ id }) => id !== spanId) ?? [])
      if (selection.fxId.value === spanId) selection.fxId.value = null
    },

    setClipFx(clipId: string, edge: 'in' | 'out', preset: LegacyFx | null): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      // The clip at that edge may be another than the one named, so all that follows measures and
      // changes `owner`.
      const owner = edgeClip(state, clip, edge)
      // A span goes only if it both stands at the edge and has its direction: an "out" span that
      // starts at 0 survives a new "in" preset.
      const others = owner.fx?.filter(span => {
        const endMs = span.startMs + span.durationMs
        const standsAtEdge =
          edge === 'in' ? span.startMs <= EDGE_MS : Math.abs(endMs - owner.durationMs) <= EDGE_MS
        return !standsAtEdge || fxDirection(span) !== edge
      })
      // With a null preset nothing is added, so the call just clears that edge.
      const span = preset && legacyPresetSpan(owner, preset, edge)
      setFx(owner, [...(others ?? []), ...(span ? [span] : [])])
    },
  }
}
