import { type HtmlImage, htmlToContent } from 'docx/html'
import { imageSize } from 'image-size'
import { printablePicture } from '../../attachments/pictures.ts'
import type { ReadNamed } from '../document-writer.ts'
import { nameIn } from '../named-file.ts'
import { drawSvg } from './drawn-svg.ts'

/** By their addresses in the text. */
export async function readPictures(html: string, read: ReadNamed): Promise<ReadonlyMap<string, HtmlImage>> {
  const pictures = new Map<string, HtmlImage>()
  for (const address of addressesIn(html)) pictures.set(address, await pictureFor(await read(nameIn(address))))
  return pictures
}

/** Whoever asks for the pictures later knows best how they are written. */
function addressesIn(html: string): ReadonlySet<string> {
  const addresses = new Set<string>()
  htmlToContent((html.match(/<img\b[^>]*>/gi) ?? []).join(''), { images: (address) => void addresses.add(address) })
  return addresses
}

/** What can't be drawn stays as it is, and the writer says what is wrong with it. */
async function pictureFor(bytes: Uint8Array): Promise<HtmlImage> {
  try {
    if (imageSize(bytes).type === 'svg') return { data: bytes, fallback: await drawSvg(bytes) }
    return await printablePicture(bytes)
  } catch {
    return bytes
  }
}
