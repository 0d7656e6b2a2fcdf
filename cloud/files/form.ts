import type { FastifyRequest } from 'fastify'
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { workspaceFull } from './quota'

interface UploadForm {
  name: string
  mimeType: string
  blob: string
  size: number
  fields: Partial<Record<(typeof fieldNames)[number], string>>
}

const fieldNames = ['scope', 'scopeId', 'folderId', 'folderPath', 'category', 'displayName'] as const

/**
 * Reads an upload form, its file going to the disk as it arrives. The form is read to its end even when it
 * is refused, because a browser shows the answer only then.
 */
export async function receiveForm(cloud: Cloud, request: FastifyRequest, room: number): Promise<UploadForm> {
  if (!request.isMultipart()) throw new Refusal(415, 'Send the file as a form.')
  let file: Omit<UploadForm, 'fields'> | undefined
  const fields: UploadForm['fields'] = {}
  let isTooLarge = false
  try {
    for await (const part of request.parts({ limits: { fileSize: room, files: 1, fields: 20 } })) {
      if (part.type === 'file') {
        const blob = await cloud.blobs.receive(part.file)
        file = { name: nameSent(part.filename), mimeType: part.mimetype, blob, size: part.file.bytesRead }
        isTooLarge = part.file.truncated
      } else {
        const name = fieldNames.find(known => known === part.fieldname)
        if (name && typeof part.value === 'string' && part.value) fields[name] = part.value
      }
    }
    if (isTooLarge) throw workspaceFull()
    if (!file) throw new Refusal(400, 'The form holds no file.')
    return { ...file, fields }
  } catch (error) {
    if (file) cloud.blobs.remove([file.blob])
    throw error
  }
}

/** Browsers spell out what would end the name in a form, and nothing else. */
const nameSent = (name: string): string =>
  name.replace(/%(22|0D|0A)/g, (_, code: string) => String.fromCharCode(parseInt(code, 16)))
