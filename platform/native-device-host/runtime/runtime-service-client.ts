import type { DescMessage, MessageInitShape, MessageShape } from '@bufbuild/protobuf'
import type { MethodName, MethodOf } from '@quillstead/agent-device/wire/methods'
import type { PlainMessage } from '@quillstead/types/plain-message'

/** The RPC client of one device process generation: every method of the protocol's services, by its name. */
export type RuntimeServiceClient = { readonly [Name in MethodName]: ClientCall<MethodOf<Name>> }

export interface UnaryOptions {
  idempotencyKey?: string
  signal?: AbortSignal
  /** 30 seconds unless given. */
  deadlineMs?: number
}

export interface StreamOptions {
  /** Ends the stream. Leaving its loop does, too. */
  signal?: AbortSignal
  /** Called once the stream misses nothing any more, for streams that tell. */
  onConnected?: () => void
}

/**
 * A failed call. Marks a message that may be shown. `runtimeCode` repeats `code`: pages tell refusals apart by it.
 */
export class RuntimeServiceClientError extends Error {
  override readonly name = 'RuntimeServiceClientError'
  readonly code: string
  readonly runtimeCode: string
  readonly runtimeCategory: string | null
  readonly retryable: boolean
  readonly retryAfterMs: number | null
  readonly correlationId: string | null
  readonly details: unknown

  constructor(
    code: string,
    message: string,
    more: {
      category?: string
      retryable?: boolean
      retryAfterMs?: number
      correlationId?: string
      details?: unknown
      cause?: unknown
    } = {},
  ) {
    super(message, { cause: more.cause })
    this.code = code
    this.runtimeCode = code
    this.runtimeCategory = more.category ?? null
    this.retryable = more.retryable ?? false
    this.retryAfterMs = more.retryAfterMs ?? null
    this.correlationId = more.correlationId ?? null
    this.details = more.details ?? null
  }
}

const encodedReplies = new WeakMap<object, Uint8Array>()

/** The bytes in which a reply came. Encoding a large one again would take longer than decoding it. */
export function receivedBytes(reply: object): Uint8Array | undefined {
  return encodedReplies.get(reply)
}

export function rememberBytes(reply: object, bytes: Uint8Array): void {
  encodedReplies.set(reply, bytes)
}

type ClientCall<Method> = Method extends {
  methodKind: infer Kind
  input: infer Input extends DescMessage
  output: infer Output extends DescMessage
}
  ? Kind extends 'unary'
    ? (request: MessageInitShape<Input>, options?: UnaryOptions) => Promise<PlainMessage<MessageShape<Output>>>
    : Kind extends 'server_streaming'
      ? (request: MessageInitShape<Input>, options?: StreamOptions) => AsyncIterable<PlainMessage<MessageShape<Output>>>
      : (
          requests: AsyncIterable<MessageInitShape<Input>>,
          options?: UnaryOptions,
        ) => Promise<PlainMessage<MessageShape<Output>>>
  : never
