import { defaultHttpInstance } from '@larksuiteoapi/node-sdk'

const MAX_WAIT_MS = 20_000

/**
 * Sets up the connection that the whole library shares. With an address all requests go there instead, as a test wants
 * it: the library would reach some of its hosts by https alone.
 */
export function prepareHttp(service: string | undefined): void {
  defaultHttpInstance.defaults.timeout = MAX_WAIT_MS
  // For the library a code is lost as soon as the network is gone for a moment.
  defaultHttpInstance.interceptors.response.use(undefined, (error: FailedRequest) => {
    if (error.response || !String(error.config?.data).includes('action=poll')) throw error
    return { error: 'authorization_pending' }
  })
  if (service === undefined) return
  if (new URL(service).hostname !== '127.0.0.1') throw new Error('Only a service on this machine can be named')
  defaultHttpInstance.interceptors.request.use((request) => {
    const { host, pathname, search } = new URL(request.url!)
    request.headers.host = host
    request.url = `${service}${pathname}${search}`
    return request
  })
}

interface FailedRequest extends Error {
  config?: { data?: unknown }
  response?: object
}
