/**
 * How the fields of events are read. They come in the JSON form of the protocol, in which zeros, empty texts and false
 * are left out, identifiers may be wrapped, and enumerations are names such as "MESSAGE_ROLE_USER". No reader fails: what
 * doesn't fit gives nothing, and whoever needs the field decides what follows.
 */
import type { ProductParticipant } from '@quillstead/types/conversations'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { textOrEmpty, trimmedText } from '@quillstead/types/untested-values'

/** For fields that are left out when they are empty. */
export function someTextOf(value: unknown): string | undefined {
  return textOrEmpty(value) || undefined
}

export function identifierOf(value: unknown): string | undefined {
  return trimmedText(isJsonObject(value) ? value.value : value) || undefined
}

export function membersOrUndefined(value: unknown): JsonObject | undefined {
  return isJsonObject(value) ? value : undefined
}

/** A number that may be too large for a number. */
export function decimalOf(value: unknown): string | undefined {
  const text = typeof value === 'number' && Number.isSafeInteger(value) ? String(value) : trimmedText(value)
  return /^\d+$/.test(text) ? text : undefined
}

/** Attempts count from 1. */
export function attemptNumberOf(value: unknown): number | undefined {
  const number = Number(decimalOf(value))
  return Number.isSafeInteger(number) && number > 0 ? number : undefined
}

/** In the form that all other times have. */
export function timestampOf(value: unknown): string | undefined {
  const time = Date.parse(textOrEmpty(value))
  return Number.isNaN(time) ? undefined : new Date(time).toISOString()
}

/** The name of an enumeration's value. Names are told by their endings. */
export function enumWordOf(value: unknown): string {
  return trimmedText(value)
}

export function contentRefOf(value: unknown): ContentRef | undefined {
  if (!isJsonObject(value)) return undefined
  const content_id = identifierOf(value.content_id)
  const media_type = trimmedText(value.media_type)
  // The length of an empty content is left out.
  const byte_length = value.byte_length === undefined ? '0' : decimalOf(value.byte_length)
  const sha256 = digestOf(value.sha256)
  return content_id && media_type && byte_length && sha256 ? { content_id, media_type, byte_length, sha256 } : undefined
}

export function participantKindOf(value: unknown): ProductParticipant['kind'] | undefined {
  const name = String(value).trim().toUpperCase()
  const kind = PARTICIPANT_KINDS.find(([number, word]) => name === number || name === word || name.endsWith(`_${word}`))
  return kind?.[2]
}

const PARTICIPANT_KINDS = [
  ['1', 'USER', 'user'],
  ['2', 'AGENT', 'agent'],
  ['3', 'SERVICE', 'service'],
] as const

/** 32 bytes, in hexadecimal digits or in base64. */
function digestOf(value: unknown): string | undefined {
  const text = identifierOf(value) ?? ''
  if (/^[0-9a-f]{64}$/i.test(text)) return text.toLowerCase()
  if (!/^[A-Za-z0-9+/]{43}=?$/.test(text)) return undefined
  return Array.from(atob(text), (character) => character.charCodeAt(0).toString(16).padStart(2, '0')).join('')
}
