import type { CSSProperties } from 'vue'
import { fxRampState } from '../../model/fx/states'
import { opacityAt } from '../../model/motion/keyframes'
import type { EditorClip, LookEffect } from '../../model/types'
import { flashFilter, lookFilter, type EffectArea } from '../filters/lookFilter'
import type { PreviewFilter, ShotLook } from '../stageContract'
import { fadeGain } from './fadeGain'
import { filterRefs, type FrameContext } from './frameContext'
import { boxStyle, layerBox, type LayerBox } from './layerBox'
import { timedEffects } from './timedEffects'

const NO_EFFECTS: readonly LookEffect[] = []

const px = (value: number) => `${value}px`

/**
 * A clip of the main layer: its picture moves in the frame, and its effects lie over that. The frame is placed in the
 * box of the layer, which is that of the clip under the playhead.
 */
export function mainShot(
  context: FrameContext,
  clip: EditorClip,
  box: LayerBox,
  isLowest: boolean,
  filters: PreviewFilter[],
): ShotLook {
  const { stage, timeMs } = context
  const clipMs = timeMs - clip.startMs
  const ramp = fxRampState(clip, clipMs, 'main', stage.width, stage.height)
  const shot = coloured(context, clip, { x: 0, y: 0, ...stage }, filters)
  const { zIndex: _, ...place } = boxStyle(layerBox(context, clip, true), ramp, 0)
  return {
    ...shot,
    style: {
      ...shot.style,
      left: px(box.w / 2 - box.cx),
      top: px(box.h / 2 - box.cy),
      width: px(stage.width),
      height: px(stage.height),
      // Effects need the exact frame.
      ...(shot.style.filter && { overflow: 'hidden' }),
      // The bars beside a picture belong to it, unless there is something behind them.
      ...(isLowest && { background: '#000' }),
    },
    shotStyle: {
      ...shot.shotStyle,
      ...place,
      opacity: ramp.alpha * opacityAt(clip, clipMs) * fadeGain(clip, clipMs),
    },
    opacity: 1,
    flashOpacity: ramp.flash,
  }
}

/** A clip of another layer fills the box of that. `area` is the whole box, counted from the corner of its mask. */
export function layerShot(
  context: FrameContext,
  clip: EditorClip,
  area: Omit<EffectArea, 'frame'>,
  filters: PreviewFilter[],
): ShotLook {
  const { stage, timeMs } = context
  const clipMs = timeMs - clip.startMs
  const { flash } = fxRampState(clip, clipMs, 'video', stage.width, stage.height)
  return {
    ...coloured(context, clip, area, filters, flash),
    opacity: opacityAt(clip, clipMs) * fadeGain(clip, clipMs),
    flashOpacity: 0, // white over its box would fill the holes of a picture
  }
}

/** Grade and effects of a clip, and a flash of its medium. */
function coloured(
  context: FrameContext,
  clip: EditorClip,
  place: Omit<EffectArea, 'frame'>,
  filters: PreviewFilter[],
  flash = 0,
): Pick<ShotLook, 'style' | 'shotStyle' | 'atmos'> {
  const { comp, timeMs, filterId } = context
  const area = { ...place, frame: Math.floor((timeMs * comp.composition.fps) / 1000) }
  const use = (wanted: readonly PreviewFilter[]): CSSProperties => {
    const found = wanted.filter(({ markup }) => markup)
    filters.push(...found)
    return found.length > 0 ? { filter: filterRefs(found.map(({ id }) => id)) } : {}
  }
  const [gradeId, looksId] = [filterId('epvgrade', clip.id), filterId('epvlook', clip.id)]
  const grade = lookFilter(gradeId, comp.gradeAtPlayhead(clip, timeMs), NO_EFFECTS, area)
  const looks = lookFilter(looksId, null, clip.effects ?? NO_EFFECTS, area)
  const flashId = filterId('epvflash', clip.id)
  const timed = timedEffects(context, clip, area)
  const { x, y, width: boxW, height: boxH } = area
  return {
    style: use([{ id: looksId, markup: looks }, ...timed.filters]),
    shotStyle: use([
      { id: gradeId, markup: grade },
      { id: flashId, markup: flashFilter(flashId, flash) },
    ]),
    atmos: timed.weather.length > 0 ? { layers: timed.weather, boxW, boxH, x, y } : null,
  }
}
