import type { PickedFile } from '../../services/pickedFile'
import type { EditorContext } from '../editorContext'

/**
 * Where a file that the cloud made plays from. Only the application's own cloud is asked with the session's rights,
 * wherever a stored path may lead.
 */
export async function addressOfMade(
  { resolvePickedFile }: EditorContext['props'],
  file: Pick<PickedFile, 'id' | 'name' | 'mimeType'>,
  streamPath = '',
): Promise<string> {
  const media = await resolvePickedFile?.({ ...file, sizeBytes: 0, streamUrl: streamPath }).catch(() => null)
  return media?.srcUrl || streamPath
}
