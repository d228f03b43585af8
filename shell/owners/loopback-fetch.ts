const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1', '[::1]']
const REDIRECTS = [301, 302, 303, 307, 308]
const MAX_REDIRECTS = 20

export interface LoopbackRequest {
  url: string
  method: string
  headers: [name: string, value: string][]
  body: string | Uint8Array<ArrayBuffer> | null
}

/** Answers the URL itself, or throws when it leads away from this machine. */
export function checkLoopbackUrl(url: URL): URL {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new Error(`desktop_http_fetch only supports http/https URLs: ${url.protocol}`)
  }
  if (!LOOPBACK_HOSTS.includes(url.hostname)) {
    throw new Error(`desktop_http_fetch only allows loopback hosts: ${url.hostname}`)
  }
  return url
}

/**
 * Follows redirects as any fetch does, but by hand: a server on this machine could otherwise send the request, and
 * its answer to the page, anywhere.
 */
export async function fetchFromLoopback(
  fetch: typeof globalThis.fetch,
  request: LoopbackRequest,
  signal: AbortSignal,
): Promise<{ response: Response; url: string }> {
  let url = checkLoopbackUrl(new URL(request.url))
  let { method, body } = request
  const headers = new Headers(request.headers)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await fetch(url.href, { method, headers, body, signal, redirect: 'manual' })
    const location = response.headers.get('location')
    if (location === null || !REDIRECTS.includes(response.status)) return { response, url: withoutFragment(url) }
    await response.body?.cancel()

    const next = checkLoopbackUrl(new URL(location, url))
    if (next.origin !== url.origin) drop(headers, ['authorization', 'cookie', 'proxy-authorization'])
    if (becomesGet(response.status, method)) {
      method = 'GET'
      body = null
      drop(headers, ['content-encoding', 'content-language', 'content-length', 'content-location', 'content-type'])
    }
    url = next
  }
  throw new Error('redirect count exceeded')
}

function becomesGet(status: number, method: string): boolean {
  if (status === 303) return method !== 'GET' && method !== 'HEAD'
  return (status === 301 || status === 302) && method === 'POST'
}

function drop(headers: Headers, names: string[]): void {
  for (const name of names) headers.delete(name)
}

function withoutFragment(url: URL): string {
  const plain = new URL(url)
  plain.hash = ''
  return plain.href
}
