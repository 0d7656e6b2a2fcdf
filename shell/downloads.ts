/*
 * Saves a file to a path the person picks, from the web or from granted local media. Both ways
 * write to a partial file beside the target and then move it into place, so a failure leaves the
 * earlier file untouched. Progress goes out through `onEvent`, while the returned outcome tells
 * how it ended.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { copyFile, rm, stat } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { DownloadEvent, DownloadOutcome, DownloadRequest } from '../bridge/files'
import { moveFile } from '../media/moveFile'
import { messageOf } from './calls'
import { mediaScheme, type LocalMedia } from './localMedia'
import type { AskWhere } from './saveDialog'

/**
 * Without a pause between reports, each chunk would send an event.
 */
const reportEveryMs = 250

/** Saves a file from the cloud, or a granted one of this device, where the person wants it. */
export async function downloadToDevice(
  { url, suggestedName, headers }: DownloadRequest,
  media: Pick<LocalMedia, 'pathForUrl'>,
  askWhere: AskWhere,
  onEvent: (event: DownloadEvent) => void,
): Promise<DownloadOutcome> {
  const fail = (error: string): DownloadOutcome => {
    onEvent({ phase: 'failed', error })
    return { outcome: 'failed', error }
  }
  const isLocal = url.startsWith(mediaScheme)
  const source = isLocal ? media.pathForUrl(url) : null
  // Refused before the dialog, so nobody picks a place for a file that can't be had.
  if (isLocal && !source) return fail('That file is not available on this device.')

  onEvent({ phase: 'choosing' })
  const path = await askWhere({ title: 'Save a copy', suggestedName })
  if (!path) {
    onEvent({ phase: 'cancelled' })
    return { outcome: 'cancelled' }
  }

  // A file that is being replaced stays until the new one is complete.
  const unfinished = `${path}.${randomUUID().slice(0, 8)}.part`
  const report = (received: number, total?: number) =>
    onEvent({ phase: 'downloading', received, total, path })
  try {
    if (source) {
      report(0, (await stat(source)).size)
      await copyFile(source, unfinished)
    } else {
      await fetchTo(unfinished, url, headers, report)
    }
    await moveFile(unfinished, path)
    // Measured on the finished file, since the server may have given no length.
    const { size } = await stat(path)
    onEvent({ phase: 'done', received: size, total: size, path })
    return { outcome: 'saved', path, sizeBytes: size }
  } catch (error) {
    // With `force` a partial file that was never made is no error, and a failed removal must not
    // hide the first one.
    await rm(unfinished, { force: true }).catch(() => {})
    return fail(messageOf(error))
  }
}

async function fetchTo(
  path: string,
  url: string,
  headers: Record<string, string> | undefined,
  report: (received: number, total?: number) => void,
) {
  const response = await fetch(url, { headers })
  if (!response.ok || !response.body) throw new Error(`The server answered ${response.status}.`)
  // A missing, zero or unreadable length becomes undefined: the total is unknown.
  const total = Number(response.headers.get('content-length')) || undefined
  report(0, total)
  let received = 0
  let reportedAt = Date.now()
  // Passes the chunks on unchanged and counts them on the way. The last ones may go unreported;
  // the `done` event carries the final size.
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length
      if (Date.now() - reportedAt > reportEveryMs) {
        reportedAt = Date.now()
        report(received, total)
      }
      yield chunk
    }
  }
  // A failure at any stage rejects and closes the others. `flush` forces the data to disk before
  // the file counts as written, and so before it replaces the old one.
  await pipeline(Readable.from(response.body), counted, createWriteStream(path, { flush: true }))
}
