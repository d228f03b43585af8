/**
 * Where pages and stored records know the cloud service of this computer. The real port is another each time: what is
 * stored by this address must be found again.
 */
export const CLOUD_ORIGIN = 'http://127.0.0.1:8011'

/** How the page engine finds the service under its fixed address. Without a port nobody answers there. */
export function cloudResolverRule(port: number | null): string {
  return `MAP ${new URL(CLOUD_ORIGIN).host} ${port === null ? '~NOTFOUND' : `127.0.0.1:${port}`}`
}

/** The same for requests of the shell. */
export function routeToCloud(fetch: typeof globalThis.fetch, port: () => number | null): typeof globalThis.fetch {
  return async (input, init) => {
    const request = input instanceof Request ? input : null
    const url = new URL(request?.url ?? (input as string | URL))
    if (url.origin !== CLOUD_ORIGIN) return fetch(input, init)
    const realPort = port()
    // Whoever else may listen at the fixed address must not get to see the credentials that are sent there.
    if (realPort === null) throw new TypeError('net::ERR_CONNECTION_REFUSED')
    url.port = String(realPort)
    return fetch(request ? new Request(url, request) : url, init)
  }
}
