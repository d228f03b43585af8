import * as v from 'valibot'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { NO_CANONICAL_UUID } from '../base/checks.ts'

/** By which rules the records of the market's service are checked. */

export const INVALID_RESPONSE = 'Invalid extension marketplace response'

/** Answers a copy with the fields that the schema knows. A wrong identifier has a sentence of its own. */
export function checkRecord<Output>(
  schema: v.GenericSchema<unknown, Output>,
  value: unknown,
  refusal = INVALID_RESPONSE,
): Output {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (result.success) return result.output
  throw new Error(result.issues[0].message === NO_CANONICAL_UUID ? NO_CANONICAL_UUID : refusal)
}

export const uuid = v.pipe(v.unknown(), v.guard(isCanonicalUuid, NO_CANONICAL_UUID))
/** Lines and tabs are all the control characters that a text may have. */
export const text = (maxLength = 512) =>
  v.pipe(
    v.string(),
    v.maxLength(maxLength),
    v.check((value) => !/[^\P{Cc}\n\r\t]/u.test(value)),
  )
export const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0))
export const slug = v.pipe(text(60), v.regex(/^[a-z\d]+(?:-[a-z\d]+)*$/))
export const sha256 = v.pipe(v.string(), v.regex(/^[\da-f]{64}$/))

export const list = <Item extends v.GenericSchema>(maxLength: number, item: Item) =>
  v.pipe(v.array(item), v.maxLength(maxLength))
export const isDistinct = <Item>(items: readonly Item[], key: (item: Item) => unknown = (item) => item) =>
  new Set(items.map(key)).size === items.length
/** Absent in the record, whether the service leaves it out or says null. */
export const orAbsent = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.pipe(
    v.nullish(schema),
    v.transform((value) => value ?? undefined),
  )
export const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.nullish(schema, null)

/** What isn't an address at all fails with the URL parser's own words. */
export function isHttpsUrl(value: string): boolean {
  const { protocol, username, password } = new URL(value)
  return protocol === 'https:' && !username && !password
}
