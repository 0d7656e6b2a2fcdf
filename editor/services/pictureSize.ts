/** Width and height of a picture; both are 0 when this page can't read it. */
export async function pictureSize(address: string): Promise<{ width: number; height: number }> {
  const picture = new Image()
  await new Promise(settle => {
    picture.onload = picture.onerror = settle
    picture.src = address
  })
  return { width: picture.naturalWidth, height: picture.naturalHeight }
}
