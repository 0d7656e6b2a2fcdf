import { extensionsFor } from '../../../media/formats'
import { isImageMime } from '../../model/media'
import { fileExtension } from '../../services/fileKinds'

const accepted = new Set(extensionsFor('offered'))
const stills = new Set(extensionsFor('offered', 'image'))

type NamedFile = Pick<File, 'name' | 'type'>

/** Whether the editor takes a file of this device. Its name decides only where it has no type. */
export function isAcceptedFile({ name, type }: NamedFile): boolean {
  return type ? /^(video|audio|image)\//.test(type) : accepted.has(fileExtension(name))
}

export function isStillFile({ name, type }: NamedFile): boolean {
  return type ? isImageMime(type) : stills.has(fileExtension(name))
}
