/**
 * Without it colours lose up to two levels on their way, in each version of FFmpeg others; and 7.1 leaves up to 14
 * columns at the right edge black.
 */
export const EXACT = 'flags=bicubic+accurate_rnd+full_chroma_int'

const fromVideo = `scale=in_color_matrix=bt709:in_range=tv:${EXACT}`
const toVideo = `scale=out_color_matrix=bt709:out_range=tv:${EXACT}`

/**
 * Between its stages a graph carries pictures as 4:2:0 in BT.709 with video levels, as the encoder takes them.
 * The matrix is named each time, since FFmpeg would otherwise assume the one of standard definition.
 */
export const TO_RGB = `${fromVideo},format=gbrp`
export const TO_YUV = `${toVideo},format=yuv420p`

/** The same with transparency. */
export const TO_RGBA = `${fromVideo},format=gbrap`
export const FROM_RGBA = `${toVideo},format=yuva420p`

/** Has the colours of an RGB picture count by how opaque they are, so that they can be mixed, blurred or moved. */
export const WEIGHED = 'premultiply=inplace=1'
export const UNWEIGHED = 'unpremultiply=inplace=1'

/**
 * The same for colours that got their transparency back after they had been weighed. FFmpeg 8.1 keeps note of that,
 * takes them for others and would weigh them once more; a filter that weighs none of their planes tells it better.
 */
export const MERGED_UNWEIGHED = `premultiply=inplace=1:planes=0,${UNWEIGHED}`
