import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ToolCallView } from '../types/calls.ts'

/** Whoever walks through a result stops here. Results can be so deep that a walk would exhaust the stack. */
export const MAX_DEPTH = 32

const MAX_PAYLOAD = 1024 * 1024

/** The object, also when it comes as JSON. */
export function parseRecordText(value: unknown): JsonObject | undefined {
  const parsed = typeof value === 'string' && value.trimStart().startsWith('{') ? parseJsonText(value).value : value
  return isJsonObject(parsed) ? parsed : undefined
}

type ParsedJson = { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly value?: never }

/** Only objects and lists count as JSON. */
export function parseJsonText(text: string): ParsedJson {
  if (!/^\s*[{[]/.test(text)) return { ok: false }
  if (latest?.text !== text) latest = { text, parsed: parse(text) }
  return latest.parsed
}

/** One family of tools after the other reads the same result. */
let latest: { text: string; parsed: ParsedJson } | undefined

function parse(text: string): ParsedJson {
  try {
    return { ok: true, value: JSON.parse(text) }
  } catch {
    return { ok: false }
  }
}

/** What a text holds when it is JSON; anything else as it is. */
export function parseJsonLoose(value: unknown): unknown {
  const parsed = typeof value === 'string' ? parseJsonText(value) : undefined
  return parsed?.ok ? parsed.value : value
}

interface ToolResultValue {
  readonly hasValue: boolean
  readonly value?: unknown
}

/** What a call has answered. Null and an empty text are no answer. */
export function toolResultValue({ result, resultText }: Pick<ToolCallView, 'result' | 'resultText'>): ToolResultValue {
  if (result !== undefined && result !== null && result !== '') return { hasValue: true, value: result }
  const text = resultText?.trim()
  return text ? { hasValue: true, value: parseJsonLoose(text) } : { hasValue: false }
}

/** What a call has answered, as an object; empty when it is none. */
export function payloadRecord(value: unknown): JsonObject {
  const isTooLong = typeof value === 'string' && value.length > MAX_PAYLOAD
  return (isTooLong ? undefined : parseRecordText(value)) ?? {}
}

/** The object that matters in an answer, which may be wrapped. */
export function parseToolResultPayload(value: unknown): JsonObject {
  const record = payloadRecord(value)
  if (isJsonObject(record.result)) return record.result
  return isJsonObject(record.data) && isJsonObject(record.data.result) ? record.data.result : record
}

/** The same, or the object under its `data`. */
export function payloadData(value: unknown): JsonObject {
  const payload = parseToolResultPayload(value)
  if (payload.data === undefined || payload.data === null) return payload
  return parseRecordText(payload.data) ?? {}
}

/** The object under `result`, and what is under `data` there, as far as there are such. */
export function innermostRecord(value: unknown): JsonObject | undefined {
  const record = parseRecordText(value)
  const inner = isJsonObject(record?.result) ? record.result : record
  return isJsonObject(inner?.data) ? inner.data : inner
}

/** A text as it is, anything else as JSON. */
export function jsonDisplayText(value: unknown): string {
  return typeof value === 'string' ? value : prettyJson(value)
}

/** Indented, with "…" for what lies too deep to be read. */
export function prettyJson(value: unknown): string {
  if (value === undefined || value === null || value === '') return ''
  return JSON.stringify(withinDepth(value, MAX_DEPTH), null, 2) ?? ''
}

/** Whether blanks and line breaks in it mean something. */
export function looksStructured(text: string): boolean {
  return text.includes('\n') || /^\s*[{[]/.test(text)
}

function withinDepth(value: unknown, depth: number): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (depth === 0) return '…'
  if (Array.isArray(value)) return value.map((item) => withinDepth(item, depth - 1))
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, withinDepth(item, depth - 1)]))
}
