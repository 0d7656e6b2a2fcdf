/*
 * Uploads the missing parts of a file to their presigned URLs. The file is cut into byte ranges,
 * the finished ones count as progress at once, and up to four workers take the rest from one
 * shared queue. A part's ETag goes to the caller as soon as that part lands, so a run that fails
 * later has still handed over what it finished.
 */
import type { UploadedPart, UploadPart } from '../../filesApi'
import { pause } from '../../pause'
import { uploadPart } from './uploadPart'

interface PartRange {
  partNumber: number
  start: number
  /** Exclusive. */
  end: number
}

/** Parts in flight at once. */
const workers = 4
const attempts = 3
const firstPauseMs = 500

/**
 * 25 bytes in parts of 10 give 0–10, 10–20 and 20–25: the last part is cut at the file's end.
 */
function partRanges(sizeBytes: number, partSize: number): PartRange[] {
  if (sizeBytes <= 0 || partSize <= 0) return []
  return Array.from({ length: Math.ceil(sizeBytes / partSize) }, (_, index) => ({
    partNumber: index + 1,
    start: index * partSize,
    end: Math.min(sizeBytes, (index + 1) * partSize),
  }))
}

interface PartsToSend {
  file: Blob
  partSize: number
  addresses: UploadPart[]
  finished: UploadedPart[]
  onPartDone(part: UploadedPart): void
  onProgress?(percent: number): void
}

/**
 * Sends every part that is not finished. Rejects with the last error of a part that failed three times, but
 * only once all other parts have had their turn: a second try must not meet senders of the first.
 */
export async function sendParts(upload: PartsToSend): Promise<void> {
  const ranges = partRanges(upload.file.size, upload.partSize)
  const finished = new Set(upload.finished.map(part => part.partNumber))
  const progress = new PartProgress(upload.file.size, upload.onProgress)
  for (const range of ranges) {
    if (finished.has(range.partNumber)) progress.set(range, range.end - range.start)
  }
  const queue = ranges.filter(range => !finished.has(range.partNumber))
  const work = async () => {
    // Nothing is awaited between taking a range and removing it, so two workers never get the same
    // one.
    for (let range = queue.shift(); range; range = queue.shift()) {
      upload.onPartDone(await sendPart(upload, range, progress))
    }
  }
  const ends = await Promise.allSettled(Array.from({ length: Math.min(workers, queue.length) }, work))
  const failed = ends.find(end => end.status === 'rejected')
  if (failed) throw failed.reason
}

async function sendPart(
  upload: PartsToSend,
  range: PartRange,
  progress: PartProgress,
): Promise<UploadedPart> {
  const { partNumber, start, end } = range
  const url = upload.addresses.find(part => part.partNumber === partNumber)?.url
  if (!url) throw new Error(`No presigned URL for part ${partNumber}`)
  for (let attempt = 1; ; attempt++) {
    try {
      const etag = await uploadPart(url, upload.file.slice(start, end), sent => progress.set(range, sent))
      return { partNumber, etag }
    } catch (failure) {
      // The bytes of a failed attempt no longer count, so the percentage can fall.
      progress.set(range, 0)
      if (attempt === attempts) throw failure
      // Waits 500 ms after the first failure and 1000 ms after the second; the third is thrown
      // above.
      await pause(firstPauseMs * 2 ** (attempt - 1))
    }
  }
}

class PartProgress {
  private readonly sent = new Map<number, number>()

  constructor(
    private readonly sizeBytes: number,
    private readonly report?: (percent: number) => void,
  ) {}

  set({ partNumber, start, end }: PartRange, bytes: number): void {
    // Replaces the part's earlier count instead of adding to it, since each report gives the
    // attempt's total so far.
    this.sent.set(partNumber, Math.min(bytes, end - start))
    const total = [...this.sent.values()].reduce((sum, part) => sum + part, 0)
    this.report?.(Math.min(100, Math.round((total / this.sizeBytes) * 100)))
  }
}
