import type { FastifyReply, FastifyRequest } from 'fastify'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { Cloud } from '../cloud'
import type { FileRow } from './records'

/** Answers a file's bytes or the range asked for, read from the disk as they are sent. */
export async function sendFile(cloud: Cloud, file: FileRow, request: FastifyRequest, reply: FastifyReply) {
  const { size } = await stat(cloud.blobs.pathOf(file.blob))
  const name = encodeURIComponent(file.displayName).replaceAll("'", '%27')
  void reply.headers({
    'content-type': file.mimeType,
    'content-disposition': `inline; filename*=UTF-8''${name}`,
    'accept-ranges': 'bytes',
    etag: `"${file.blob}"`,
    'cache-control': 'private, no-cache',
    // Someone's HTML or SVG must not run as a page of this address.
    'content-security-policy': "sandbox; default-src 'none'; media-src 'self'; img-src 'self'",
    'x-content-type-options': 'nosniff',
  })
  const range = rangeOf(request.headers.range, size)
  if (range === 'unsatisfiable') return reply.status(416).header('content-range', `bytes */${size}`).send()
  const { start, end } = range ?? { start: 0, end: size - 1 }
  if (range) void reply.status(206).header('content-range', `bytes ${start}-${end}/${size}`)
  void reply.header('content-length', end - start + 1)
  if (request.method === 'HEAD' || size === 0) return reply.send()
  return reply.send(
    createReadStream(cloud.blobs.pathOf(file.blob), { start, end, highWaterMark: 256 * 1024 }),
  )
}

type Range = { start: number; end: number }

/** One byte range; null for none, or for a form that may be ignored. */
export function rangeOf(header: string | undefined, size: number): Range | 'unsatisfiable' | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (from === undefined || to === undefined || from + to === '') return null
  const start = from === '' ? Math.max(0, size - Number(to)) : Number(from)
  const end = from === '' || to === '' ? size - 1 : Math.min(Number(to), size - 1)
  if (from !== '' && to !== '' && Number(to) < start) return null
  return start < size && start <= end ? { start, end } : 'unsatisfiable'
}
