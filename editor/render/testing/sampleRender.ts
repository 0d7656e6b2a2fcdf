import type { RenderPlan } from '../../../bridge/renderPlan'
import { compWith, type ClipSketch } from '../../model/testing/sampleComp'
import type { EditorComposition } from '../../model/types'
import { compileRenderPlan } from '../plan/compileRenderPlan'
import type { RenderPlanOptions } from '../plan/planOptions'
import { madeFootage, type Frame } from './runPlan'

const FPS = 30
export const WIDTH = 320
export const HEIGHT = 180

const COUNTED = 64
const encoded = ['-c:v', 'libx264', '-qp', '0', '-preset', 'ultrafast', '-g', '30', '-pix_fmt', 'yuv420p']

/** Ten seconds whose brightness tells the number of each frame, with a tone of 440 Hz. */
export const countedFilm = () =>
  madeFootage('counted.mp4', [
    ...[
      '-f',
      'lavfi',
      '-i',
      `nullsrc=s=${WIDTH}x${HEIGHT}:r=${FPS}:d=10,geq=lum='20+3*mod(N,${COUNTED})':cb=128:cr=128`,
    ],
    ...['-f', 'lavfi', '-i', 'sine=f=440:r=48000:d=10,volume=4'],
    ...encoded,
    ...['-c:a', 'aac', '-b:a', '192k', '-shortest'],
  ])

/** The number of the frame of `countedFilm` that is shown, modulo 64. */
export const counted = (frame: Frame) => ((frame.bytes[0] ?? 0) - 20) / 3

/** Ten seconds of one colour, as in "red". */
export const colouredFilm = (color: string) =>
  madeFootage(`plain-${color.replace('#', '')}.mp4`, [
    ...['-f', 'lavfi', '-i', `color=${color.replace('#', '0x')}:s=${WIDTH}x${HEIGHT}:r=${FPS}:d=10`],
    ...['-vf', 'scale=out_color_matrix=bt709:out_range=tv', ...encoded],
  ])

/** A composition of small frames; clips show `countedFilm` unless they say otherwise. */
export function sampleComposition(
  clips: readonly ClipSketch[],
  fields: Partial<EditorComposition> = {},
): EditorComposition {
  const film = { srcUrl: countedFilm(), srcDurationMs: 10_000, mimeType: 'video/mp4' }
  const sketches = clips.map(clip => (clip.id.startsWith('T') ? clip : { ...film, ...clip }))
  const comp = compWith(sketches, { width: WIDTH, height: HEIGHT, fps: FPS, ...fields })
  return comp.composition
}

export function planOf(composition: EditorComposition, options: RenderPlanOptions = {}): RenderPlan {
  const { plan, reasons } = compileRenderPlan(composition, {
    machine: { memoryMiB: 8192, vcpus: 4 },
    ...options,
  })
  if (!plan) throw new Error(reasons.join('; '))
  return plan
}
