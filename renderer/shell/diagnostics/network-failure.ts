import { wordFailure } from './failure-words.ts'
import { codeOf, isAbortError, memberOf, messageOf, statusOf } from './thrown-values.ts'

/** Whether the way to a service failed, not the service. */
export function isNetworkError(error: unknown): boolean {
  if (!error || isAbortError(error)) return false
  const status = statusOf(error) ?? 0
  if (NETWORK_STATUSES.includes(status)) return true
  if (status >= 400 && status < 500) return false
  return (
    NETWORK_NAMES.includes(memberOf(error, 'name')) ||
    NETWORK_CODES.includes(codeOf(error) ?? '') ||
    NETWORK_TEXT.test(messageOf(error))
  )
}

/** What the user reads about it. */
export function networkFailureMessage(error: unknown, label = '请求'): string {
  const text = messageOf(error)
  if (isAbortError(error) || /abort|timeout/i.test(text)) return wordFailure('networkTimeout', label)
  if (/err_proxy_connection_failed|proxy connection failed/i.test(text)) return wordFailure('proxy')
  if (navigator.onLine === false) return wordFailure('offline')
  return wordFailure('unreachable', ['请求', '操作'].includes(label) ? '' : label)
}

const NETWORK_STATUSES = [408, 502, 503, 504]
const NETWORK_NAMES: readonly unknown[] = ['NetworkError', 'TimeoutError']
const NETWORK_CODES = [
  'AUTH_REFRESH_UNAVAILABLE',
  'NETWORK_UNAVAILABLE',
  // The shell got no answer from a service on this computer.
  'DESKTOP_HTTP_FETCH_FAILED',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'ENOTFOUND',
]
const NETWORK_TEXT = new RegExp(
  [
    '^(load failed|failed to fetch)$',
    'err_(proxy_connection_failed|internet_disconnected|network_changed|connection_refused)',
    'proxy connection failed|network ?error|network request failed|error sending request',
    'connection (refused|reset|closed)|failed to connect',
    'timeout|请求超时|\\b(time out|timed ?out)\\b',
  ].join('|'),
  'i',
)
