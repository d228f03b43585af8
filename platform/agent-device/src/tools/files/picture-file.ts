import { createHash } from 'node:crypto'
import { shownToModels } from '../../files/kept-picture.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { isText, readWholeFile } from '../../files/text-file.ts'
import type { ToolPicture } from '../../tool-contract/tool.ts'
import type { Place } from '../../tool-contract/workplace.ts'

/** What a tool says of a picture that it has found. */
export interface FoundPicture {
  path: string
  media_type: string
  byte_length: number
  sha256: string
  /** Where it lies, without links. */
  file: string
}

/** Nothing for any other file. */
export function findPicture(bytes: Buffer, { real, shown }: Place): FoundPicture | null {
  const mediaType = pictureTypeOf(bytes)
  if (mediaType === null) return null
  return { path: shown, media_type: mediaType, byte_length: bytes.length, sha256: digest(bytes), file: real }
}

/** The name doesn't count: providers refuse a picture that isn't what it is said to be. */
export function pictureTypeOf(bytes: Buffer): string | null {
  const signature = SIGNATURES.find(({ at, says }) => bytes.toString('latin1', at, at + says.length) === says)
  return signature && !isText(bytes) ? signature.type : null
}

/** Only the very picture that was found: another file may have taken its place since. */
export async function readPicture(found: FoundPicture, texts: KeptTexts): Promise<ToolPicture[]> {
  const { file, path, sha256 } = found
  const { bytes } = await readWholeFile({ real: file, shown: path })
  return digest(bytes) === sha256 ? shownToModels(bytes, texts) : []
}

const SIGNATURES = [
  { type: 'image/png', at: 0, says: '\x89PNG\r\n\x1a\n' },
  { type: 'image/jpeg', at: 0, says: '\xff\xd8\xff' },
  { type: 'image/gif', at: 0, says: 'GIF8' },
  { type: 'image/webp', at: 8, says: 'WEBP' },
]

function digest(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}
