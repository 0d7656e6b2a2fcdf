import { currentEditorShell } from '../../services/editorShell'
import type { PickedFile } from '../../services/pickedFile'

/** Files that a person chooses on this device; none when they change their mind. */
export async function pickFromDevice(): Promise<PickedFile[]> {
  const files = await currentEditorShell()
    ?.pickLocalMedia?.()
    .catch(() => [])
  return (files ?? []).map(({ id, url, ...file }) => ({ ...file, id: `local:${id}`, streamUrl: url }))
}
