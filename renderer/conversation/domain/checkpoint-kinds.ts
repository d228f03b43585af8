import { ConversationCheckpointError } from './errors.ts'
import type { JsonValue } from './snapshot.ts'

/**
 * Reads one value of a checkpoint, or refuses it at its place. Whoever reads a record leaves out what comes back as
 * undefined.
 */
export type Kind<Value> = (value: unknown, path: string) => Value

const MAX_JSON_DEPTH = 16

export const object: Kind<Readonly<Record<string, unknown>>> = (value, path) => {
  if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value as Record<string, unknown>
  return refuse(path, 'expected an object')
}

export const rawText: Kind<string> = (value, path) => {
  return typeof value === 'string' ? value : refuse(path, 'expected a string')
}

export const anyText: Kind<string> = (value, path) => rawText(value, path).trim()

export const text: Kind<string> = (value, path) => {
  return (typeof value === 'string' && value.trim()) || refuse(path, 'expected non-empty text')
}

/** A blank one counts as absent. */
export const optionalText: Kind<string | undefined> = (value, path) => optional(anyText)(value, path) || undefined

export const time: Kind<number> = (value, path) => {
  if (typeof value === 'number' && Number.isFinite(value) && value >= 0) return value
  return refuse(path, 'expected a non-negative number')
}

export const count: Kind<number> = (value, path) => {
  if (typeof value === 'number' && Number.isSafeInteger(value) && value >= 0) return value
  return refuse(path, 'expected a non-negative integer')
}

export const positiveCount: Kind<number> = (value, path) => {
  return count(value, path) || refuse(path, 'expected a positive integer')
}

export const flag: Kind<boolean> = (value, path) => {
  return typeof value === 'boolean' ? value : refuse(path, 'expected a boolean')
}

export const decimalText: Kind<string> = (value, path) => {
  const digits = text(value, path)
  return /^(0|[1-9][0-9]*)$/.test(digits) ? digits : refuse(path, 'expected unsigned integer text')
}

export const json: Kind<JsonValue> = (value, path) => canonicalizeCheckpointJson(value, path)

export const jsonObject: Kind<Readonly<Record<string, JsonValue>>> = (value, path) => {
  return object(json(value, path), path) as Record<string, JsonValue>
}

export function optional<Value>(kind: Kind<Value>): Kind<Value | undefined> {
  return (value, path) => (value === undefined ? undefined : kind(value, path))
}

export function oneOf<const Word extends string>(...words: readonly Word[]): Kind<Word> {
  return (value, path) => {
    return words.find((word) => word === value) ?? refuse(path, `expected one of ${words.join(', ')}`)
  }
}

export function list<Value>(kind: Kind<Value>): Kind<readonly Value[]> {
  return (value, path) => {
    if (!Array.isArray(value)) return refuse(path, 'expected an array')
    return value.map((element, index) => kind(element, `${path}[${index}]`))
  }
}

export const textList = list(text)

export function id<Identifier>(constructor: (text: string) => Identifier): Kind<Identifier> {
  return (value, path) => constructor(text(value, path))
}

/** Reads the fields in their order, and ignores others. What a record can be without may be left out here too. */
export function record<Fields extends object>(kinds: FieldKinds<Fields>): Kind<Fields> {
  const entries = Object.entries(kinds) as [string, Kind<unknown>][]
  return (value, path) => {
    const given = object(value, path)
    const fields = entries.map(([name, kind]) => [name, kind(given[name], `${path}.${name}`)] as const)
    return Object.fromEntries(fields.filter(([, field]) => field !== undefined)) as Fields
  }
}

type FieldKinds<Fields> = {
  [Name in keyof Fields as undefined extends Fields[Name] ? never : Name]: Kind<Fields[Name]>
} & {
  [Name in keyof Fields as undefined extends Fields[Name] ? Name : never]?: Kind<Fields[Name]>
}

/** The value with its keys in order, as plain JSON. */
export function canonicalizeCheckpointJson(value: unknown, path: string, depth = 0): JsonValue {
  if (depth > MAX_JSON_DEPTH) return refuse(path, 'JSON value exceeds maximum depth')
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value === 'number' && Number.isFinite(value)) return value
  if (Array.isArray(value)) {
    return value.map((element, index) => canonicalizeCheckpointJson(element, `${path}[${index}]`, depth + 1))
  }
  const members = object(value, path)
  const keys = Object.keys(members).toSorted()
  return Object.fromEntries(
    keys.map((key) => [key, canonicalizeCheckpointJson(members[key], `${path}.${key}`, depth + 1)]),
  )
}

export function refuse(path: string, detail: string): never {
  throw new ConversationCheckpointError(path, detail)
}
