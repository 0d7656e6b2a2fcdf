/**
 * Hands a picture to `read`, to be drawn on a canvas. Browsers work it out beside the page, which a photo of 48
 * megapixels would hold up for a second; only drawings have to go through an element.
 */
export async function readPicture<Result>(
  file: Blob,
  read: (picture: CanvasImageSource, width: number, height: number) => Result | Promise<Result>,
  options?: ImageBitmapOptions,
): Promise<Result> {
  if (file.type.startsWith('image/svg')) {
    const drawing = await drawingOf(file)
    return read(drawing, drawing.width, drawing.height)
  }
  const picture = await createImageBitmap(file, options)
  try {
    return await read(picture, picture.width, picture.height)
  } finally {
    picture.close()
  }
}

async function drawingOf(file: Blob): Promise<HTMLImageElement> {
  const url = URL.createObjectURL(file)
  try {
    const drawing = new Image()
    drawing.src = url
    await drawing.decode()
    return drawing
  } finally {
    URL.revokeObjectURL(url)
  }
}
