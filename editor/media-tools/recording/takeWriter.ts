import type { TakeKind } from '../../../bridge/recording'
import { currentEditorShell, type DesktopCallbacks } from '../../services/editorShell'
import type { TakeBytes } from './recordedMedia'

interface TakeWriter {
  add(chunk: Blob): void
  /** Null when nothing was recorded. */
  finish(): Promise<TakeBytes | null>
}

interface TakeWriterEvents {
  /** The take has a place on the disk. */
  onBegun(takeId: string): void
  /** The disk takes no more. What it has is kept. */
  onFull(): void
}

/** The recorder delivers up to ten pieces a second; the disk is asked less often. */
const WRITE_EVERY_MS = 500

interface NewTake {
  filename: string
  mimeType: string
  kind: TakeKind
}

/** Writes a take to this device's disk while it is recorded, so that neither its length nor a crash matters. */
export function createTakeWriter(take: NewTake, events: TakeWriterEvents): TakeWriter {
  const { beginTake, addToTake, finishTake } = currentEditorShell() ?? {}
  return beginTake && addToTake && finishTake
    ? diskWriter({ beginTake, addToTake, finishTake }, take, events)
    : memoryWriter(take.mimeType)
}

function memoryWriter(type: string): TakeWriter {
  const chunks: Blob[] = []
  return {
    add: chunk => void chunks.push(chunk),
    finish: async () => (chunks.length > 0 ? { blob: new Blob(chunks, { type }) } : null),
  }
}

type DiskCalls = Pick<DesktopCallbacks, 'beginTake' | 'addToTake' | 'finishTake'>

function diskWriter(
  disk: DiskCalls,
  { filename, kind }: NewTake,
  { onBegun, onFull }: TakeWriterEvents,
): TakeWriter {
  let waiting: Blob[] = []
  let isFinishing = false
  let isFull = false
  let wake = () => {}

  const writing = (async () => {
    const start = await disk.beginTake(filename)
    if (!start.ok) throw new Error(reasonOf(start))
    onBegun(start.takeId)
    while (!isFull && (waiting.length > 0 || !isFinishing)) {
      if (waiting.length > 0) {
        const piece = new Blob(waiting)
        waiting = []
        isFull = !(await disk.addToTake(start.takeId, new Uint8Array(await piece.arrayBuffer())))
      }
      if (!isFinishing) await new Promise<void>(resolve => setTimeout((wake = resolve), WRITE_EVERY_MS))
    }
    if (isFull) onFull()
    return start.takeId
  })()
  writing.catch(onFull) // `finish` tells the reason

  return {
    add: chunk => void (isFull || waiting.push(chunk)),
    async finish() {
      isFinishing = true
      wake()
      const kept = await disk.finishTake(await writing, kind)
      return kept && { kept }
    },
  }
}

type Refusal = Exclude<Awaited<ReturnType<DiskCalls['beginTake']>>, { ok: true }>

const reasonOf = (refusal: Refusal) =>
  refusal.reason === 'disk-full'
    ? 'The disk is full. Free some space, then record again.'
    : `The recording can’t be written to this device: ${refusal.message}`
