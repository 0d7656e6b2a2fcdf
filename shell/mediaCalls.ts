/*
 * Answers the page's calls about local files by passing them to one LocalMedia, and finds what to
 * serve for a granted id. Arguments come in untyped, so each answer narrows them first: a wrong
 * type becomes an empty name or an empty list. Chosen files go to grantChosen, which looks at
 * neither place nor extension, while dropped ones go to grantDropped, which looks at both.
 */
import { existsSync } from 'node:fs'
import type { LocalMediaCalls } from '../bridge/localMedia'
import { extensionsFor } from '../media/formats'
import type { MediaAnswer, Runtime } from '../platform/types'
import { pickFiles } from '../platform/dialogs'
import { fieldsOf, textOr, type Answers } from './calls'
import type { ImagePreviews } from './imagePreviews'
import type { LocalMedia } from './localMedia'

/** @param pickedFiles stand in for the dialog when there are any */
export function localMediaAnswers(
  media: LocalMedia,
  runtime: Pick<Runtime, 'pathsOf'>,
  pickedFiles: readonly string[],
): Answers<LocalMediaCalls> {
  return {
    'tovu:pick-local-media': async () => {
      const paths = pickedFiles.length > 0 ? pickedFiles : await askForMedia(media.lastFolder)
      return paths.length > 0 ? media.grantChosen(paths) : []
    },
    'tovu:forget-local-media': (_from, person) => media.revokeAll(textOr(person, '')),
    'tovu:give-back-local-media': (_from, person, earlierName) =>
      media.giveBack(textOr(person, ''), textOr(earlierName, '')),
    'tovu:regrant-local-media': (_from, paths) => (Array.isArray(paths) ? media.regrant(paths) : []),
    'tovu:grant-dropped-media': async (from, files) => {
      // Two shapes are accepted: an object whose `parked` string the runtime turns into paths for
      // this window, or the list of paths itself.
      const { parked } = fieldsOf(files)
      const paths = typeof parked === 'string' ? await runtime.pathsOf(from, parked) : files
      if (!Array.isArray(paths)) return []
      const named = paths.filter(path => typeof path === 'string')
      return named.length > 0 ? media.grantDropped(named) : []
    },
  }
}

/**
 * The last folder may have been removed since, so it is only suggested while it exists.
 */
function askForMedia(lastFolder: string | undefined) {
  return pickFiles({
    title: 'Add media',
    folder: lastFolder && existsSync(lastFolder) ? lastFolder : undefined,
    types: [
      { label: 'Media', extensions: extensionsFor('offered') },
      { label: 'All files', extensions: [] },
    ],
  })
}

/** What `http://media.localhost/<id>` serves. */
export async function servedMedia(
  media: LocalMedia,
  previews: ImagePreviews,
  id: string,
): Promise<MediaAnswer> {
  // Null also for ids that were revoked or pushed out by newer grants.
  const path = media.pathForGrant(id)
  return path === null ? 'unknown' : previews.servableFor(path)
}
