/*
 * Folds what events tell of model calls into the extra data of the message that belongs to their
 * run. Both kinds of event pass a change to one helper, which finds the message, lays the changed
 * fields over the old ones and reports the message's index. Token counts are added to those
 * already there, so a usage event must be folded only once.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { MODEL_CALL_FIELDS, readModelInvocationRefs } from './chat-message-helpers.ts'
import { keyOf } from './event-data.ts'
import type { LedgerMessageData, ModelInvocationRef, TokenUsage } from './ledger-message.ts'
import type { EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { messageAt } from './stream-items.ts'
import { decimalOf, identifierOf, someTextOf } from './wire-readers.ts'

/** Which models an answer has asked, and what that took. */

export function noteModelCall(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // The route of this call replaces the old one even if none can be read, whereas noteUsage keeps
  // the old one then.
  const model_route_ref = keyOf(data.model_route_ref, 'route_key')
  return changeDataOfRun(projector, record, (old) => ({
    model_invocations: withModelCall(old.model_invocations, data),
    model_route_ref,
  }))
}

export function noteUsage(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // The model that responded goes before the one requested, and either before what was known.
  return changeDataOfRun(projector, record, (old) => ({
    model_invocations: withModelCall(old.model_invocations, data),
    model: someTextOf(data.response_model_key) ?? someTextOf(data.requested_model_key) ?? old.model,
    model_route_ref: keyOf(data.model_route_ref, 'route_key') ?? old.model_route_ref,
    token_usage: addUsage(old.token_usage, data),
  }))
}

function changeDataOfRun(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  change: (old: LedgerMessageData) => LedgerMessageData,
): LedgerProjectionChange {
  const messageIndex = projector.runMessageIndex(record.run_id)
  // A run without a message changes nothing, and the empty change says so.
  if (messageIndex === undefined) return {}
  const message = messageAt(projector.messages, messageIndex)
  // Fields that the change doesn't name survive.
  message.extra_data = { ...message.extra_data, ...change(message.extra_data ?? {}) }
  return { messageIndex }
}

/** What is told of a call later is added to what is known of it. */
function withModelCall(calls: unknown, data: EventData): ModelInvocationRef[] {
  const known = readModelInvocationRefs(calls)
  const invocation_id = identifierOf(data.invocation_id)
  // Without an id there is no telling which call is meant, so the list stays as it is.
  if (!invocation_id) return known
  const fields = { ...data, model_route_ref: keyOf(data.model_route_ref, 'route_key') }
  let call = known.find((one) => one.invocation_id === invocation_id)
  if (!call) known.push((call = { invocation_id }))
  // A field that the event leaves out keeps its earlier value, so start and usage of one call
  // complete each other.
  for (const field of MODEL_CALL_FIELDS) call[field] = someTextOf((fields as EventData)[field]) ?? call[field]
  return known
}

/**
 * The total grows by input and output only: 100 before, 20 in and 5 out give 125, whatever the
 * reasoning and cache counts. Once cancelled, it stays so.
 */
function addUsage(old: TokenUsage | undefined, data: EventData): TokenUsage {
  const pricing_version_ref = someTextOf(data.pricing_version_ref) ?? old?.pricing_version_ref
  return {
    input_tokens: sumOf(old?.input_tokens, data.input_tokens),
    output_tokens: sumOf(old?.output_tokens, data.output_tokens),
    reasoning_tokens: sumOf(old?.reasoning_tokens, data.reasoning_tokens),
    total_tokens: sumOf(old?.total_tokens, data.input_tokens, data.output_tokens),
    cache_read_tokens: sumOf(old?.cache_read_tokens, data.provider_cache_read_tokens),
    cache_write_tokens: sumOf(old?.cache_write_tokens, data.provider_cache_write_tokens),
    cache_write_1h_tokens: sumOf(old?.cache_write_1h_tokens, data.provider_cache_write_1h_tokens),
    ...((old?.cancelled || data.cancelled === true) && { cancelled: true }),
    ...(pricing_version_ref && { pricing_version_ref }),
  }
}

/**
 * Counts are summed as bigints and kept as strings, so large ones lose no digits. One that can't
 * be read adds zero: '40', undefined and '2' give '42'.
 */
function sumOf(...counts: unknown[]): string {
  return counts.reduce<bigint>((sum, count) => sum + BigInt(decimalOf(count) ?? 0), 0n).toString()
}
