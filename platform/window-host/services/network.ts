/**
 * The platform's fetch, with failures that tell what happened: the platform says "fetch failed" or "terminated" for
 * everything, while callers decide by the text whether trying again makes sense.
 */
export const fetchWithKnownFailures: typeof fetch = async (input, init) => {
  const response = await fetch(input, init).catch(rejectWithKnownText)
  for (const read of ['arrayBuffer', 'blob', 'bytes', 'formData', 'json', 'text'] as const) {
    const readBody: () => Promise<unknown> = response[read].bind(response)
    Object.defineProperty(response, read, { value: () => readBody().catch(rejectWithKnownText) })
  }
  return response
}

const KNOWN_TEXTS: Record<string, string> = {
  ECONNREFUSED: 'net::ERR_CONNECTION_REFUSED',
  ECONNRESET: 'connection reset',
  EPIPE: 'connection reset',
  UND_ERR_SOCKET: 'connection closed',
  ENOTFOUND: 'failed to connect',
  EAI_AGAIN: 'failed to connect',
  ENETUNREACH: 'failed to connect',
  EHOSTUNREACH: 'failed to connect',
  ETIMEDOUT: 'connection timed out',
  UND_ERR_CONNECT_TIMEOUT: 'connection timed out',
  UND_ERR_HEADERS_TIMEOUT: 'connection timed out',
  UND_ERR_BODY_TIMEOUT: 'connection timed out',
}

/** What the caller itself aborted with, and mistakes in the request, pass unchanged. */
function rejectWithKnownText(error: unknown): never {
  if (!(error instanceof TypeError) || !(error.cause instanceof Error)) throw error
  const { cause } = error
  const code = 'code' in cause ? String(cause.code) : ''
  throw new TypeError(KNOWN_TEXTS[code] ?? cause.message, { cause })
}
