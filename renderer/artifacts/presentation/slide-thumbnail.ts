/** Twice as wide as the rail shows it, for fine screens. */
const WIDTH = 256

/** A `data:` address of the slide in small. Every picture that shows is kept unpacked, and a whole slide has 6 MB then. */
export async function drawSlideThumbnail(slide: Blob): Promise<string> {
  const picture = await createImageBitmap(slide, { resizeWidth: WIDTH, resizeQuality: 'high' })
  try {
    const canvas = document.createElement('canvas')
    canvas.width = picture.width
    canvas.height = picture.height
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Pictures cannot be drawn here')
    context.drawImage(picture, 0, 0)
    return canvas.toDataURL('image/webp', 0.9)
  } finally {
    picture.close()
  }
}
