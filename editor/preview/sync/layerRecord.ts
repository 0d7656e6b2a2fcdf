/*
 * Provides the blank record that composing a layer starts from, with both media roles hidden.
 */
import { NO_PLACEHOLDER } from '../looks/placeholders'
import type { MediaRole, PreviewLayer } from '../stageContract'

/**
 * A function rather than a constant, so the two roles never share a style object.
 */
const hiddenRole = (): MediaRole => ({
  style: { opacity: '0' },
  shotStyle: {},
  atmos: null,
  flashOpacity: 0,
  imageUrl: null,
  video: null,
})

/** A layer that shows nothing. */
export function emptyLayer(trackId: string, z: number, isMain: boolean): PreviewLayer {
  // The fields for broken files, pending media and open slots come from the placeholder constant.
  return {
    track: { id: trackId },
    clipId: null,
    z,
    active: false,
    selected: false,
    isMain,
    boxStyle: {},
    photoSide: 0,
    maskStyle: {},
    fxStyle: {},
    fxMarkup: '',
    shape: null,
    fxData: undefined,
    animate: null,
    animateEmpty: false,
    roleA: hiddenRole(),
    roleB: hiddenRole(),
    veilStyle: null,
    pixelPct: 0,
    unplayable: null,
    ...NO_PLACEHOLDER,
  }
}
