import { createHash } from 'node:crypto'
import { shownToModels } from '../../files/kept-picture.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { isText, readWholeFile } from '../../files/text-file.ts'
import type { ToolPicture } from '../../tool-contract/tool.ts'
import type { Place } from '../../tool-contract/workplace.ts'

/** What a tool says of a picture that it has found. */
export interface FoundPicture extends FileVersion {
  path: string
  media_type: string
  byte_length: number
}

/** Another file may take its place. */
export interface FileVersion {
  sha256: string
  /** Where it lies, without links. */
  file: string
}

/** Nothing for any other file. */
export function findPicture(bytes: Buffer, place: Place): FoundPicture | null {
  const mediaType = pictureTypeOf(bytes)
  if (mediaType === null) return null
  return { path: place.shown, media_type: mediaType, byte_length: bytes.length, ...versionOf(bytes, place) }
}

/** The name doesn't count: providers refuse a picture that isn't what it is said to be. */
export function pictureTypeOf(bytes: Buffer): string | null {
  const signature = SIGNATURES.find(({ at, says }) => bytes.toString('latin1', at, at + says.length) === says)
  return signature && !isText(bytes) ? signature.type : null
}

export async function readPicture(found: FoundPicture, texts: KeptTexts): Promise<ToolPicture[]> {
  const bytes = await readVersion(found)
  return bytes ? shownToModels(bytes, texts) : []
}

export function versionOf(bytes: Uint8Array, { real: file }: Place): FileVersion {
  return { sha256: digest(bytes), file }
}

/** Null when it has become another file since. */
export async function readVersion({ file, sha256 }: FileVersion): Promise<Buffer | null> {
  const { bytes } = await readWholeFile({ real: file, shown: file })
  return digest(bytes) === sha256 ? bytes : null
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
