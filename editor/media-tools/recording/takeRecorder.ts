import type { TakeKind } from '../../../bridge/recording'
import { placeKey } from '../../services/project/keptKeys'
import { asItCame, rememberTake, type SettleTake } from '../../services/project/unfinishedTakes'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { RecordedMedia } from './recordedMedia'
import { createTakeWriter } from './takeWriter'

const SLICE_MS = 100
const SHORTEST_MS = 200
/** The recorder hands a film out from one whole picture to the next: a crash costs no more than this. */
const WHOLE_PICTURE_EVERY_MS = 1000

/** The first that the browser can record is used. */
const TYPES: Record<TakeKind, string[]> = {
  audio: ['audio/mp4', 'audio/webm;codecs=opus', 'audio/webm'],
  video: [
    'video/mp4;codecs=avc3,mp4a.40.2',
    'video/mp4;codecs=avc3,opus',
    'video/mp4;codecs=avc1,mp4a.40.2',
    'video/mp4;codecs=avc1,opus',
    'video/mp4',
    'video/webm;codecs=vp9,opus',
    'video/webm;codecs=vp8,opus',
    'video/webm',
  ],
}

export const canRecordTakes = (): boolean => typeof MediaRecorder === 'function'

function pickRecorderMimeType(kind: TakeKind): string {
  const isSupported = (type: string) => canRecordTakes() && MediaRecorder.isTypeSupported(type)
  return TYPES[kind].find(isSupported) ?? `${kind}/webm`
}

interface TakeRequest {
  kind: TakeKind
  /** Begins the file's name. */
  fileStem: string
  /** The workspace that the take belongs to. */
  orgId: string
  /** The voice block that it is spoken for. */
  voiceClipId?: string
  /** In place of the first type that the browser can record. */
  type?: string
}

export interface RunningTake {
  /** The first pictures or sounds are encoded. */
  begun: Promise<void>
  /** The recording has ended: by `stop`, with its last track, or because the disk is full. */
  ended: Promise<unknown>
  /** The whole take, once it is written. */
  finished: Promise<RecordedMedia>
  stop(): void
}

export function recordTake(
  stream: MediaStream,
  { kind, fileStem, orgId, voiceClipId, type = pickRecorderMimeType(kind) }: TakeRequest,
): RunningTake {
  const recorder = recorderFor(stream, type)
  const hasAudio = stream.getAudioTracks().length > 0
  const mimeType = recorder.mimeType || `${kind}/webm`
  const filename = `${fileStem}-recording.${extensionOf(mimeType, kind)}`
  const stop = () => {
    if (recorder.state !== 'inactive') recorder.stop()
  }

  const { open, vaultKey } = useEditorSession()
  const project = open.value ? vaultKey() : placeKey(orgId)
  let settle: SettleTake = () => {}
  let flaw = ''
  const writer = createTakeWriter(
    { filename, mimeType, kind },
    {
      onBegun: takeId =>
        (settle = rememberTake({ takeId, orgId, project, mimeType, kind, hasAudio, voiceClipId })),
      onFull: () => {
        flaw = 'The disk is full.'
        stop()
      },
    },
  )
  const startedAtMs = performance.now()
  const begun = new Promise<void>(resolve => {
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size === 0) return
      writer.add(data)
      resolve()
    })
  })
  const ended = new Promise<number>(resolve => {
    recorder.addEventListener('stop', () => resolve(performance.now() - startedAtMs))
  })
  const finished = ended.then(async (lengthMs): Promise<RecordedMedia> => {
    const bytes = await writer.finish()
    if (!bytes) {
      settle('unwanted')
      throw new Error('Nothing was recorded: no picture or sound came from the device.')
    }
    return {
      bytes,
      objectUrl: 'kept' in bytes ? bytes.kept.file.url : URL.createObjectURL(bytes.blob),
      ...('kept' in bytes ? asItCame(mimeType, bytes.kept) : { mimeType, kind }),
      // Encoders begin late on a busy machine; the file knows best.
      durationMs: Math.max(SHORTEST_MS, ('kept' in bytes && bytes.kept.durationMs) || Math.round(lengthMs)),
      filename,
      hasAudio,
      flaw,
      settle,
    }
  })
  recorder.start(SLICE_MS)
  return {
    begun,
    ended,
    finished,
    stop,
  }
}

/** Left to itself the browser records a face in a quarter of this, and it shows. */
const BITS_PER_PIXEL = 0.12

function pictureBitsPerSecond(stream: MediaStream): number | undefined {
  const { width, height, frameRate = 30 } = stream.getVideoTracks()[0]?.getSettings() ?? {}
  return width && height ? Math.round(width * height * frameRate * BITS_PER_PIXEL) : undefined
}

/** The compiler's table of the browser lacks the newer option. */
interface RecorderOptions extends MediaRecorderOptions {
  videoKeyFrameIntervalDuration: number
}

function recorderFor(stream: MediaStream, mimeType: string): MediaRecorder {
  const options: RecorderOptions = {
    videoKeyFrameIntervalDuration: WHOLE_PICTURE_EVERY_MS,
    videoBitsPerSecond: pictureBitsPerSecond(stream),
  }
  try {
    return new MediaRecorder(stream, { ...options, mimeType })
  } catch {
    return new MediaRecorder(stream, options)
  }
}

function extensionOf(mimeType: string, kind: TakeKind): string {
  if (!mimeType.includes('mp4')) return 'webm'
  return kind === 'audio' ? 'm4a' : 'mp4'
}
