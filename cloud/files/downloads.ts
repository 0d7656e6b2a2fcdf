import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { type App, digits, fields, text } from '../shapes'
import { type FileRow, noSuchFile } from './records'
import { sendFile } from './send'

/** An export that was cut short can go on within a week, and then fetches what it still lacks. */
const validMs = 8 * 24 * 3_600_000

/** An address that answers a file's bytes to whoever holds it, for programs that can't sign in. */
export function signedFileAddress(cloud: Cloud, file: FileRow): string {
  const expires = cloud.now() + validMs
  return `${cloud.baseUrl}/downloads/${file.id}?expires=${expires}&signature=${cloud.signer.sign('download', file.id, expires)}`
}

export function downloadRoutes(app: App, cloud: Cloud): void {
  app.route({
    method: ['GET', 'HEAD'],
    url: '/downloads/:file',
    schema: {
      params: fields({ file: text() }),
      querystring: fields({ expires: digits, signature: text() }),
    },
    handler: (request, reply) => {
      const { expires, signature } = request.query
      const { file } = request.params
      if (!cloud.signer.holds(signature, 'download', file, Number(expires)) || Number(expires) < cloud.now())
        throw new Refusal(403, 'This download address is no longer valid.')
      const row = cloud.db.get<FileRow>('SELECT * FROM files WHERE id = ? AND deletedAt IS NULL', file)
      if (!row) throw noSuchFile()
      return sendFile(cloud, row, request, reply)
    },
  })
}
