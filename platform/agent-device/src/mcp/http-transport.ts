import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { ServerFailure } from './server-failure.ts'

/** Of an answer, or of one event in it. */
const MAX_BYTES = 10 * 1024 * 1024

/** Redirects to another origin are refused, so a token stays with the server that it is for. */
export function createHttpTransport(url: string, token: string, onTooLarge: () => void): StreamableHTTPClientTransport {
  return new StreamableHTTPClientTransport(new URL(url), {
    fetch: (address, init) => fetchWithLimit(address, init, onTooLarge),
    ...(token !== '' && { requestInit: { headers: { authorization: `Bearer ${token}` } } }),
  })
}

async function fetchWithLimit(
  url: string | URL,
  init: RequestInit | undefined,
  onTooLarge: () => void,
): Promise<Response> {
  const response = await fetch(url, init)
  if (!response.body) return response
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream') ?? false
  return new Response(response.body.pipeThrough(limitTo(MAX_BYTES, isStream, onTooLarge)), response)
}

/** An event ends with an empty line. */
function limitTo(maxBytes: number, isStream: boolean, onTooLarge: () => void): TransformStream<Uint8Array, Uint8Array> {
  const [newline, carriageReturn] = [10, 13]
  let size = 0
  let isLineEmpty = true
  return new TransformStream({
    transform(chunk, controller) {
      for (let start = 0; isStream && start < chunk.length;) {
        const end = chunk.indexOf(newline, start)
        const line = chunk.subarray(start, end === -1 ? undefined : end)
        size += line.length
        isLineEmpty &&= line.every((byte) => byte === carriageReturn)
        if (end === -1) break
        if (isLineEmpty) size = 0
        isLineEmpty = true
        start = end + 1
        if (size > maxBytes) break
      }
      if (!isStream) size += chunk.length
      if (size > maxBytes) {
        // Of a stream the library would only ask for the rest.
        onTooLarge()
        throw new ServerFailure('answer_too_large')
      }
      controller.enqueue(chunk)
    },
  })
}
