import { plain, repeated, type ChunkContext } from './chunkContext'

/**
 * Where a picture covers what lies behind it. A matte is a picture of its own, white where the other is opaque, so
 * that whatever fades, moves or crosses a picture can be done to its matte in the same way.
 */

/** The alpha plane of a stream as a matte. */
export const MATTE_OF_ALPHA = 'scale=in_range=pc:out_range=tv,format=yuv420p'

/**
 * A matte as an alpha plane. From FFmpeg 7.1 on, a plane that says that it has full levels says so for the colours, too,
 * that it is merged with.
 */
export const ALPHA_OF_MATTE = 'scale=in_range=tv:out_range=pc,format=gray,setparams=range=unspecified'

/** The matte of an opaque picture, which may be smaller than the frame that it is fitted into. */
export function opaqueMatte(
  context: ChunkContext,
  { w, h }: { w: number; h: number },
  frames: number,
  fit: readonly string[] = [],
): string {
  const white = plain(context, 'white', w, h, 1)
  return context.graph.chain([], [white, ...fit, 'format=yuv420p', 'setsar=1', repeated(context, frames)])
}
