import type { ClipFrame, EditorComposition } from '../../model/types'

/** A composition as it is exported. Only borders of framed layers are given in pixels of the canvas. */
export function atOutputSize(
  composition: EditorComposition,
  output: { width: number; height: number; fps: number },
): EditorComposition {
  const factor = output.width / Math.max(1, composition.width)
  const resized = <Frame extends ClipFrame | null>(frame: Frame) =>
    frame && { ...frame, borderWidth: frame.borderWidth * factor }
  const clips = composition.clips.map(clip => ({
    ...clip,
    ...(clip.frame && { frame: resized(clip.frame) }),
    ...(clip.keyframes && {
      keyframes: clip.keyframes.map(keyframe =>
        keyframe.frame ? { ...keyframe, frame: resized(keyframe.frame) } : keyframe,
      ),
    }),
  }))
  return { ...composition, ...output, clips }
}
