import { isJsonObject } from '@quillstead/types/json-object'
import type { RuntimeFailureInfo, RunWaitReason } from '@quillstead/types/run-records'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { errorCodeName, isClosedErrorCode, withoutCodePrefix } from './error-codes.ts'
import { withoutAbsent } from './product-record.ts'

/** The failure that a JSON value tells of, or nothing when it is incomplete. */
export function normalizeRuntimeFailureInfo(value: unknown): RuntimeFailureInfo | undefined {
  if (!isJsonObject(value)) return undefined
  const error: Partial<Record<keyof RuntimeFailureInfo, unknown>> = value
  const code = failureWord(error.code)
  const category = failureWord(error.category)
  const safe_message = textOrEmpty(error.safe_message)
  if (!isSpecified(code) || !isSpecified(category) || !safe_message) return undefined
  // The JSON form of the protocol leaves out a plain false.
  const { retryable = false } = error
  if (typeof retryable !== 'boolean') return undefined
  return withoutAbsent<RuntimeFailureInfo>({
    code,
    category,
    safe_message,
    retryable,
    dependency_ref: textOrEmpty(error.dependency_ref) || undefined,
    diagnostic_ref: textOrEmpty(error.diagnostic_ref) || undefined,
  })
}

/**
 * The word for what a run needs to be recovered from. Waits for a recovery have one, and nothing else has.
 * `code` is a number of the closed list, or the name of one as events write it.
 */
export function projectRecoveryErrorCode(code: unknown, waitReason: RunWaitReason | undefined): string | undefined {
  const name = typeof code === 'number' ? errorCodeName(code) : withoutCodePrefix(textOrEmpty(code))
  if (waitReason === 'recovery_required') {
    if (!name || !isClosedErrorCode(code)) throw new Error('Repair wait has no closed Runtime error code')
    return name.toLowerCase()
  }
  if (name && name !== 'UNSPECIFIED') throw new Error('Recovery code outside a repair wait')
  return undefined
}

/** The word of a code or a category, which events write in the manner of the schema. */
export function failureWord(value: unknown): string {
  return textOrEmpty(value)
    .replace(/^ERROR_(CODE|CATEGORY)_/, '')
    .toLowerCase()
}

function isSpecified(value: string): boolean {
  return value !== '' && value !== 'unspecified'
}
