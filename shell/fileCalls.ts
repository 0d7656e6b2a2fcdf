/*
 * Answers three calls of a page: saving bytes, downloading a url to the device, and showing a file
 * in its folder. The first two put the resolved path of what they saved into one shared set, and
 * the third asks that set before the general rule, so a file saved outside the home folder can
 * still be shown. Requests arrive as unknown fields, whose types are checked before use.
 */
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import type { FileCalls, RevealTarget } from '../bridge/files'
import { revealInFolder } from '../platform/openOutside'
import type { FileType } from '../platform/types'
import { fieldsOf, textOr, type Answers, type Push } from './calls'
import { downloadToDevice } from './downloads'
import { mediaScheme, type LocalMedia } from './localMedia'
import { isInside } from './mediaPlaces'
import { replaceFile } from './replaceFile'
import type { AskWhere } from './saveDialog'

export function fileAnswers(media: LocalMedia, askWhere: AskWhere, push: Push): Answers<FileCalls> {
  /** Files that were saved at the person's wish, wherever they chose. */
  const saved = new Set<string>()
  return {
    'tovu:save-file': async (_from, request) => {
      const { suggestedName, data, extension } = fieldsOf(request)
      // Wrong data rejects the call, whereas a dialog that gives no path is answered with null.
      if (!(data instanceof Uint8Array)) throw new TypeError('There is nothing to save.')
      const types = typeof extension === 'string' && extension ? typesFor(extension) : undefined
      const path = await askWhere({ suggestedName: textOr(suggestedName, ''), types })
      if (!path) return null
      await replaceFile(path, data)
      saved.add(resolve(path))
      return path
    },
    'tovu:download-to-device': async (from, request) => {
      const { url, suggestedName, headers } = fieldsOf(request)
      if (typeof url !== 'string' || typeof suggestedName !== 'string') {
        return { outcome: 'failed', error: 'A url and a name are required.' }
      }
      const texts = Object.entries(fieldsOf(headers)).filter(
        (pair): pair is [string, string] => textOr(pair[1], null) !== null,
      )
      const result = await downloadToDevice(
        { url, suggestedName, headers: Object.fromEntries(texts) },
        media,
        askWhere,
        event => push(from, 'tovu:download-progress', event),
      )
      if (result.outcome === 'saved') saved.add(resolve(result.path))
      return result
    },
    'tovu:reveal-in-folder': (_from, target) => {
      const { url, path: wanted } = fieldsOf(target)
      // Both sides are resolved, so `/x/a/../b.mp4` matches a saved `/x/b.mp4`.
      const isSaved = typeof wanted === 'string' && saved.has(resolve(wanted))
      const path = isSaved ? wanted : revealablePath({ url, path: wanted }, media)
      if (path) revealInFolder(path)
      return path !== null
    },
  }
}

const typesFor = (extension: string): FileType[] => [
  {
    label: extension === 'tmvx' ? 'Tovu-Mallo project' : `${extension.toUpperCase()} files`,
    extensions: [extension],
  },
  { label: 'All files', extensions: [] },
]

/** Files that the page was granted, and those below the person's home folder. */
export function revealablePath(
  { url, path }: { [Field in keyof RevealTarget]: unknown },
  media: Pick<LocalMedia, 'pathForUrl' | 'isGranted'>,
  home = homedir(),
): string | null {
  // For a url of our own scheme the grants alone decide: when they answer null, a path sent along
  // is not tried.
  if (typeof url === 'string' && url.startsWith(mediaScheme)) return media.pathForUrl(url)
  if (typeof path !== 'string' || path === '') return null
  // Resolving comes before the comparison with the home folder, or `/home/ann/../eve/x.mp4` would
  // pass as a path below `/home/ann`.
  const absolute = resolve(path)
  return isInside(absolute, home) || media.isGranted(absolute) ? absolute : null
}
