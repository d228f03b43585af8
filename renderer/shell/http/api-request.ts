import { getApiOrigin } from './api-origin.ts'

/** Whether a URL, also one relative to the page, leads to the product API. */
export function isApiRequest(url: string): boolean {
  const target = URL.parse(url, pageOrigin())
  if (!target?.pathname.startsWith('/api/')) return false
  const isRelative = URL.parse(url) === null
  const apiOrigin = URL.parse(getApiOrigin())?.origin ?? pageOrigin()
  return target.origin === apiOrigin || (isRelative && target.origin === pageOrigin())
}

/** Whether a refusal means that the sign-in has expired. The sign-in service's own refusals mean something else. */
export function isAuthRecoverableRequest(url: string): boolean {
  return isApiRequest(url) && !URL.parse(url, pageOrigin())?.pathname.startsWith('/api/v1/auth/')
}

export function requestOrigin(url: string): string {
  return URL.parse(url, pageOrigin())?.origin ?? 'api'
}

function pageOrigin(): string {
  return typeof window === 'undefined' ? 'http://localhost' : window.location.origin
}
