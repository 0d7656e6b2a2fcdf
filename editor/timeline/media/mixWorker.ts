import { toMono } from '../../model/sound/toMono'

export interface DecodedPiece {
  channels: Float32Array<ArrayBuffer>[]
  /** Left out at its start. */
  leadSamples: number
}

/** Answers the pieces of a sound as one, mixed to one channel. */
addEventListener('message', ({ data: pieces }: MessageEvent<DecodedPiece[]>) => {
  const lengthOf = ({ channels, leadSamples }: DecodedPiece) => (channels[0]?.length ?? 0) - leadSamples
  const whole = new Float32Array(pieces.reduce((length, piece) => length + Math.max(0, lengthOf(piece)), 0))
  let at = 0
  for (const piece of pieces) {
    const length = lengthOf(piece)
    if (length <= 0) continue
    const heard = piece.channels.map(channel => channel.subarray(piece.leadSamples))
    whole.set(toMono(heard, length), at)
    at += length
  }
  postMessage(whole, { transfer: [whole.buffer] })
})
