import * as v from 'valibot'
import { isCanonicalUuid, NO_CANONICAL_UUID } from '../base/checks.ts'

export const uuid = v.pipe(v.unknown(), v.guard(isCanonicalUuid, NO_CANONICAL_UUID))

/** Answers a copy with the fields that the schema knows. A wrong identifier has a sentence of its own. */
export function checkRecord<Output>(schema: v.GenericSchema<unknown, Output>, value: unknown, refusal: string): Output {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (result.success) return result.output
  throw new Error(result.issues[0].message === NO_CANONICAL_UUID ? NO_CANONICAL_UUID : refusal)
}
