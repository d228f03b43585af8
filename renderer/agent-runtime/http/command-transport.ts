import { statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { runtimeErrorEnvelope } from '../port/error-reply.ts'
import { AgentRuntimeCommandError } from '../port/errors.ts'

export interface TransportOptions {
  headers?: Record<string, string>
  signal?: AbortSignal
}

/**
 * Sends JSON to paths below the product API's root and answers the parsed reply, as the page's `HttpClient` does. Its
 * failures carry the HTTP status, and what the service has answered as `data` or `body`.
 */
export interface ProductCommandTransport {
  get(path: string, options?: TransportOptions): Promise<unknown>
  post(path: string, body: unknown, options?: TransportOptions): Promise<unknown>
  postBinary?(path: string, bytes: Uint8Array<ArrayBuffer>, options?: TransportOptions): Promise<unknown>
}

/** The same for whoever knows what is answered. Each operation tests what it relies on. */
export interface ProductCommands {
  get<Reply>(path: string, options?: TransportOptions): Promise<Reply>
  post<Reply>(path: string, body: unknown, options?: TransportOptions): Promise<Reply>
  postBinary?: <Reply>(path: string, bytes: Uint8Array<ArrayBuffer>, options?: TransportOptions) => Promise<Reply>
}

/** Where the service answers for conversations and all that belongs to them. */
export const AGENT_RUNTIME_CHAT_BASE_PATH = '/v1/chat'

/** Makes errors of what the service says about its refusals. */
export function createProductCommands(transport: ProductCommandTransport): ProductCommands {
  return {
    get: (path, options) => decodeCommand(() => transport.get(path, options)),
    post: (path, body, options) => decodeCommand(() => transport.post(path, body, options)),
    postBinary:
      transport.postBinary &&
      ((path, bytes, options) => decodeCommand(() => transport.postBinary!(path, bytes, options))),
  }
}

async function decodeCommand<Reply>(send: () => Promise<unknown>): Promise<Reply> {
  try {
    return (await send()) as Reply
  } catch (error) {
    const envelope = runtimeErrorEnvelope(error)
    throw envelope ? new AgentRuntimeCommandError(envelope, statusOf(error) ?? 500) : error
  }
}
