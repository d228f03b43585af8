import { ErrorCode, ErrorCodeSchema } from '@quillstead/agent-protocol/common'

/**
 * The closed list of failures that the agent runtime reports. A code has a number, a name (POLICY_DENIED), the name of
 * the schema (ERROR_CODE_POLICY_DENIED) and the word of product records (policy_denied).
 */
const NAMES = new Map<unknown, string>(ErrorCodeSchema.values.map((value) => [value.number, value.localName]))
const NUMBERS = new Map<string, ErrorCode>(ErrorCodeSchema.values.map((value) => [value.localName, value.number]))

export function errorCodeName(code: number): string | undefined {
  return NAMES.get(code)
}

export function errorCodeNumber(name: string): ErrorCode | undefined {
  return NUMBERS.get(name)
}

export function errorCodeWord(code: number): string | undefined {
  return errorCodeName(code)?.toLowerCase()
}

/** Whether a number, or a name with or without its prefix, stands for a failure of the list. */
export function isClosedErrorCode(code: unknown): boolean {
  const number = typeof code === 'string' ? errorCodeNumber(withoutCodePrefix(code)) : code
  return number !== ErrorCode.UNSPECIFIED && NAMES.has(number)
}

export function withoutCodePrefix(name: string): string {
  return name.replace(/^ERROR_CODE_/, '')
}
