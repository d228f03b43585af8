import { ApiError } from '../../../shell/http/api-error.ts'
import type { HttpClient } from '../../../shell/http/http-client.ts'

/** Asks the cloud service for messages of the agent protocol. */
export interface ProtobufMarketTransport {
  /** Undefined when there is no such thing to get. */
  request(path: string, options: ProtobufMarketRequest): Promise<Uint8Array | undefined>
}

export interface ProtobufMarketRequest {
  readonly method: 'GET' | 'POST'
  readonly signal: AbortSignal
  readonly body?: string
  /** 64 KiB without it. */
  readonly maxBytes?: number
}

const MEDIA_TYPE = 'application/vnd.quillstead.agent.v1+protobuf'

export function createProtobufMarketTransport(http: Pick<HttpClient, 'requestBytes'>): ProtobufMarketTransport {
  return {
    async request(path, { maxBytes, ...options }) {
      try {
        return await http.requestBytes(path, { ...options, headers: { Accept: MEDIA_TYPE } }, maxBytes)
      } catch (error) {
        if (options.method === 'GET' && error instanceof ApiError && error.status === 404) return undefined
        throw error
      }
    },
  }
}
