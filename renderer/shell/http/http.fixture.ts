/*
 * Stands in for the product API and the signed-in user in tests: it replaces the global `fetch`,
 * records each request and hands out tokens that a test can change midway. Importing it also
 * registers the clean-up of the stubs after each test.
 */
import { afterEach, vi } from 'vitest'
import { configureDesktopHttpAuth, configureHttpAuth, type HttpAuthConfig } from './auth-config.ts'

export const API = 'https://api.quillstead.test'

export interface SeenRequest {
  url: string
  init: RequestInit
  headers: Headers
}

afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

/** Lets `answer` play the product API until the test ends. */
export function installApi(answer: (request: SeenRequest) => Response | Promise<Response>): SeenRequest[] {
  // Filled as requests come in, so a test may keep it and look later.
  const seen: SeenRequest[] = []
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', `${API}/`)
  vi.stubGlobal('fetch', async (input: RequestInfo | URL, init: RequestInit = {}) => {
    const url = input instanceof Request ? input.url : String(input)
    const request = { url, init, headers: new Headers(init.headers) }
    seen.push(request)
    // Like the real `fetch`, the stub rejects with the signal's reason, even while `answer` is
    // pending.
    const aborted = Promise.withResolvers<never>()
    const abort = () => aborted.reject(init.signal?.reason)
    // A signal that has already aborted fires no further event.
    if (init.signal?.aborted) abort()
    init.signal?.addEventListener('abort', abort)
    return Promise.race([answer(request), aborted.promise])
  })
  return seen
}

/** Signs a user in whose tokens the test may change. */
export function signIn(onAuthError?: HttpAuthConfig['onAuthError']) {
  const tokens = { access: 'access-1', refresh: 'refresh-1' }
  const tokenProvider = { getToken: () => tokens.access, getRefreshToken: () => tokens.refresh }
  // An omitted `onAuthError` is passed on as undefined and so removes the callback of an earlier
  // test.
  configureHttpAuth({ tokenProvider, onAuthError })
  configureDesktopHttpAuth({ tokenProvider, onAuthError })
  return tokens
}

export function reply(body: unknown, status = 200): Response {
  return new Response(JSON.stringify(body), { status, headers: { 'Content-Type': 'application/json' } })
}
