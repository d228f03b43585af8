/*
 * Asks the device to bind a chat to a conversation and checks both sides of the exchange. A call
 * waits until the runtime is ready, builds the request from tested input, invokes the command and
 * decodes the answer field by field. `filledText` and `wholeNumber` serve both directions and name
 * the failing field in their code. Failures of the command itself are translated through
 * `FAILURES`, so callers can go by `code` and `retryable`.
 */
import {
  type ChannelBinding as BindingMessage,
  ChannelBindingStatus,
} from '@quillstead/agent-protocol/channel_product_services'
import type { ChannelBinding } from '@quillstead/types/channel-records'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import { failureCodeOf } from '../../../agent-runtime/port/errors.ts'
import type { DesktopSessionRuntime } from '../../../agent-runtime/readiness/session-runtime.ts'
import { desktopSessionRuntime, invokeAgentCommand } from '../../../agent-runtime/runtime.ts'
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'

export interface DeviceChannelBindingInput {
  accountId: string
  bindingId: string
  externalThreadRef: string
  conversationId: string
  targetAgentId: string
  expectedPlacementAssignmentEpoch: number | bigint
}

/** A chat whose messages reach one conversation of this device. */
export interface DeviceChannelBinding {
  tenantId: string
  bindingId: string
  accountId: string
  externalThreadRef: string
  conversationId: string
  targetAgentId: string
  status: ChannelBinding['status']
  revision: number
  createdAt: string
  updatedAt: string
}

/**
 * The code doubles as the message. `retryable` is false unless the thrower says otherwise.
 */
export class DeviceChannelBindingError extends Error {
  override readonly name = 'DeviceChannelBindingError'
  readonly code: string
  readonly retryable: boolean

  constructor(code: string, retryable = false, options?: ErrorOptions) {
    super(code, options)
    this.code = code
    this.retryable = retryable
  }
}

/**
 * Passed as a second argument so that a caller, such as a test, can put another device in place of
 * this one.
 */
export interface DeviceAccess {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

const THIS_DEVICE: DeviceAccess = { invoke: invokeAgentCommand, runtime: desktopSessionRuntime }

/** Has the device tie a chat to a conversation. Whoever tries again uses the same binding id. */
export async function createDeviceChannelBinding(
  input: DeviceChannelBindingInput,
  { invoke, runtime }: DeviceAccess = THIS_DEVICE,
): Promise<DeviceChannelBinding> {
  const { state, status } = runtime.getSnapshot()
  // A missing status doesn't count against a ready state; only an explicit `ready: false` makes
  // the call wait. An error from the wait lies outside the `try` and reaches the caller unchanged.
  if (state !== 'ready' || status?.ready === false) {
    await runtime.ensureControlPlaneReadyForRead('channel_binding:create')
  }
  // Built before the command is invoked, so bad input is refused without the device hearing of it.
  const request = buildRequest(input)
  try {
    return decodeBinding(memberOf(await invoke('agent_runtime_channel_binding_create', { request }), 'binding'))
  } catch (error) {
    // Errors from decoding already have their code and pass through. Wrapping them again would
    // turn them all into the general request failure.
    throw error instanceof DeviceChannelBindingError ? error : describeFailure(error)
  }
}

/**
 * Ids are wrapped as `{ value }` while the thread reference stays plain text. The epoch must be at
 * least 1 and goes out as a bigint, whichever form it came in.
 */
function buildRequest(input: DeviceChannelBindingInput) {
  const textOf = (field: keyof DeviceChannelBindingInput) => filledText(input[field], field)
  const epoch = 'expectedPlacementAssignmentEpoch'
  return {
    accountId: { value: textOf('accountId') },
    bindingId: { value: textOf('bindingId') },
    externalThreadRef: textOf('externalThreadRef'),
    conversationId: { value: textOf('conversationId') },
    targetAgentId: { value: textOf('targetAgentId') },
    expectedPlacementAssignmentEpoch: BigInt(wholeNumber(input[epoch], epoch, 1)),
  }
}

function decodeBinding(value: unknown): DeviceChannelBinding {
  if (!isJsonObject(value)) throw invalidResponse()
  const binding: Untested<BindingMessage> = value
  // A missing wrapper and an empty id end alike: for the tenant, both give
  // `binding.tenantId_invalid`.
  const idIn = (field: keyof typeof binding) => filledText(memberOf(binding[field], 'value'), `binding.${field}`)
  return {
    tenantId: idIn('tenantId'),
    bindingId: idIn('bindingId'),
    accountId: idIn('accountId'),
    externalThreadRef: filledText(binding.externalThreadRef, 'binding.externalThreadRef'),
    conversationId: idIn('conversationId'),
    targetAgentId: idIn('targetAgentId'),
    status: statusOf(binding.status),
    revision: wholeNumber(binding.revision, 'binding.revision', 1),
    createdAt: timeIn(binding, 'createdAt'),
    updatedAt: timeIn(binding, 'updatedAt'),
  }
}

/** The device says it by the number or the name of the protocol. */
function statusOf(status: unknown): DeviceChannelBinding['status'] {
  // A status outside the table makes the whole answer invalid; there is no fallback.
  const found = STATUSES.find(({ number, name }) => status === number || status === name)
  if (!found) throw invalidResponse()
  return found.status
}

const STATUSES = [
  { number: ChannelBindingStatus.ACTIVE, name: 'CHANNEL_BINDING_STATUS_ACTIVE', status: 'active' },
  { number: ChannelBindingStatus.PAUSED, name: 'CHANNEL_BINDING_STATUS_PAUSED', status: 'paused' },
  { number: ChannelBindingStatus.REVOKED, name: 'CHANNEL_BINDING_STATUS_REVOKED', status: 'revoked' },
] as const

function timeIn(binding: Untested<BindingMessage>, field: 'createdAt' | 'updatedAt'): string {
  const time = binding[field]
  if (!isJsonObject(time)) throw invalidResponse()
  // Seconds may come as a string of digits: `'86400'` becomes `86400n` and then 86400. Any other
  // string, such as `'-1'`, is handed on as it is and refused by `wholeNumber`.
  const isDigits = typeof time.seconds === 'string' && /^\d+$/.test(time.seconds)
  const seconds = wholeNumber(isDigits ? BigInt(time.seconds as string) : time.seconds, `binding.${field}.seconds`)
  const nanos = wholeNumber(time.nanos, `binding.${field}.nanos`)
  // With 86,400 seconds and 5,000,000 nanoseconds this is 86,400,000 + 5 milliseconds. Anything
  // finer than a millisecond is dropped.
  const date = new Date(seconds * 1000 + Math.trunc(nanos / 1_000_000))
  // Has to come before `toISOString`, which throws a `RangeError` on an invalid date; that would
  // be reported as a failed request instead of an invalid response.
  if (nanos >= 1_000_000_000 || Number.isNaN(date.getTime())) throw invalidResponse()
  return date.toISOString()
}

/**
 * Refuses only what isn't text or is empty. Blanks are not trimmed here.
 */
function filledText(value: unknown, field: string): string {
  if (typeof value === 'string' && value !== '') return value
  throw new DeviceChannelBindingError(`${field}_invalid`)
}

function wholeNumber(value: unknown, field: string, min = 0): number {
  // What is too large for a number stops being safe.
  const number = typeof value === 'bigint' ? Number(value) : value
  // Fractions, NaN and values that aren't numbers fail here too. A bigint such as 2^53 + 1 may be
  // rounded on conversion, but the result is still outside the safe range, so no altered number
  // gets through.
  if (Number.isSafeInteger(number) && (number as number) >= min) return number as number
  throw new DeviceChannelBindingError(`${field}_invalid`)
}

function invalidResponse(): DeviceChannelBindingError {
  return new DeviceChannelBindingError('channel_binding_invalid_response')
}

function describeFailure(cause: unknown): DeviceChannelBindingError {
  // A code that isn't in the table gives the general failure, which isn't retryable.
  const [code, retryable = false] = FAILURES.get(failureCodeOf(cause)) ?? ['channel_binding_request_failed']
  return new DeviceChannelBindingError(code, retryable, { cause })
}

/**
 * Keyed by the device's code. An entry without a second element isn't retryable, so only the two
 * that mean unavailable invite another try.
 */
const FAILURES = new Map<string, [code: string, retryable?: boolean]>([
  ['INVALID_REQUEST', ['channel_binding_invalid']],
  ['RUNTIME_PRECONDITION_FAILED', ['channel_binding_not_authorized']],
  ['RUNTIME_CONFLICT', ['channel_binding_authority_changed']],
  ['UNAVAILABLE', ['channel_binding_unavailable', true]],
  ['DEADLINE_EXCEEDED', ['channel_binding_unavailable', true]],
])
