/*
 * Works out everything the preview needs to draw a title at one moment: place, font, fill,
 * opacity, filters and caption. `textView` first reads the animated values, then builds the
 * content and the filters that depend on them. Timed effects need the size of the title as last
 * drawn, so they stay away until the context knows it. The filters collected on the way are both
 * returned and referred to by id in the style of the ink box.
 */
import { fxCanvasStates, fxRampState, type FxCanvasState } from '../../model/fx/states'
import { hasLayerEffects } from '../../model/look/layerEffects'
import { channelAt, opacityAt } from '../../model/motion/keyframes'
import { captionLines } from '../../model/text/captionLines'
import { fontFamilyCss } from '../../model/text/fonts'
import { typedText, wrappedText } from '../../model/text/lineBreaks'
import type { ClipText, EditorClip } from '../../model/types'
import { effectsMargin, effectsSvgFilter } from '../../render/drawing/effectsFilter'
import { letterReach } from '../../render/drawing/letters'
import { textFxMargin } from '../filters/textFxFilter'
import type { PreviewFilter, PreviewText } from '../stageContract'
import { captionView } from './captionView'
import { fadeGain } from './fadeGain'
import { filterRefs, type FrameContext } from './frameContext'
import { gradientInk } from './gradientInk'
import { layerTransform } from './layerBox'
import { stageFxData, stageFxFilter } from './stageFxData'

interface TextPlace {
  xPct: number
  yPct: number
  rotateDeg: number
}

function placeOf({ comp, timeMs }: FrameContext, clip: EditorClip, text: ClipText): TextPlace {
  // Without keyframes the text's own position holds, and just the turn is taken from the clip's
  // transform.
  if (!clip.keyframes?.length) {
    return { xPct: text.xPct, yPct: text.yPct, rotateDeg: clip.transform?.rotateDeg ?? 0 }
  }
  const clipMs = timeMs - clip.startMs
  const { rotateDeg = 0 } = comp.transformAtPlayhead(clip, timeMs)
  // A channel without a value falls back to the text's position, not to that of the transform.
  return {
    xPct: channelAt(clip, keyframe => keyframe.xPct, clipMs, 'position') ?? text.xPct,
    yPct: channelAt(clip, keyframe => keyframe.yPct, clipMs, 'position') ?? text.yPct,
    rotateDeg,
  }
}

/** The timed effects of a title, once its size is known. `marginPx` is the room its ink box gives them. */
function textEffects(
  context: FrameContext,
  clip: EditorClip,
  states: readonly FxCanvasState[],
  centre: { x: number; y: number },
  shadowMarginPx: number,
  letters: () => { x: number; y: number },
): { filter: PreviewFilter | null; marginPx: number } {
  const ink = context.inkSize(clip.id)
  // The letters are not measured when there is nothing to filter; shadows still get their room.
  if (states.length === 0 || !ink) return { filter: null, marginPx: shadowMarginPx }
  const { x, y } = letters()
  // Shadows and timed effects share the larger of their margins, and the reach of the letters
  // comes on top. With margins of 10 and 24 and a reach of 3 by 5, each side gets 29 px, so ink
  // 200 px wide needs 258.
  const marginPx = Math.max(shadowMarginPx, textFxMargin(states, ink.width, ink.height)) + Math.max(x, y)
  const w = ink.width + 2 * marginPx
  const h = ink.height + 2 * marginPx
  const filter = stageFxFilter(context, clip.id, states, {
    x: centre.x - w / 2,
    y: centre.y - h / 2,
    w,
    h,
  })
  return { filter, marginPx }
}

/** What a text clip shows at this moment. */
export function textView(context: FrameContext, clip: EditorClip, text: ClipText): PreviewText {
  const { comp, timeMs, stage, filterId } = context
  const clipMs = timeMs - clip.startMs
  // Effects are measured in hundredths of the stage height: 3.6 px on a stage 360 px high.
  const unitPx = stage.height / 100
  const ramp = fxRampState(clip, clipMs, 'text', stage.width, stage.height)
  const { xPct, yPct, rotateDeg } = placeOf(context, clip, text)
  const fontSizePct =
    channelAt(clip, keyframe => keyframe.fontSizePct, clipMs, 'textSize') ?? text.fontSizePct
  const { color, gradient } = comp.fillAtPlayhead(clip, timeMs)
  const effects = comp.layerEffectsAtPlayhead(clip, timeMs)
  const hasEffects = hasLayerEffects(effects)

  // Order matters, since CSS runs filters one after another: the timed effects work on a title
  // that already has its shadows and glows.
  const filters: PreviewFilter[] = []
  if (hasEffects) {
    const id = filterId('epvfx', clip.id)
    filters.push({ id, markup: effectsSvgFilter(id, effects, unitPx) })
  }
  const states = fxCanvasStates(clip, clipMs)
  // The filter's area is given in stage pixels, so the ramp's shift has to be part of the centre.
  const centre = {
    x: (xPct / 100) * stage.width + ramp.dx,
    y: (yPct / 100) * stage.height + ramp.dy,
  }
  const fontPx = (fontSizePct / 100) * stage.height
  const font = fontFamilyCss(text.fontFamily)
  // Lines are broken for the whole text before typing cuts it, so words don't jump to another line
  // as letters appear.
  const content = typedText(wrappedText(clip, comp.composition), ramp.typing)
  const letters = () => letterReach({ ...text, font, fontPx }, content.split('\n'))
  const shadowMarginPx = effectsMargin(effects, unitPx)
  const { filter, marginPx } = textEffects(context, clip, states, centre, shadowMarginPx, letters)
  if (filter) filters.push(filter)

  // An empty list of words gives no caption, and the plain content decides about the pill.
  const caption = text.captionAnim?.words.length
    ? captionView(captionLines(clip, text.captionAnim, comp.composition), clipMs)
    : null
  // The full text is asked, not the typed part, so the pill stands from the start of typing. Mere
  // spaces don't count as writing.
  const hasWriting = Boolean(caption ?? text.content.trim())
  // In the ink box, padding gives the filters room and an equal negative margin takes it back, so
  // the title stays where it is.
  return {
    clipId: clip.id,
    selected: comp.selectedClipIds.includes(clip.id),
    styled: Boolean(gradient) || hasEffects,
    outerStyle: {
      left: `${xPct}%`,
      top: `${yPct}%`,
      transform: `translate(-50%, -50%) ${layerTransform(ramp, rotateDeg)}`,
      fontSize: `${fontPx}px`,
      fontFamily: `'${font}', sans-serif`,
      color,
      fontWeight: text.bold ? '700' : '400',
      fontStyle: text.italic ? 'italic' : 'normal',
      textAlign: text.align,
      opacity: opacityAt(clip, clipMs) * fadeGain(clip, clipMs) * ramp.alpha,
    },
    inkBoxStyle:
      filters.length > 0
        ? {
            filter: filterRefs(filters.map(({ id }) => id)),
            padding: `${marginPx}px`,
            margin: `${-marginPx}px`,
          }
        : {},
    pillStyle:
      text.background && hasWriting
        ? { background: text.background, padding: '0.15em 0.5em', borderRadius: '0.3em' }
        : { background: 'transparent' },
    inkStyle: gradient ? gradientInk(gradient) : {},
    gradientJson: gradient ? JSON.stringify(gradient) : undefined,
    fxData: states.length > 0 ? stageFxData(comp, states) : undefined,
    filters,
    content,
    caption,
  }
}
