import { fadeCurveExpr } from '../../model/sound/fades'
import { keyframeChannelExpr } from '../../model/motion/keyframeExpr'
import type { EditorClip, Keyframe } from '../../model/types'
import { clamp, num } from '../../model/numbers'

/**
 * Brightness and transparency that change over time. The equaliser filter works out one small table for each
 * frame, which makes it some thirty times faster than an expression for each pixel.
 */

/** Near 1: the filter then uses its exact tables in place of a coarse short cut. */
const EXACT = 'gamma=1.0001:gamma_r=1.0001:gamma_b=1.0001:eval=frame'

const BLACK = num(16 / 255, 6)
const WHITE = num(235 / 255, 6)

/** Dims a picture, then washes it with white. Both are expressions of "t" within 0..1. */
export function pictureLevels({ gain = '1', flash }: { gain?: string; flash?: string | null }): string {
  const contrast = flash ? `(1-(${flash}))*(${gain})` : `(${gain})`
  const black = flash ? `(1-(${flash}))*${BLACK}` : BLACK
  const lift = flash ? `${WHITE}*(${flash})+` : ''
  const brightness = `${lift}${black}*(1-(${gain}))-0.5+0.5*${contrast}`
  return `eq=contrast='${contrast}':brightness='${brightness}':saturation='${contrast}':${EXACT}`
}

/** Scales a grey picture with full levels, such as an alpha plane. */
export function greyLevels(gain: string): string {
  return `eq=contrast='${gain}':brightness='0.5*(${gain})-0.5':${EXACT}`
}

/** A level less the picture: as bright as that where the picture is black. */
export function levelLessPicture(level: string): string {
  return `eq=contrast=-1:brightness='(${level})-1':${EXACT}`
}

/** Expressions multiplied; null when there is nothing to multiply. */
export function product(factors: readonly (string | null | undefined)[]): string | null {
  const given = factors.filter(factor => factor != null)
  return given.length > 0 ? given.map(factor => `(${factor})`).join('*') : null
}

/** How far a clip's fades let it through, as an expression of clip time in seconds; null without fades. */
export function fadeExpr(clip: EditorClip, time: string): string | null {
  const { durationMs, fadeInMs = 0, fadeOutMs = 0, fadeInCurve, fadeOutCurve } = clip
  const part = (seconds: string, ms: number) => `clip((${seconds})/${num(ms / 1000, 4)},0,1)`
  const comesIn = fadeInMs > 1 ? fadeCurveExpr(fadeInCurve, part(time, fadeInMs)) : null
  const leftS = `${num(durationMs / 1000, 4)}-${time}`
  const goesOut = fadeOutMs > 1 ? fadeCurveExpr(fadeOutCurve, part(leftS, fadeOutMs)) : null
  return comesIn && goesOut ? `min(${comesIn},${goesOut})` : (comesIn ?? goesOut)
}

/** A clip's opacity over time; null when it is opaque. */
export function opacityExpr(clip: EditorClip, time: string): string | null {
  const keyed = clip.keyframes?.filter(({ opacity }) => opacity !== undefined) ?? []
  if (keyed.length > 0) {
    const read = ({ opacity = 1 }: Keyframe) => clamp(opacity, 0, 1)
    return keyed.every(keyframe => read(keyframe) === 1)
      ? null
      : keyframeChannelExpr(keyed, read, time, 'opacity')
  }
  return clip.opacity < 0.999 ? num(clamp(clip.opacity, 0, 1), 4) : null
}
