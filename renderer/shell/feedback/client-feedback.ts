import { messageOf } from '../diagnostics/thrown-values.ts'
import { isNetworkError, networkFailureMessage, normalizeUiError } from '../diagnostics/ui-error.ts'
import { translate } from '../text/translate.ts'
import { createFallbackFeedback } from './fallback-feedback.ts'
import type {
  ClientBanner,
  ClientConfirmRequest,
  ClientDeleteConfirmRequest,
  ClientFeedbackAdapter,
  ClientToastOptions,
  ClientToastRequest,
} from './feedback-requests.ts'

export type * from './feedback-requests.ts'

/** Every toast, question and banner of the page goes through here. */
export const clientFeedback = {
  /** Whoever shows feedback from now on, and for which client. */
  configure(isDesktop: boolean, newAdapter?: ClientFeedbackAdapter): void {
    if (newAdapter) adapter = newAdapter
    document.body.classList.toggle('quillstead-desktop-client', isDesktop)
    currentAdapter().configure?.(isDesktop)
  },

  /** Without an adapter the service shows everything by itself. */
  setAdapter(newAdapter?: ClientFeedbackAdapter | null): void {
    adapter = newAdapter ?? undefined
  },

  /** Answers how to close the toast, or nothing when it is not shown. */
  toast(request: ClientToastRequest): (() => void) | undefined {
    const { level, content } = request
    const shown =
      level === 'error' && isNetworkError(content)
        ? { ...request, level: 'info' as const, title: undefined, content: networkFailureMessage(content), key: OUTAGE }
        : { ...request, content: typeof content === 'string' ? content : messageOf(content) }
    const key = shown.key ?? `${shown.level}:${shown.source ?? 'global'}:${shown.content}`
    if (shown.dedupe !== false && wasJustShown(key)) return undefined
    return currentAdapter().toast(shown)
  },

  success: (content: string, options?: ClientToastOptions) =>
    clientFeedback.toast({ ...options, level: 'success', content }),
  info: (content: string, options?: ClientToastOptions) => clientFeedback.toast({ ...options, level: 'info', content }),
  warning: (content: string, options?: ClientToastOptions) =>
    clientFeedback.toast({ ...options, level: 'warning', content }),

  /** Words any failure for the user. An outage is told calmly, once for all who meet it; a cancellation isn't told. */
  error(failure: unknown, options: ClientToastOptions = {}): (() => void) | undefined {
    const { kind, message, retryable } = normalizeUiError(failure, { source: options.source })
    if (kind === 'cancelled') return undefined
    return retryable && PASSING_TROUBLE.includes(kind)
      ? clientFeedback.toast({ ...options, level: 'info', content: message, key: options.key ?? OUTAGE })
      : clientFeedback.toast({ ...options, level: 'error', content: message })
  },

  /** Stays until the answered function is called. */
  loading(content: string, options?: ClientToastOptions): () => void {
    return clientFeedback.toast({ ...options, level: 'loading', content, dedupe: false }) ?? (() => {})
  },

  confirm(request: ClientConfirmRequest): void {
    currentAdapter().confirm(request)
  },

  /**
   * Resolves to the user's answer. When `onOk` fails it rejects, although the dialog stays open for another try: do all
   * the work in `onOk`.
   */
  confirmAsync: (request: ClientConfirmRequest) => answerOf(clientFeedback.confirm, request),

  alert(request: ClientConfirmRequest): void {
    clientFeedback.confirm({ ...request, kind: 'alert' })
  },

  confirmDelete(request: ClientDeleteConfirmRequest): void {
    const { title, description, okText, onOk, onCancel, irreversible = true } = request
    const names = {
      targetType: request.targetType || translate('desktop.shared.common.project'),
      targetName: request.targetName ? `「${request.targetName}」` : '',
    }
    const question = irreversible
      ? translate('desktop.shared.common.deleteIrreversible', names)
      : translate('desktop.shared.common.deleteRemovable', names)
    clientFeedback.confirm({
      title: title || translate('desktop.shared.common.deleteConfirmTitle'),
      content: description || question,
      okText: okText || translate('desktop.shared.common.delete'),
      variant: 'danger',
      onOk,
      onCancel,
    })
  },

  confirmDeleteAsync: (request: ClientDeleteConfirmRequest) => answerOf(clientFeedback.confirmDelete, request),

  /** Answers how to take the banner away. */
  banner(banner: ClientBanner): () => void {
    const { banner: show } = currentAdapter()
    if (show) return show(banner)
    const { id, title = '', description, status } = banner
    const level = status === 'degraded' ? 'error' : status === 'offline' ? 'warning' : 'info'
    const toast = { key: `banner:${id}`, title, level, durationMs: 0, dedupe: false } as const
    return clientFeedback.toast({ ...toast, content: description || title }) ?? (() => {})
  },

  dismissBanner(id: string): void {
    currentAdapter().dismissBanner?.(id)
  },

  destroy(key: string): void {
    currentAdapter().destroy(key)
  },
}

export const {
  configure: configureClientFeedback,
  setAdapter: setClientFeedbackAdapter,
  toast: showClientToast,
  confirm: showClientConfirm,
  confirmAsync: requestClientConfirm,
  alert: showClientAlert,
  confirmDelete: showClientDeleteConfirm,
  confirmDeleteAsync: requestClientDeleteConfirm,
  banner: showClientBanner,
  dismissBanner: dismissClientBanner,
} = clientFeedback

const OUTAGE = 'connection-unavailable'
const PASSING_TROUBLE = ['network', 'timeout', 'server', 'rate_limit']
const DEDUPE_MS = 2000
const FORGET_MS = 8000
const MAX_REMEMBERED = 200

let adapter: ClientFeedbackAdapter | undefined
let fallback: ClientFeedbackAdapter | undefined
const shownAt = new Map<string, number>()

function currentAdapter(): ClientFeedbackAdapter {
  return adapter ?? (fallback ??= createFallbackFeedback())
}

/** A toast that keeps coming shows every two seconds, not never. */
function wasJustShown(key: string): boolean {
  const now = Date.now()
  if (now - (shownAt.get(key) ?? -Infinity) < DEDUPE_MS) return true
  shownAt.set(key, now)
  if (shownAt.size >= MAX_REMEMBERED) {
    for (const [old, time] of shownAt) if (now - time > FORGET_MS) shownAt.delete(old)
  }
  return false
}

type Question = Pick<ClientConfirmRequest, 'onOk' | 'onCancel'>

function answerOf<Request extends Question>(ask: (request: Request) => void, request: Request): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>()
  ask({
    ...request,
    async onOk(close?: () => void) {
      try {
        await request.onOk?.(close ?? (() => {}))
      } catch (error) {
        reject(error)
        throw error
      }
      close?.()
      resolve(true)
    },
    async onCancel(close?: () => void) {
      await request.onCancel?.(close ?? (() => {}))
      close?.()
      resolve(false)
    },
  })
  return promise
}
