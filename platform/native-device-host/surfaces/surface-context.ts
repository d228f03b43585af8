/*
 * Turns untyped payloads into surface contexts, conversation ids and activation requests, copying
 * named fields only, so whatever else a payload holds is dropped. The version, the kind of a
 * surface and the required ids are strict: a bad one throws an error that names the field.
 * Descriptive texts are lenient and are cut, emptied or left out instead.
 */
import {
  PRODUCT_SURFACE_CONTEXT_VERSION,
  type ProductSurfaceActivation,
  type ProductSurfaceContext,
} from '@quillstead/types/device-surfaces'
import { DeviceHostError } from '../errors.ts'

/** Titles and addresses come from foreign pages and may be of any length. */
const MAX_TEXT = 4096
const MAX_ID = 256

export function parseSurfaceContext(payload: unknown): ProductSurfaceContext {
  // A payload or context that is null or no object becomes an empty record here, so it is refused
  // by the version check below and not by a TypeError.
  const given = record(record(payload).context)
  if (given.schemaVersion !== PRODUCT_SURFACE_CONTEXT_VERSION) throw invalid('schemaVersion')
  const surface = {
    schemaVersion: PRODUCT_SURFACE_CONTEXT_VERSION,
    conversationId: id(given, 'conversationId'),
    publicationId: id(given, 'publicationId'),
    surfaceInstanceId: id(given, 'surfaceInstanceId'),
    visible: given.visible === true,
  } as const
  switch (given.kind) {
    case 'browser':
      return {
        ...surface,
        kind: 'browser',
        browserSessionId: id(given, 'browserSessionId'),
        ...optionalTexts(given, ['activeTabId', 'url', 'title']),
      }
    case 'terminal':
      return {
        ...surface,
        kind: 'terminal',
        terminalSessionId: id(given, 'terminalSessionId'),
        title: shortText(given.title),
        cwd: shortText(given.cwd),
        state: shortText(given.state),
        hasUnsubmittedInput: given.hasUnsubmittedInput === true,
      }
    default:
      throw invalid('kind')
  }
}

export function parseConversationId(payload: unknown): string {
  return id(record(payload), 'conversationId')
}

export function parseActivationRequest(payload: unknown): ProductSurfaceActivation {
  const given = record(payload)
  // The kind is fixed, whatever the payload says. A runId or toolCallId that is absent, empty or
  // no string first becomes an empty text and then null.
  return {
    kind: 'browser',
    requestId: id(given, 'requestId'),
    conversationId: id(given, 'conversationId'),
    runId: shortText(given.runId) || null,
    toolCallId: shortText(given.toolCallId) || null,
  }
}

function record(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? { ...value } : {}
}

function id(source: Record<string, unknown>, key: string): string {
  const value = source[key]
  // The length counts after trimming. An id that is too long is refused, not cut, since two ids
  // with the same first 256 characters would otherwise become one.
  const trimmed = typeof value === 'string' ? value.trim() : ''
  if (!trimmed || trimmed.length > MAX_ID) throw invalid(key)
  return trimmed
}

function shortText(value: unknown): string {
  return typeof value === 'string' ? value.slice(0, MAX_TEXT) : ''
}

function optionalTexts<Key extends string>(source: Record<string, unknown>, keys: Key[]): Partial<Record<Key, string>> {
  const texts: Partial<Record<Key, string>> = {}
  // A key without a string is left out entirely, while an empty string stays.
  for (const key of keys) if (typeof source[key] === 'string') texts[key] = shortText(source[key])
  return texts
}

function invalid(field: string): DeviceHostError {
  return new DeviceHostError('INVALID_PRODUCT_SURFACE', `The product surface's ${field} is missing or invalid`)
}
