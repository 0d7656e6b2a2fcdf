import type { MediaLook } from '../../bridge/mediaLook'
import { currentEditorShell } from './editorShell'

/** Whether `lookIntoMedia` can answer for a file. */
export const canLookIntoMedia = (url: string) =>
  url.startsWith('tovu-local:') && !!currentEditorShell()?.lookIntoMedia

/** What FFmpeg finds in a film or sound of this device; null when it can't read the file. */
export async function lookIntoMedia(url: string, frames: number): Promise<MediaLook | null> {
  if (!canLookIntoMedia(url)) return null
  return (
    (await currentEditorShell()
      ?.lookIntoMedia?.(url, frames)
      .catch(() => null)) ?? null
  )
}
