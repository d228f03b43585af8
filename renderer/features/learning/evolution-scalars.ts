/*
 * Tests untyped values one at a time and returns them with a definite type, or throws. Composite
 * readers such as contentRefIn and timeIn first have requireMembers confirm a record, whose
 * members still count as untested, and then check each of these. Every refusal passes through
 * refuse, so all failures share one error class, and the label given by the caller says which
 * member was at fault.
 */
import type { Timestamp } from '@bufbuild/protobuf/wkt'
import { dashed, wordOf } from '@quillstead/agent-protocol/enum-words'
import type { ContentRef, Sha256 } from '@quillstead/agent-protocol/common'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import { type Enumerations, ENUMERATIONS, type EvolutionContentRef, type Word } from './evolution-records.ts'

/** An answer about the agent's learning, or a request for one, breaks a rule. */
class EvolutionContractError extends Error {
  /**
   * The class isn't exported, so code elsewhere has to recognise the error by its name or code.
   */
  override readonly name = 'EvolutionContractError'
  readonly code = 'evolution_contract_violation'
}

/**
 * Returning never lets it stand as one arm of a conditional without widening the type of the
 * other.
 */
export function refuse(message: string): never {
  throw new EvolutionContractError(message)
}

/** Of a message whose members are still to be tested. */
export function requireMembers<Message>(value: unknown, label: string): Untested<Message> {
  return isJsonObject(value) ? value : refuse(`${label} is not a record`)
}

/**
 * One bad item refuses the whole list; an empty list is fine. As map also passes the index, a
 * decoder with an optional second parameter needs wrapping.
 */
export function listOf<Item>(value: unknown, label: string, decode: (item: unknown) => Item): Item[] {
  return Array.isArray(value) ? value.map(decode) : refuse(`${label} is not a list`)
}

/** Absent members have no value, whichever way the reply came. */
export function orNull<Value>(value: unknown, decode: (value: unknown) => Value): Value | null {
  return value === undefined || value === null ? null : decode(value)
}

/**
 * Identifiers arrive wrapped, as { value: '…' }. Anything but an object goes on as undefined.
 */
export function identifierIn(value: unknown, label: string): string {
  const text = isJsonObject(value) ? value.value : undefined
  return requireIdentifier(text, label)
}

export function identifiersIn(value: unknown, label: string): string[] {
  return listOf(value, label, (item) => identifierIn(item, label))
}

export function requireIdentifier(value: unknown, label: string): string {
  return isRuntimeIdentifier(value) ? value : refuse(`${label} is not an identifier`)
}

export function textIn(value: unknown, label: string): string {
  return typeof value === 'string' ? value : refuse(`${label} is not a text`)
}

/**
 * Only the test trims: ' a ' is returned with its spaces, '  ' is refused.
 */
export function filledTextIn(value: unknown, label: string): string {
  const text = textIn(value, label)
  return text.trim() === '' ? refuse(`${label} is empty`) : text
}

export function flagIn(value: unknown, label: string): boolean {
  return typeof value === 'boolean' ? value : refuse(`${label} is neither yes nor no`)
}

/**
 * Both bounds are inclusive, and by default span an unsigned 32-bit integer.
 */
export function countIn(value: unknown, label: string, max = 2 ** 32 - 1, min = 0): number {
  const isCount = Number.isInteger(value) && (value as number) >= min && (value as number) <= max
  return isCount ? (value as number) : refuse(`${label} is not a count`)
}

/**
 * Takes bigints alone: 5n passes, 5 doesn't.
 */
export function largeCountIn(value: unknown, label: string): bigint {
  return typeof value === 'bigint' && value >= 0n && value < 2n ** 64n ? value : refuse(`${label} is not a count`)
}

export function wordIn<Name extends keyof Enumerations>(name: Name, value: unknown, label: string): Word<Name> {
  const word = wordOf<Enumerations[Name]>(ENUMERATIONS[name], value)
  return word === undefined ? refuse(`${label} is unknown`) : dashed(word)
}

export function contentRefIn(value: unknown, label: string): EvolutionContentRef {
  const { contentId, mediaType, byteLength, sha256 } = requireMembers<ContentRef>(value, label)
  const digest = requireMembers<Sha256>(sha256, label).value
  return {
    contentId: identifierIn(contentId, label),
    mediaType: filledTextIn(mediaType, label),
    byteLength: largeCountIn(byteLength, label),
    sha256: digest instanceof Uint8Array && digest.length === 32 ? digest : refuse(`${label} has no digest`),
  }
}

/** A timestamp of the protocol as an ISO text. */
export function timeIn(value: unknown, path: string): string {
  const { seconds, nanos } = requireMembers<Timestamp>(value, path)
  if (typeof seconds !== 'bigint') return refuse(`${path} is invalid`)
  if (!Number.isInteger(nanos) || (nanos as number) < 0 || (nanos as number) >= 1_000_000_000) {
    return refuse(`${path} nanos are invalid`)
  }
  // Nanos count forward even before 1970: -1n seconds with 500_000_000 nanos gives -1000 + 500 =
  // -500 ms. Fractions of a millisecond are dropped.
  const milliseconds = seconds * 1000n + BigInt(Math.floor((nanos as number) / 1_000_000))
  const size = milliseconds < 0n ? -milliseconds : milliseconds
  // Has to precede Number(), which would round larger values silently.
  if (size > BigInt(Number.MAX_SAFE_INTEGER)) return refuse(`${path} is outside the safe Date range`)
  const date = new Date(Number(milliseconds))
  // A Date ends at 8.64e15 ms, below the safe integer limit, so this can still fail; toISOString
  // would then throw a RangeError.
  return Number.isNaN(date.getTime()) ? refuse(`${path} is invalid`) : date.toISOString()
}

/** And the other way. */
export function timestampFrom(text: string, path: string): { seconds: bigint; nanos: number } {
  const time = Date.parse(text)
  if (Number.isNaN(time)) return refuse(`${path} is invalid`)
  // Rounding down keeps nanos from going negative: -500 ms becomes -1 second and 500_000_000
  // nanos.
  const seconds = Math.floor(time / 1000)
  return { seconds: BigInt(seconds), nanos: (time - seconds * 1000) * 1_000_000 }
}
