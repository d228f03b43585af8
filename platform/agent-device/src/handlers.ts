import type { DescMessage, MessageInitShape, MessageShape } from '@bufbuild/protobuf'
import type { MethodName, MethodOf } from '../wire/methods.ts'

/**
 * What the device does when it is asked, by the protocol's method names. Each capability offers a table of its own
 * methods. What no table has is answered with CAPABILITY_UNAVAILABLE. Failures are thrown as `DeviceFailure`.
 */
export type DeviceHandlers = { [Name in MethodName]?: Handler<MethodOf<Name>> }

export interface CallContext {
  /** Aborted when nobody waits for the answer any more: by the caller, at its deadline, or with the connection. */
  signal: AbortSignal
  /** Empty for a call without one. */
  idempotencyKey: string
}

/** A message, or one that is encoded already, such as a record from the ledger. */
export type Answer<Schema extends DescMessage> = MessageInitShape<Schema> | Uint8Array

/** Yielded by a stream once it misses nothing any more; the client reports it to whoever subscribed. */
export const LIVE = Symbol('live')

type Handler<Method> = Method extends {
  methodKind: infer Kind
  input: infer Input extends DescMessage
  output: infer Output extends DescMessage
}
  ? Kind extends 'unary'
    ? (request: MessageShape<Input>, call: CallContext) => Answer<Output> | Promise<Answer<Output>>
    : Kind extends 'server_streaming'
      ? (request: MessageShape<Input>, call: CallContext) => AsyncIterable<Answer<Output> | typeof LIVE>
      : (requests: AsyncIterable<MessageShape<Input>>, call: CallContext) => Promise<Answer<Output>>
  : never
