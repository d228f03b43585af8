import { utf8Length } from '@quillstead/types/utf8'
import { ensure } from './web-project-fields.ts'

const MAX_PATH_BYTES = 512
/** What tools keep for themselves is no part of a site. */
const RESERVED = new Set(['.git', '.quillstead'])

/** Gives the path back when it leads to the same file below any folder, and nowhere else. */
export function canonicalSafePath(value: unknown, field: string): string {
  const isRelative =
    typeof value === 'string' &&
    utf8Length(value) <= MAX_PATH_BYTES &&
    !/^\/|\/$|[\\\p{Cc}]/u.test(value) &&
    value === value.normalize('NFC')
  ensure(isRelative, `${field} is not a canonical relative path`)
  const isSafe = value.split('/').every((part) => !/^\.{0,2}$/.test(part) && !RESERVED.has(part.toLowerCase()))
  ensure(isSafe, `${field} is not a canonical safe path`)
  return value
}
