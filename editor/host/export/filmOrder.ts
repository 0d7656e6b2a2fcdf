import { withoutUnfinished } from '../../model/exportBlockers'
import { clipEndMs } from '../../model/media'
import { copyOf } from '../../model/store/copies'
import type { EditorComposition } from '../../model/types'
import type { RenderPlanOptions } from '../../render/plan/planOptions'
import { exportOutputSize, type ExportSettings, type FrameSize } from './exportSettings'

type FilmFormat = Required<
  Pick<
    RenderPlanOptions,
    'quality' | 'excludeAudio' | 'audioOnly' | 'container' | 'audioFormat' | 'outputName' | 'range'
  >
>

/** What a film is made from and how it is to be, whoever wants it and wherever it is made. */
export interface FilmOrder {
  /** Edits go on meanwhile: this is a copy. */
  composition: EditorComposition
  output: FrameSize & { fps: number }
  format: FilmFormat
}

const plain = { audioOnly: false, container: 'mp4', audioFormat: 'm4a', range: null } as const

/** The film as it is, in a plain MP4 unless the format says otherwise. */
export const filmOrder = (
  composition: EditorComposition,
  output: FilmOrder['output'],
  format: Pick<FilmFormat, 'quality' | 'excludeAudio' | 'outputName'> & Partial<FilmFormat>,
): FilmOrder => ({
  composition: copyOf(withoutUnfinished(composition)),
  output,
  format: { ...plain, ...format },
})

/** The film that the export's settings describe. */
export function orderFrom(
  composition: EditorComposition,
  settings: ExportSettings,
  projectName: string,
): FilmOrder {
  const { quality, excludeAudio, audioOnly, container, audioFormat, rangeStartMs, rangeEndMs } = settings
  const endMs = Math.max(0, ...composition.clips.map(clipEndMs))
  const isWhole = rangeStartMs === 0 && rangeEndMs === 0
  return filmOrder(
    composition,
    { ...exportOutputSize(settings), fps: settings.fps },
    {
      quality,
      excludeAudio,
      audioOnly,
      container,
      audioFormat,
      outputName: projectName,
      range: isWhole ? null : { fromMs: rangeStartMs, toMs: rangeEndMs || endMs },
    },
  )
}
