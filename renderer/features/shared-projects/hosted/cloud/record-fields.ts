import * as v from 'valibot'
import { isCanonicalUuid } from '@quillstead/types/uuid'

/** What the fields of the collaboration service's records may hold. */

export const uuid = v.pipe(v.string(), v.guard(isCanonicalUuid))
export const text = (maxLength: number) => v.pipe(v.string(), v.maxLength(maxLength))
export const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0))
export const positive = v.pipe(v.number(), v.safeInteger(), v.minValue(1))
export const textOrNull = v.nullable(v.string())
