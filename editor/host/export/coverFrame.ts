/*
 * Takes a still of the stage as base64 JPEG: the playback is moved to the wanted time, the stage
 * is repainted at cover size, and `asJpeg` encodes the canvas.
 */
import type { EditorHandle } from '../../workspace/editorContract'
import { agentToolContext } from '../../workspace/activeEditor'
import { repaintStage } from '../../render/capture/repaintStage'

export interface CoverPicture {
  dataBase64: string
  mimeType: string
}

export const COVER_WIDTH = 1280
const COVER_QUALITY = 0.88
const PATIENCE_MS = 4000

/** The picture that the editor's stage shows at a time; null when it shows none. */
export async function captureCoverFrame(
  editor: Pick<EditorHandle, 'comp' | 'playback'> | null | undefined,
  timeMs: number,
): Promise<CoverPicture | null> {
  const stage = agentToolContext(null).stageEl
  if (!editor || !stage) return null
  const atMs = Math.max(0, timeMs)
  // The playback stays paused at this time afterwards.
  editor.playback.pause()
  editor.playback.seek(atMs)
  const { width, height } = editor.comp.composition
  // Only ever shrinks: 1920 × 1080 becomes 1280 × 720, while a width of 1080 stays as it is.
  const scale = Math.min(1, COVER_WIDTH / width)
  const size = { width: Math.round(width * scale), height: Math.round(height * scale) }
  const canvas = await repaintStage(stage, atMs, size, PATIENCE_MS)
  return canvas && asJpeg(canvas)
}

export function asJpeg(canvas: HTMLCanvasElement): CoverPicture {
  const mimeType = 'image/jpeg'
  // A data URL carries its base64 after the first comma.
  const [, dataBase64 = ''] = canvas.toDataURL(mimeType, COVER_QUALITY).split(',')
  return { dataBase64, mimeType }
}
