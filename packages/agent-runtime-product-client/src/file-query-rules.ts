import { isJsonObject } from '@quillstead/types/json-object'
import { utf8Length } from '@quillstead/types/utf8'

/** The rules for the values of file queries. What breaks one is refused as a whole, always with the same error. */
export class FileQueryProtocolError extends Error {
  override readonly name = 'FileQueryProtocolError'

  constructor() {
    super('File query response identity or shape is invalid')
  }
}

export function ensure(condition: boolean): asserts condition {
  if (!condition) throw new FileQueryProtocolError()
}

/** The members of a record that comes from outside, before anything is known about them. */
export function membersOf<Type extends object>(value: unknown): { [Member in keyof Type]?: unknown } {
  ensure(isJsonObject(value))
  return value
}

export function listOf(value: unknown, minLength: number, maxLength: number): readonly unknown[] {
  ensure(Array.isArray(value) && value.length >= minLength && value.length <= maxLength)
  return value
}

/** An absent member counts as null. */
export function isNullOr(rule: (value: unknown) => boolean, value: unknown): boolean {
  return value == null || rule(value)
}

/** A text that is not empty and has no control characters. */
export function isText(value: unknown, maxBytes: number): value is string {
  return typeof value === 'string' && value !== '' && !hasControls(value) && utf8Length(value) <= maxBytes
}

const MAX_PATH_BYTES = 4096

export function isPath(value: unknown): value is string {
  return isText(value, MAX_PATH_BYTES) && staysInside(value)
}

/** Whether a path leads from a folder to something below it, on every system alike. */
export function staysInside(path: string): boolean {
  const isPlain = (part: string) => part !== '' && part !== '.' && part !== '..'
  return !path.includes('\\') && !hasControls(path) && path.split('/').every(isPlain)
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

function hasControls(text: string): boolean {
  // oxlint-disable-next-line no-control-regex
  return /[\u0000-\u001f\u007f]/.test(text)
}
