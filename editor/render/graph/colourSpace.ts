/**
 * Between its stages a graph carries pictures as 4:2:0 in BT.709 with video levels, as the encoder takes them.
 * The matrix is named each time, since FFmpeg would otherwise assume the one of standard definition.
 */
export const TO_RGB = 'scale=in_color_matrix=bt709:in_range=tv,format=gbrp'
export const TO_YUV = 'scale=out_color_matrix=bt709:out_range=tv,format=yuv420p'

/** The same with transparency. */
export const TO_RGBA = 'scale=in_color_matrix=bt709:in_range=tv,format=gbrap'
export const FROM_RGBA = 'scale=out_color_matrix=bt709:out_range=tv,format=yuva420p'
