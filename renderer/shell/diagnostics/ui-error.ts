import { wordFailure } from './failure-words.ts'
import { isNetworkError, networkFailureMessage } from './network-failure.ts'
import { codeOf, hasTransientCode, isAbortError, memberOf, messageOf, statusOf } from './thrown-values.ts'

export { isAbortError, isNetworkError, networkFailureMessage }

export type UiErrorKind =
  | 'cancelled'
  | 'timeout'
  | 'network'
  | 'server'
  | 'configuration'
  | 'auth'
  | 'permission'
  | 'not_found'
  | 'conflict'
  | 'validation'
  | 'rate_limit'
  | 'unknown'

/** Where a failure is shown: near what failed, as a toast, or not at all. */
export type UiErrorPresentation = 'inline' | 'toast' | 'silent'

export interface NormalizedUiError {
  kind: UiErrorKind
  /** For the user. */
  message: string
  technicalMessage: string
  /** The HTTP status. */
  status?: number
  code?: string
  /** Whether trying again can succeed. */
  retryable: boolean
  presentation: UiErrorPresentation
  source?: string
  cause: unknown
}

export interface UiErrorOptions {
  /** A short name of what was tried. */
  actionLabel?: string
  fallbackMessage?: string
  presentation?: UiErrorPresentation
  source?: string
}

export interface ProductAgentError {
  code: string
  category: string
  message: string
  retryable: boolean
}

/** Makes one record, fit for the user, of whatever was thrown. */
export function normalizeUiError(error: unknown, options: UiErrorOptions = {}): NormalizedUiError {
  const { kind, message, code, retryable, presentation = 'inline' } = judge(error, options)
  return {
    kind,
    message: publicMessageOf(error) || message,
    technicalMessage: messageOf(error) || (kind === 'cancelled' ? message : ''),
    status: kind === 'cancelled' || kind === 'timeout' ? undefined : statusOf(error),
    code,
    retryable,
    presentation: options.presentation ?? presentation,
    source: options.source,
    cause: error,
  }
}

/** Some failures bring their own words for the user, beside those for the log. */
function publicMessageOf(error: unknown): string {
  const message = memberOf(error, 'publicMessage')
  return typeof message === 'string' ? message.trim() : ''
}

/** The text for the user, never empty as long as the fallback isn't. */
export function describeError(error: unknown, fallback: string): string {
  return normalizeUiError(error, { fallbackMessage: fallback }).message || fallback
}

/** What the agent service says about a failure, when the error carries its answer. */
export function readProductAgentError(error: unknown): ProductAgentError | undefined {
  const answer = memberOf(error, 'details') ?? memberOf(error, 'body') ?? memberOf(error, 'data')
  const detail = memberOf(answer, 'detail')
  const body = Object(detail === undefined ? answer : detail) as Record<string, unknown>
  const { schema_version, code, category, message, retryable } = body
  const isWhole =
    PRODUCT_AGENT_SCHEMAS.includes(schema_version) &&
    typeof code === 'string' &&
    typeof category === 'string' &&
    typeof message === 'string' &&
    typeof retryable === 'boolean'
  return isWhole ? { code, category, message, retryable } : undefined
}

const PRODUCT_AGENT_SCHEMAS: readonly unknown[] = ['quillstead.product.agent.v1', 'tavel.product.agent.v1']

interface Judgement {
  kind: UiErrorKind
  message: string
  code?: string
  retryable: boolean
  /** In place, unless something else is said. */
  presentation?: UiErrorPresentation
}

/** The first rule that fits decides. */
function judge(error: unknown, { actionLabel, fallbackMessage }: UiErrorOptions): Judgement {
  const text = messageOf(error)
  const status = statusOf(error) ?? 0
  const timeout: Judgement = {
    kind: 'timeout',
    message: wordFailure('timeout', actionLabel ?? '操作'),
    retryable: true,
  }

  if (isAbortError(error)) {
    if (/timeout/i.test(text)) return timeout
    return { kind: 'cancelled', message: wordFailure('cancelled'), retryable: false, presentation: 'silent' }
  }
  const agentError = readProductAgentError(error)
  if (!agentError && status < 400 && isNetworkError(error)) {
    return { kind: 'network', message: networkFailureMessage(error, actionLabel), retryable: true }
  }
  if (isTransientRuntimeFailure(error)) {
    return { kind: 'server', message: wordFailure('interrupted'), code: codeOf(error), retryable: true }
  }
  if (agentError) {
    const { category, code, retryable } = agentError
    const message = code === 'runtime_snapshot_invalid' ? wordFailure('taskNotStarted') : agentError.message
    return { kind: category === 'policy' ? 'configuration' : 'server', message, code, retryable }
  }
  if (codeOf(error) === 'INVALID_COMMAND_PAYLOAD') {
    const message = wordRefusal(text) ?? (fallbackMessage || wordFailure('refused'))
    return { kind: 'validation', message, code: codeOf(error), retryable: false }
  }
  if (isGoneFromDisk(error)) {
    const message = wordFailure(isFolderGone(error) ? 'folderGone' : 'notFound')
    return { kind: 'unknown', message, retryable: false, presentation: 'toast' }
  }
  const byStatus = judgeStatus(status, text, fallbackMessage)
  if (byStatus) return byStatus
  if (/timeout|请求超时/i.test(text)) return timeout
  if (isNetworkError(error)) {
    return { kind: 'network', message: networkFailureMessage(error, actionLabel ?? '操作'), retryable: true }
  }
  const message = text || fallbackMessage || wordFailure('unknown')
  return { kind: 'unknown', message, retryable: false, presentation: 'toast' }
}

/** The shell looks for a workspace's folder before anything else. The system's own words are for nobody to read. */
export function isFolderGone(error: unknown): boolean {
  return isGoneFromDisk(error) && messageOf(error).includes('realpath')
}

function isGoneFromDisk(error: unknown): boolean {
  return codeOf(error) === 'ENOENT' || messageOf(error).startsWith('ENOENT')
}

/** A failure of the agent runtime that goes by itself. */
function isTransientRuntimeFailure(error: unknown): boolean {
  if (memberOf(error, 'retryable') !== true) return false
  const category = memberOf(error, 'runtimeCategory')
  return category === 'TRANSPORT' || category === 'TIMEOUT' || hasTransientCode(error)
}

/** The shell tells developers what is wrong with a command. */
function wordRefusal(text: string): string | undefined {
  if (text.includes('已授权工作区内')) return wordFailure('outsideWorkspace')
  return /整读上限|text exceeds/.test(text) ? wordFailure('tooLarge') : undefined
}

function judgeStatus(status: number, text: string, fallback: string | undefined): Judgement | undefined {
  if (status >= 500) {
    return { kind: 'server', message: fallback || wordFailure('server'), retryable: true }
  }
  switch (status) {
    case 401:
      return { kind: 'auth', message: wordFailure('auth'), retryable: false, presentation: 'toast' }
    case 403:
      return { kind: 'permission', message: wordFailure('permission'), retryable: false, presentation: 'toast' }
    case 404:
      return { kind: 'not_found', message: fallback || wordFailure('notFound'), retryable: false }
    case 409:
      return { kind: 'conflict', message: fallback || wordFailure('conflict'), retryable: true }
    case 400:
    case 422:
      return { kind: 'validation', message: text || fallback || wordFailure('validation'), retryable: false }
    case 429:
      return { kind: 'rate_limit', message: wordFailure('rateLimit'), retryable: true }
    default:
      return undefined
  }
}
