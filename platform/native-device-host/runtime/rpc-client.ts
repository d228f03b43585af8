import { create, type DescMessage, type DescMethod, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { type CallOptions, Code, ConnectError, createClient, type Transport } from '@connectrpc/connect'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { DeviceWire, FailureSchema, type Reply, type Request } from '@quillstead/agent-device/wire/messages'
import { DEVICE_METHODS } from '@quillstead/agent-device/wire/methods'
import { TOKEN_HEADER } from '@quillstead/agent-device/wire/token'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  rememberBytes,
  type RuntimeServiceClient,
  RuntimeServiceClientError,
  type StreamOptions,
  type UnaryOptions,
} from './runtime-service-client.ts'

const DEFAULT_DEADLINE_MS = 30_000

type AnyRequest = MessageInitShape<DescMessage>

/** The application's side of the wire. Loads all schemas of the protocol, so import it when a device is there. */
export function createRuntimeServiceClient(transport: Transport, token = ''): RuntimeServiceClient {
  const wire = createClient(DeviceWire, transport)
  const headers = { [TOKEN_HEADER]: token }

  async function answered(method: DescMethod, { signal, deadlineMs = DEFAULT_DEADLINE_MS }: UnaryOptions, send: Send) {
    try {
      return decodePlain(method.output, await send({ headers, signal, timeoutMs: deadlineMs }))
    } catch (error) {
      throw clientError(error, signal)
    }
  }

  function call(method: DescMethod, request: AnyRequest, options: UnaryOptions = {}) {
    return answered(method, options, (how) => wire.call(envelope(method, request, options), how))
  }

  function write(method: DescMethod, requests: AsyncIterable<AnyRequest>, options: UnaryOptions = {}) {
    async function* envelopes() {
      for await (const request of requests) yield envelope(method, request, options)
    }
    return answered(method, options, (how) => wire.write(envelopes(), how))
  }

  /** Ending the call is all that reaches the device, so that happens however the reader leaves. */
  async function* read(method: DescMethod, request: AnyRequest, { signal, onConnected }: StreamOptions = {}) {
    const ended = new AbortController()
    try {
      const replies = wire.read(envelope(method, request), {
        headers,
        signal: signal ? AbortSignal.any([signal, ended.signal]) : ended.signal,
      })
      for await (const reply of replies) {
        if (reply.payload) yield decodePlain(method.output, reply)
        else onConnected?.()
        await yieldToEventLoop()
      }
    } catch (error) {
      throw clientError(error, signal)
    } finally {
      ended.abort()
    }
  }

  const kinds: Record<string, (method: DescMethod, ...rest: never[]) => unknown> = {
    unary: call,
    server_streaming: read,
    client_streaming: write,
  }
  const methods = [...DEVICE_METHODS].map(([name, method]) => {
    const kind = kinds[method.methodKind]!
    return [name, (...rest: never[]) => kind(method, ...rest)]
  })
  return Object.freeze(Object.fromEntries(methods))
}

type Send = (options: CallOptions) => Promise<Reply>

function envelope(method: DescMethod, request: AnyRequest, { idempotencyKey = '' }: UnaryOptions = {}) {
  const payload = toBinary(method.input, create(method.input, request))
  return { method: method.localName, payload, idempotencyKey } satisfies Partial<Request>
}

function decodePlain(schema: DescMessage, { payload = new Uint8Array() }: Reply): object {
  const reply = withoutMarks(decodeReply(schema, payload)) as object
  rememberBytes(reply, payload)
  return reply
}

/** Copies, since objects with deleted fields are slow ever after. */
function withoutMarks(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return value
  if (Array.isArray(value)) return value.map(withoutMarks)
  const plain: Record<string, unknown> = {}
  for (const name in value) {
    if (!name.startsWith('$')) plain[name] = withoutMarks((value as Record<string, unknown>)[name])
  }
  return plain
}

/**
 * What the device itself says counts. Anything else comes from the way to it, and how the RPC library calls that says
 * little: a killed device is "canceled", "aborted" or "internal". Unless the caller ended the call, it may be repeated.
 */
function clientError(error: unknown, signal: AbortSignal | undefined): unknown {
  if (!(error instanceof ConnectError)) return error
  const [failure] = error.findDetails(FailureSchema)
  if (failure) {
    const { code, message, detailsJson, ...more } = failure
    const details: unknown = detailsJson ? JSON.parse(detailsJson) : undefined
    return new RuntimeServiceClientError(code, message, { ...more, details })
  }
  if (error.code === Code.DeadlineExceeded || isTimeout(signal?.reason)) {
    return new RuntimeServiceClientError('DEADLINE_EXCEEDED', 'The agent runtime took too long to answer', {
      category: 'TIMEOUT',
      retryable: true,
      cause: error,
    })
  }
  if (signal?.aborted) return new RuntimeServiceClientError('CANCELLED', 'The call was cancelled', { cause: error })
  return new RuntimeServiceClientError('UNAVAILABLE', 'The agent runtime is not available', {
    category: 'TRANSPORT',
    retryable: true,
    cause: error,
  })
}

/** A caller with a deadline of its own ends the call like `AbortSignal.timeout`. */
function isTimeout(reason: unknown): boolean {
  return reason instanceof DOMException && reason.name === 'TimeoutError'
}
