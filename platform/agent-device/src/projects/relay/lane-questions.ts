/*
 * Puts a single question to a home over a lane: it sends an encoded request with a fresh id and
 * takes the next record as the answer. That answer is validated against the id before it is
 * decoded, and a failure in it is thrown as a refusal, so callers need to handle successful
 * results only.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import {
  type HostedProductReply,
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { HomeRefusal, type Lane } from '../contract.ts'

const FULL_PAUSE_MS = 5

/** Waits while the lane is full. Rejects once it is closed. */
export async function sendRecord(lane: Lane, record: Uint8Array, signal?: AbortSignal): Promise<void> {
  // False means the record wasn't taken, so the same one is offered again after 5 ms. The signal
  // counts only during the pause: a record taken at the first try goes out even if it is already
  // aborted.
  while (!lane.send(record)) await pause(FULL_PAUSE_MS, undefined, { signal })
}

type Operation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>
type Result = Exclude<HostedProductReply['result'], { case: undefined } | { case: 'failure' }>

/** Has this device itself ask a home something, on a lane that nobody else uses. */
export async function askHome(lane: Lane, operation: Operation): Promise<Result> {
  const requestId = { value: randomUUID() }
  const request = create(HostedProductRequestSchema, { schemaVersion: 1, requestId, operation })
  await sendRecord(lane, toBinary(HostedProductRequestSchema, request))
  const reply = await lane.receive()
  codec.validateHostedProductReply(reply, requestId.value)
  const { result } = fromBinary(HostedProductReplySchema, reply)
  if (result.case === 'failure') throw new HomeRefusal(result.value.code)
  return result as Result
}
