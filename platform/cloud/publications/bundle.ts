/** A piece of a copy that can be shown by itself. */
export interface SharedContent {
  mediaType: string
  offset: number
  length: number
}

const PREFIX_BYTES = 10

/**
 * What an agent's artifact consists of. It arrives as one file: "QSAP1" with a line feed, the length of the header in
 * four bytes, the header, then the contents in the header's order. Null for anything else. The header holds names of
 * things that are nobody else's business, so it is never shown.
 */
export function readBundle(beginning: Uint8Array, size: number): SharedContent[] | null {
  const bytes = Buffer.from(beginning.buffer, beginning.byteOffset, beginning.byteLength)
  if (bytes.length < PREFIX_BYTES || bytes.toString('latin1', 0, 6) !== 'QSAP1\n') return null
  let offset = PREFIX_BYTES + bytes.readUInt32BE(6)
  const contents = readHeader(bytes.toString('utf8', PREFIX_BYTES, offset)).map((reference) => {
    const length = Number(reference?.byte_length)
    const content = { mediaType: String(reference?.media_type), offset, length }
    offset += length
    return content
  })
  const areWhole = contents.length > 0 && contents.every(({ length }) => length >= 0)
  return areWhole && offset === size ? contents : null
}

type ContentReference = { media_type?: unknown; byte_length?: unknown } | null

function readHeader(text: string): ContentReference[] {
  try {
    const { contents } = JSON.parse(text) as { contents?: unknown }
    return Array.isArray(contents) ? contents : []
  } catch {
    return []
  }
}
