interface PictureInPicture {
  requestWindow(size: { width: number; height: number }): Promise<Window>
}

/** Opens a small window that stays above all others; undefined where the browser has none. */
export const pictureInPicture = (): PictureInPicture | undefined =>
  (window as { documentPictureInPicture?: PictureInPicture }).documentPictureInPicture
