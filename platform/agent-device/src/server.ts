import { create, type DescMethod, type Message, toBinary } from '@bufbuild/protobuf'
import { Code, ConnectError, type ConnectRouter, type HandlerContext } from '@connectrpc/connect'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { DeviceWire, FailureSchema, type Reply, type Request } from '../gen/device_pb.js'
import { DEVICE_METHODS } from '../wire/methods.ts'
import { capabilityUnavailable, DeviceFailure } from './failure.ts'
import { type Answer, type CallContext, type DeviceHandlers, LIVE } from './handlers.ts'
import { diskFailure } from './storage/storage-errors.ts'

export interface DeviceRoutesOptions {
  handlers: DeviceHandlers
  /** Gets what no handler expected; the caller learns only that something failed. */
  onUnexpected(method: string, error: unknown): void
}

/** The device's side of the wire: finds the handler by the name of the method, and decodes and encodes for it. */
export function deviceRoutes({ handlers, onUnexpected }: DeviceRoutesOptions): (router: ConnectRouter) => void {
  const table = handlers as Record<string, LooseHandler | undefined>

  function lookUp(name: string, kind: DescMethod['methodKind']): { method: DescMethod; handler: LooseHandler } {
    const method = DEVICE_METHODS.get(name)
    const handler = method?.methodKind === kind ? table[name] : undefined
    if (!method || !handler) throw capabilityUnavailable('This function')
    return { method, handler }
  }

  function failureOf(name: string, error: unknown, { signal }: HandlerContext): ConnectError {
    if (error instanceof DeviceFailure) return wireFailure(error)
    // Nobody waits any more, which is why it failed.
    if (signal.aborted) return ConnectError.from(error, Code.Canceled)
    onUnexpected(name, error)
    const message = 'The agent runtime failed unexpectedly'
    return wireFailure(diskFailure(error) ?? new DeviceFailure('INTERNAL_INVARIANT_VIOLATED', message))
  }

  const routes = {
    async call(request: Request, context: HandlerContext) {
      try {
        const { method, handler } = lookUp(request.method, 'unary')
        const answer = handler(decodeInput(method, request), callContext(request, context))
        return replyOf(method, await (answer as Promise<AnyAnswer>))
      } catch (error) {
        throw failureOf(request.method, error, context)
      }
    },

    async *read(request: Request, context: HandlerContext) {
      try {
        const { method, handler } = lookUp(request.method, 'server_streaming')
        const items = handler(decodeInput(method, request), callContext(request, context))
        for await (const item of items as AsyncIterable<AnyAnswer | typeof LIVE>) {
          yield item === LIVE ? {} : replyOf(method, item)
          await yieldToEventLoop()
        }
      } catch (error) {
        throw failureOf(request.method, error, context)
      }
    },

    async write(requests: AsyncIterable<Request>, context: HandlerContext) {
      let name = ''
      try {
        const messages = requests[Symbol.asyncIterator]()
        const first = await messages.next()
        if (first.done) throw new DeviceFailure('INVALID_REQUEST', 'The request is empty')
        name = first.value.method
        const { method, handler } = lookUp(name, 'client_streaming')
        const inputs = decodeInputs(method, first.value, messages)
        return replyOf(method, await (handler(inputs, callContext(first.value, context)) as Promise<AnyAnswer>))
      } catch (error) {
        throw failureOf(name, error, context)
      }
    },
  }
  return (router) => void router.service(DeviceWire, routes)
}

type AnyAnswer = Answer<DescMethod['output']>
type LooseHandler = (request: unknown, call: CallContext) => unknown

function callContext({ idempotencyKey }: Request, { signal }: HandlerContext): CallContext {
  return { signal, idempotencyKey }
}

function decodeInput(method: DescMethod, { payload }: Request): Message {
  try {
    return decodeReply(method.input, payload)
  } catch {
    throw new DeviceFailure('INVALID_REQUEST', 'The request is malformed')
  }
}

async function* decodeInputs(method: DescMethod, first: Request, rest: AsyncIterator<Request>) {
  for (let next: IteratorResult<Request> = { value: first }; !next.done; next = await rest.next()) {
    yield decodeInput(method, next.value)
  }
}

function replyOf(method: DescMethod, answer: AnyAnswer): Pick<Reply, 'payload'> {
  return { payload: answer instanceof Uint8Array ? answer : toBinary(method.output, create(method.output, answer)) }
}

/** Failures travel in the headers of HTTP, which have their limits. */
const MAX_DETAILS = 8 * 1024

function wireFailure({ code, category, message, retryable, retryAfterMs, details }: DeviceFailure): ConnectError {
  const detailsJson = details === undefined ? '' : JSON.stringify(details)
  const value = {
    code,
    category,
    message,
    retryable,
    retryAfterMs,
    detailsJson: detailsJson.length > MAX_DETAILS ? '' : detailsJson,
  }
  return new ConnectError(code, Code.FailedPrecondition, undefined, [{ desc: FailureSchema, value }])
}
