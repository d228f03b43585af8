const SIDE = 256

/**
 * The middle of a picture, small enough to be kept with the account: a `data:` address of some 15 kB. What a photo
 * tells about where it was taken is lost on the way.
 */
export async function drawAvatarPicture(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file)
  try {
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = SIDE
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Pictures cannot be drawn here')
    const { width, height } = picture
    const side = Math.min(width, height)
    context.imageSmoothingQuality = 'high'
    context.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE)
    return canvas.toDataURL('image/webp', 0.85)
  } finally {
    picture.close()
  }
}
