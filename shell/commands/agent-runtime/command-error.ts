/**
 * The one failure of the agent runtime commands. Pages decide by its fields how to go on, so each of them has a rule
 * and takes a value of any kind.
 */
export class AgentRuntimeDeviceCommandError extends Error {
  override readonly name = 'AgentRuntimeDeviceCommandError'
  readonly code: string
  /** Why the device didn't start, as the device runtime tells it. */
  readonly startupFailure: unknown
  readonly runtimeCode: string | null
  readonly runtimeCategory: string | null
  readonly retryable: boolean
  readonly retryAfterMs: number | null
  readonly correlationId: string | null
  readonly resourceRef: unknown
  readonly details: unknown

  constructor(code: unknown, options: CommandErrorOptions = {}) {
    super(options.message ?? GENERIC_MESSAGE)
    this.code = normalizeCode(code, GENERIC_CODE)
    this.startupFailure = options.startupFailure ?? null
    this.runtimeCode = optionalCode(options.runtimeCode)
    this.runtimeCategory = optionalCode(options.runtimeCategory)
    this.retryable = options.retryable === true
    this.retryAfterMs = retryHint(options.retryAfterMs)
    this.correlationId = safeIdentifier(options.correlationId) || null
    this.resourceRef = options.resourceRef ?? null
    this.details = options.details ?? null
  }
}

export interface CommandErrorOptions {
  message?: string
  startupFailure?: unknown
  runtimeCode?: unknown
  runtimeCategory?: unknown
  retryable?: unknown
  retryAfterMs?: unknown
  correlationId?: unknown
  resourceRef?: unknown
  details?: unknown
}

/** What a page gets for any failure. It is always a new error, so that the fallback can be added to one of ours too. */
export function commandErrorFrom(failure: unknown, fallbackStartupFailure?: unknown): AgentRuntimeDeviceCommandError {
  const { startupFailure, runtimeCode, runtimeCategory, retryable, retryAfterMs, correlationId, resourceRef, details } =
    membersOf(failure)
  return new AgentRuntimeDeviceCommandError(safeErrorCode(failure), {
    message: runtimeCommandErrorMessage(failure),
    startupFailure: startupFailure ?? fallbackStartupFailure,
    runtimeCode,
    runtimeCategory,
    retryable,
    retryAfterMs,
    correlationId,
    resourceRef,
    details,
  })
}

/** The messages of plain errors hold paths and the like: they stay in the shell. */
export function runtimeCommandErrorMessage(failure: unknown): string {
  const { message, runtimeCode } = membersOf(failure)
  const own = typeof message === 'string' ? message.trim() : ''
  const mayBeShown =
    failure instanceof AgentRuntimeDeviceCommandError || Boolean(runtimeCode) || trustedAgentRuntimeError(failure)
  return fileQueryErrorMessage(failure) ?? (mayBeShown && own !== '' ? own : GENERIC_MESSAGE)
}

export function safeErrorCode(failure: unknown): string {
  return normalizeCode(membersOf(failure).code, GENERIC_CODE)
}

export function fileQueryErrorMessage(failure: unknown): string | null {
  const { name, code } = membersOf(failure)
  return (name === 'AgentFileQueryError' && FILE_QUERY_MESSAGES.get(code)) || null
}

/** Tells by the name whether a failure comes from where messages are written for the user. */
export function trustedAgentRuntimeError(failure: unknown): boolean {
  return TRUSTED_NAMES.has(membersOf(failure).name)
}

export function normalizeCode(value: unknown, fallback: string): string {
  return typeof value === 'string' && (CODE.test(value) || FILE_QUERY_MESSAGES.has(value)) ? value : fallback
}

/** The value as an identifier that may be logged and handed on, or the empty text. */
export function safeIdentifier(value: unknown): string {
  const text = String(value ?? '').trim()
  return /^[A-Za-z0-9:._-]{1,256}$/.test(text) ? text : ''
}

const GENERIC_CODE = 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED'
const GENERIC_MESSAGE = 'Agent Runtime Device command failed'
const CODE = /^[A-Z][A-Z0-9_]{1,95}$/

const TRUSTED_NAMES: ReadonlySet<unknown> = new Set([
  'RuntimeServiceClientError',
  'RuntimeProductPortError',
  'AgentRuntimeProductProtocolError',
])

/** Pages drop what they remember of a file by these codes, so they pass as they are. */
const FILE_QUERY_MESSAGES: ReadonlyMap<unknown, string> = new Map([
  ['file_query_invalid_query', 'The file query is invalid.'],
  ['file_query_invalid_reference', 'The file reference is invalid. Refresh the file list.'],
  ['file_query_denied', 'Access to this file is no longer allowed.'],
  ['file_query_not_found', 'The file is no longer available. Refresh the file list.'],
  ['file_query_changed', 'The file changed. Refresh the file list and open it again.'],
  ['file_query_unavailable', 'The file source is temporarily unavailable. Please retry.'],
  ['file_query_missing_content', 'The file content is missing.'],
  ['file_query_integrity', 'The file content failed its integrity check.'],
  ['file_query_unsupported', 'This file operation is not supported.'],
  ['file_query_incomplete', 'The file query could not complete. Please retry.'],
])

function optionalCode(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim().toUpperCase() : ''
  return CODE.test(text) ? text : null
}

/** No hint means at once; one that makes no sense says nothing. */
function retryHint(value: unknown): number | null {
  const milliseconds = typeof value === 'string' && /^[0-9]+$/.test(value) ? Number(value) : (value ?? 0)
  const isUsable = typeof milliseconds === 'number' && Number.isSafeInteger(milliseconds) && milliseconds >= 0
  return isUsable ? milliseconds : null
}

/** Anything can be thrown. */
function membersOf(failure: unknown): Partial<Record<string, unknown>> {
  return typeof failure === 'object' && failure !== null ? failure : {}
}
