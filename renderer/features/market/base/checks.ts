import { isCanonicalUuid } from '@quillstead/types/uuid'

export const NO_CANONICAL_UUID = 'Invalid Personal request'

/** The one form in which the market's service writes identifiers. */
export function requireCanonicalUuid(value: unknown): string {
  if (!isCanonicalUuid(value)) throw new Error(NO_CANONICAL_UUID)
  return value
}
