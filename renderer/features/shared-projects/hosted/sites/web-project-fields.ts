/*
 * Reads single values out of untyped JSON: each reader returns its value with a proper type or
 * throws an error that names the field. They build on each other, from ensure through readText and
 * its patterns up to readContentRef, which combines several.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'

/** A web project that the agent has built isn't described as it must be. Nothing of it is shown then. */
export class WebProjectError extends Error {
  override readonly name = 'WebProjectError'
}

/**
 * The assertion signature lets the compiler narrow the checked value in the code that follows.
 */
export function ensure(condition: unknown, message: string): asserts condition {
  if (!condition) throw new WebProjectError(message)
}

/** Reads a member that may be missing. */
export function ifPresent<Value>(value: unknown, read: (value: unknown) => Value): Value | undefined {
  // Null counts as missing too. Other values, even an empty string, go to the reader.
  return value === undefined || value === null ? undefined : read(value)
}

export function readObject(value: unknown, field: string): JsonObject {
  ensure(isJsonObject(value), `${field} must be an object`)
  return value
}

/**
 * The default form asks for at least one character, line breaks included. Other forms must be
 * anchored to cover the whole text.
 */
export function readText(value: unknown, field: string, form = /./s): string {
  ensure(typeof value === 'string' && form.test(value), `${field} is invalid`)
  return value
}

export function readWord<Word extends string>(value: unknown, field: string, words: readonly Word[]): Word {
  const word = words.find((known) => known === value)
  ensure(word !== undefined, `${field} has an unknown value`)
  return word
}

export function readHash(value: unknown, field: string): string {
  return readText(value, field, /^[0-9a-f]{64}$/)
}

/** Names the program that has built the site. */
export function readReleaseRef(value: unknown, field: string): string {
  return readText(value, field, /^[\x21-\x7e]{1,256}$/)
}

export function readDateTime(value: unknown, field: string): string {
  const text = readText(value, field, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,9})?(Z|[+-]\d\d:\d\d)$/)
  // The pattern alone would let month 13 through; parsing it gives NaN. The text itself is
  // returned unchanged.
  ensure(!Number.isNaN(Date.parse(text)), `${field} is invalid`)
  return text
}

export function readContentRef(value: unknown, field: string): ContentRef {
  const { content_id, media_type, byte_length, sha256 } = readObject(value, field)
  ensure(isRuntimeIdentifier(content_id), `${field}.content_id is invalid`)
  // Copies just these four members and drops others. The length stays a string, and '05' is
  // refused for its leading zero.
  return {
    content_id,
    media_type: readText(media_type, `${field}.media_type`, /^(?=.*\/)[\x20-\x7e]{1,255}$/),
    byte_length: readText(byte_length, `${field}.byte_length`, /^(0|[1-9]\d{0,18})$/),
    sha256: readHash(sha256, `${field}.sha256`),
  }
}
