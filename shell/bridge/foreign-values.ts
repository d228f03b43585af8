/** Reading values that anybody may have built: getters may throw, and arrays may be huge. */
import { types } from 'node:util'

/**
 * An object's first own keys. A byte array has a key for each byte: listing all of a large one would take more memory
 * than there is.
 */
export function firstKeys(value: object, limit: number): string[] {
  return Object.keys(types.isTypedArray(value) ? value.subarray(0, limit) : value).slice(0, limit)
}
