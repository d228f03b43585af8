import { readByteRange } from '@quillstead/types/byte-ranges'
import type { Protocol } from 'devtools-protocol'
import type { SchemeRequest } from '../../../shell/host/desktop-host.ts'
import { translateDocumentPolicy, translatePolicy } from './content-policy.ts'
import type { EngineUrls } from './engine-urls.ts'

export type EngineRequest = Pick<Protocol.Network.Request, 'url' | 'method' | 'headers'>

/** An answer with the addresses that the engine knows. */
export interface EngineAnswer {
  status: number
  headers: Protocol.Fetch.HeaderEntry[]
  body: Buffer
}

/** The request as the shell is to see it: with its own addresses, whichever the engine uses. */
export function canonicalRequest(request: EngineRequest, { toCanonicalUrl }: EngineUrls): SchemeRequest {
  const headers = new Headers(request.headers)
  for (const name of ['origin', 'referer']) {
    const address = headers.get(name)
    if (address) headers.set(name, toCanonicalUrl(address))
  }
  return { url: toCanonicalUrl(request.url), method: request.method, headers }
}

export async function readAnswer(response: Response, urls: EngineUrls, isDocument: boolean): Promise<EngineAnswer> {
  if (response.type === 'error') throw new Error('The handler answered with a network error')
  let body: Buffer = Buffer.from(await response.arrayBuffer())
  if (isDocument && /^text\/html\b/i.test(response.headers.get('content-type') ?? '')) {
    body = Buffer.from(translateDocumentPolicy(body.toString('latin1'), urls), 'latin1')
  }
  const headers: EngineAnswer['headers'] = []
  for (const [name, value] of response.headers) {
    if (!LENGTH_HEADERS.has(name)) headers.push({ name, value: translateHeader(name, value, urls) })
  }
  return { status: response.status, headers, body }
}

/** Cuts the range out that the request asks for, but never more than `atMost` bytes: players then ask again. */
export function cutRange(answer: EngineAnswer, rangeHeader: string | null, atMost = Infinity): EngineAnswer {
  if (answer.status !== 200) return answer
  const size = answer.body.length
  const range = readByteRange(rangeHeader, size)
  if (!range) return answer
  const headers: EngineAnswer['headers'] = [...answer.headers, { name: 'accept-ranges', value: 'bytes' }]
  if (range === 'unsatisfiable') {
    headers.push({ name: 'content-range', value: `bytes */${size}` })
    return { status: 416, headers, body: Buffer.alloc(0) }
  }
  const end = Math.min(range.to + 1, range.from + atMost)
  headers.push({ name: 'content-range', value: `bytes ${range.from}-${end - 1}/${size}` })
  return { status: 206, headers, body: answer.body.subarray(range.from, end) }
}

export function sizedHeaders({ headers, body }: EngineAnswer): EngineAnswer['headers'] {
  return [...headers, { name: 'content-length', value: String(body.length) }]
}

/** The engine asks before any request of a page that a plain link couldn't make; the answer itself is still guarded. */
export function preflightAnswer({ method, headers }: SchemeRequest, { toEngineUrl }: EngineUrls): EngineAnswer | null {
  const wantedMethod = headers.get('access-control-request-method')
  if (method !== 'OPTIONS' || !wantedMethod) return null
  return {
    status: 204,
    headers: [
      { name: 'access-control-allow-origin', value: withoutSlash(toEngineUrl(headers.get('origin') ?? '*')) },
      { name: 'access-control-allow-methods', value: wantedMethod },
      { name: 'access-control-allow-headers', value: headers.get('access-control-request-headers') ?? '' },
    ],
    body: Buffer.alloc(0),
  }
}

/** They are written anew for the bytes that are really sent. */
const LENGTH_HEADERS = new Set(['content-length', 'content-encoding', 'transfer-encoding'])

function translateHeader(name: string, value: string, urls: EngineUrls): string {
  if (name === 'access-control-allow-origin') return withoutSlash(urls.toEngineUrl(value))
  if (name === 'location') return urls.toEngineUrl(value)
  return name.startsWith('content-security-policy') ? translatePolicy(value, urls) : value
}

/** Origins are written without one, unlike addresses. */
function withoutSlash(url: string): string {
  return url.replace(/\/$/, '')
}
