/** A stretch of an MP3 that is decoded by itself. */
export interface Mp3Piece {
  bytes: ArrayBuffer
  /** Sound at its start that belongs to the piece before; it only readies the decoder. */
  leadS: number
}

/** Some ten seconds. Of 49 frames the samples are a whole number also at the even rates of analysis. */
const PIECE_FRAMES = 8 * 49
/** Frames borrow space from earlier ones, at low bit rates from up to nine. */
const LEAD_FRAMES = 10
/** Old tags at the end, or half a frame. */
const MAX_REST_BYTES = 4096

/** In kbit/s. */
const BIT_RATES = {
  1: [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  2: [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
}
const SAMPLE_RATES = [44_100, 48_000, 32_000]

/** Cuts between frames, so that the pieces' sounds join without a gap; null for anything but a plain MP3. */
export function mp3Pieces(file: ArrayBuffer): Mp3Piece[] | null {
  const bytes = new Uint8Array(file)
  const starts: number[] = []
  let at = afterTag(bytes)
  let frameS = 0
  for (let frame = frameAt(bytes, at); frame; frame = frameAt(bytes, at)) {
    if (frameS && frame.seconds !== frameS) return null
    frameS = frame.seconds
    starts.push(at)
    at += frame.length
  }
  if (starts.length === 0 || bytes.length - at > MAX_REST_BYTES) return null

  const pieces: Mp3Piece[] = []
  for (let first = 0; first < starts.length; first += PIECE_FRAMES) {
    const lead = first > 0 ? LEAD_FRAMES : 0
    pieces.push({
      bytes: file.slice(first > 0 ? starts[first - lead] : 0, starts[first + PIECE_FRAMES]),
      leadS: lead * frameS,
    })
  }
  return pieces
}

/** Title and cover come first, with their length in four times seven bits. */
function afterTag(bytes: Uint8Array): number {
  if (String.fromCharCode(...bytes.subarray(0, 3)) !== 'ID3') return 0
  return bytes.subarray(6, 10).reduce((length, byte) => length * 128 + byte, 0) + 10
}

function frameAt(bytes: Uint8Array, at: number): { length: number; seconds: number } | null {
  const kind = bytes[at + 1] ?? 0
  const rates = bytes[at + 2] ?? 0
  const version = (kind >> 3) & 3 // 3 is MPEG 1, 2 is MPEG 2, 0 is MPEG 2.5
  const isLayer3 = ((kind >> 1) & 3) === 1
  if (bytes[at] !== 0xff || kind < 0xe0 || version === 1 || !isLayer3) return null
  const bitRate = BIT_RATES[version === 3 ? 1 : 2][rates >> 4]
  const fullRate = SAMPLE_RATES[(rates >> 2) & 3]
  if (!bitRate || !fullRate) return null
  const sampleRate = fullRate / { 3: 1, 2: 2, 0: 4 }[version as 0 | 2 | 3]
  const samples = version === 3 ? 1152 : 576
  const padding = (rates >> 1) & 1
  return {
    length: Math.floor((samples * 125 * bitRate) / sampleRate) + padding,
    seconds: samples / sampleRate,
  }
}
