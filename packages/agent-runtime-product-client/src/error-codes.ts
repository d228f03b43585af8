import type { ErrorCode } from '@quillstead/agent-protocol/common'

/**
 * The closed list of failures that the agent runtime reports. A code has a number, a name (POLICY_DENIED), the name of
 * the schema (ERROR_CODE_POLICY_DENIED) and the word of product records (policy_denied).
 *
 * It stands here once more, so that pages do without the schema. The compiler compares the two.
 */
const CODES = {
  UNSPECIFIED: 0,
  INVALID_COMMAND: 1,
  UNAUTHENTICATED: 2,
  UNSUPPORTED_SCHEMA_VERSION: 3,
  IDEMPOTENCY_CONFLICT: 4,
  CONVERSATION_NOT_FOUND: 5,
  CONVERSATION_ARCHIVED: 6,
  CONVERSATION_EPOCH_STALE: 7,
  CONVERSATION_SEQ_CONFLICT: 8,
  PARTICIPANT_NOT_AUTHORIZED: 9,
  AGENT_NOT_AVAILABLE: 10,
  RUNTIME_SNAPSHOT_INVALID: 11,
  MODEL_ROUTE_UNAVAILABLE: 12,
  CAPABILITY_UNAVAILABLE: 13,
  RUN_NOT_FOUND: 14,
  RUN_TERMINAL: 15,
  RUN_TRANSITION_INVALID: 16,
  ATTEMPT_LEASE_STALE: 17,
  INTERACTION_NOT_FOUND: 18,
  INTERACTION_NOT_PENDING: 19,
  INTERACTION_EXPIRED: 20,
  INTERACTION_RESPONSE_INVALID: 21,
  CONTENT_INTEGRITY_FAILED: 22,
  CURSOR_EPOCH_STALE: 23,
  CURSOR_COMPACTED: 24,
  POLICY_DENIED: 25,
  QUOTA_EXCEEDED: 26,
  DEPENDENCY_UNAVAILABLE: 27,
  DEPENDENCY_TIMEOUT: 28,
  INTERNAL_INVARIANT_VIOLATED: 29,
  ARTIFACT_NOT_FOUND: 30,
  CHANNEL_OBJECT_NOT_FOUND: 31,
  CHANNEL_MUTATION_CONFLICT: 32,
  CHANNEL_CREDENTIAL_UNAVAILABLE: 33,
  MODEL_CONTEXT_EXCEEDED: 34,
  TOOL_NOT_EXPOSED: 35,
  RESOURCE_REVISION_CONFLICT: 36,
  RESOURCE_NAME_CONFLICT: 37,
  RESOURCE_MOVE_CYCLE: 38,
  RESOURCE_NODE_NOT_FOUND: 39,
  RESOURCE_PARENT_NOT_FOUND: 40,
  RESOURCE_FILE_UNAVAILABLE: 41,
  CATALOG_CURSOR_INVALIDATED: 42,
  MODEL_RESPONSE_INVALID: 43,
  MODEL_REQUEST_REJECTED: 44,
  CREDENTIAL_REFRESH_REQUIRED: 45,
  CONTENT_UNAVAILABLE: 46,
  MEMORY_NOT_FOUND: 50,
  MEMORY_CONFLICT: 51,
  MEMORY_EVALUATION_PENDING: 52,
  MEMORY_NOT_PUBLISHABLE: 53,
  PUBLIC_DELIVERY_MISSING: 54,
  NATIVE_PERMISSION_REDUCED: 55,
  MODEL_PAYMENT_REQUIRED: 56,
  MODEL_RESPONSE_BROKEN_OFF: 57,
  RUN_GOES_IN_CIRCLES: 58,
} satisfies { [Name in keyof typeof ErrorCode]: (typeof ErrorCode)[Name] }

const NUMBERS = new Map<string, ErrorCode>(Object.entries(CODES))
const NAMES = new Map<unknown, string>(Object.entries(CODES).map(([name, number]) => [number, name]))

export function errorCodeName(code: number): string | undefined {
  return NAMES.get(code)
}

export function errorCodeNumber(name: string): ErrorCode | undefined {
  return NUMBERS.get(name)
}

/** Whether a number, or a name with or without its prefix, stands for a failure of the list. */
export function isClosedErrorCode(code: unknown): boolean {
  const number = typeof code === 'string' ? errorCodeNumber(withoutCodePrefix(code)) : code
  return number !== CODES.UNSPECIFIED && NAMES.has(number)
}

export function withoutCodePrefix(name: string): string {
  return name.replace(/^ERROR_CODE_/, '')
}
