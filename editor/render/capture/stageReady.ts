import { isHidden } from './stageBoxes'

/** Whether the stage shows the frame of a time, with every film that is seen at its place and every photo loaded. */
export function stageReady(stage: HTMLElement, atMs?: number): boolean {
  const { frameMs } = stage.dataset
  if (atMs !== undefined && frameMs !== undefined && Number(frameMs) !== Math.round(atMs)) return false
  const photos = [...stage.querySelectorAll('img')]
  // Before a photo comes a blurred one, or none.
  const isLoaded = (photo: HTMLImageElement) => photo.complete && photo.ariaBusy !== 'true'
  if (!photos.every(photo => isLoaded(photo) || photo.offsetParent === null || isHidden(photo))) return false
  return [...stage.querySelectorAll('video')].every(video => {
    const isIdle = !video.currentSrc || video.networkState === video.NETWORK_NO_SOURCE
    if (isIdle || video.offsetParent === null || isHidden(video)) return true
    return !video.seeking && video.readyState >= video.HAVE_CURRENT_DATA
  })
}
