import { openOfficeParts, type OfficeParts } from '@quillstead/office-package/office-parts'
import { PackageError } from '@quillstead/office-package/package-error'
import { parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { FormatFailure, type FormatFailureReason } from './format-failure.ts'

const MEBIBYTE = 1024 * 1024
const LIMITS = { maxFiles: 10_000, maxBytes: 256 * MEBIBYTE, maxFileBytes: 64 * MEBIBYTE }

const REASONS: Record<PackageError['code'], FormatFailureReason> = {
  too_large: 'tooLarge',
  unreadable: 'damaged',
  protected: 'protected',
  older_format: 'olderFormat',
}

/** Opens an office document, or those parts of it that are wanted. */
export function openOfficeFile(bytes: Uint8Array, isWanted?: (path: string) => boolean): OfficeParts {
  try {
    return openOfficeParts(bytes, isWanted, LIMITS)
  } catch (error) {
    throw error instanceof PackageError ? new FormatFailure(REASONS[error.code]) : error
  }
}

export function parsePart(part: Uint8Array, label: string): XmlElement {
  return readPart(label, () => parseXml(part))
}

/** The label names the part to the user when it can't be read. */
export function readPart<Result>(label: string, read: () => Result): Result {
  try {
    return read()
  } catch (error) {
    throw error instanceof PackageError ? new FormatFailure('xmlParseFailed', { label }) : error
  }
}

/** The id by which an element names another part. */
export function referenceOf({ attributes }: XmlElement, name: 'id' | 'embed' | 'dm' = 'id'): string {
  const prefixed = attributes[`r:${name}`]
  return prefixed ?? Object.entries(attributes).find(([key]) => key.endsWith(`:${name}`))?.[1] ?? ''
}

/** Parts that are numbered by their names, in that order. */
export function numberedParts({ paths }: OfficeParts, pattern: RegExp): string[] {
  const numberOf = (path: string) => Number(pattern.exec(path)?.[1])
  return paths.filter((path) => pattern.test(path)).toSorted((one, other) => numberOf(one) - numberOf(other))
}

const PICTURE_TYPES: Partial<Record<string, string>> = {
  bmp: 'image/bmp',
  gif: 'image/gif',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  png: 'image/png',
  svg: 'image/svg+xml',
  webp: 'image/webp',
}

/** Undefined for what the page can't draw. */
export function pictureTypeOf(path: string): string | undefined {
  return PICTURE_TYPES[path.slice(path.lastIndexOf('.') + 1).toLowerCase()]
}
