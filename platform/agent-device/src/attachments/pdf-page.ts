import { extractImages, getDocumentProxy } from 'unpdf'
import { drawPage, type Picture } from './pictures.ts'

/** A page of a scanned PDF, for models that see. Fails with a sentence that the user and the model may read. */
export async function pdfPage(bytes: Uint8Array, number: number): Promise<Picture> {
  const document = await getDocumentProxy(bytes, {
    verbosity: 0,
    isOffscreenCanvasSupported: false,
    isImageDecoderSupported: false,
  })
  const images = await extractImages(document, number, { format: 'png' })
  if (images.length === 0) throw new Error('Nothing on this page can be shown.')
  const { view, rotate } = await document.getPage(number)
  const [left, bottom, right, top] = view as [number, number, number, number]
  const pictures = images.map(({ data, bounds: { x, y, width, height } }) => ({
    png: data as Uint8Array,
    place: { x: x - left, y: top - y - height, width, height },
  }))
  return drawPage(pictures, { width: right - left, height: top - bottom, turned: rotate })
}
