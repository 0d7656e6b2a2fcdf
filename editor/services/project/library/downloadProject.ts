/*
 * Asks the cloud where a project's file is streamed from, fetches it, and hands it to the editor
 * shell if that can save files, or else to the browser as a download.
 */
import { currentEditorShell } from '../../editorShell'
import { FilesApi } from '../../filesApi'
import { messageOf } from '../../messageOf'
import { apiUrl, authHeadersFor } from '../../requestHeaders'
import { offerDownload } from '../../secureMedia'
import { PROJECT_EXTENSION, projectExtensionOf } from '../projectFiles'
import type { LibraryEntry } from './libraryEntry'

/** Saves the project's file where the person chooses. Null, or why it failed. */
export async function downloadProject(orgId: string, entry: LibraryEntry): Promise<string | null> {
  const couldNot = `Could not download “${entry.name}”`
  try {
    const streamPath = (await FilesApi.get(orgId, entry.id)).data?.file?.streamPath
    if (!streamPath) return 'That project has no stored file to download.'
    const url = apiUrl(streamPath)
    const answer = await fetch(url, { headers: await authHeadersFor(url) })
    // Fetch does not reject on an error status, so without this check the error's body would be
    // saved as the project.
    if (!answer.ok) return `${couldNot} (${answer.status}).`
    const suggestedName = entry.fileName ?? entry.name + PROJECT_EXTENSION
    const shell = currentEditorShell()
    if (shell?.capabilities.saveFile && shell.saveFile) {
      const data = await answer.arrayBuffer()
      // The shell gets the extension without its dot, so the first character is dropped.
      const extension = projectExtensionOf(suggestedName).slice(1)
      await shell.saveFile({ suggestedName, data, mimeType: 'application/octet-stream', extension })
    } else {
      offerDownload(await answer.blob(), suggestedName)
    }
    return null
  } catch (failure) {
    return `${couldNot} — ${messageOf(failure)}`
  }
}
