import type { VNode } from 'vue'
import type { IconName } from '../kit/icons.ts'
import type { ToastTone } from '../kit/toast-controller.ts'

export interface ClientToastRequest {
  level: ToastTone
  /** A failure stands for its message. */
  content: string | Error
  title?: string
  /** Names the toast, to replace or close it. */
  key?: string
  /** Who shows it. */
  source?: string
  /** 0 keeps the toast until it is closed. */
  durationMs?: number
  /** Unless false, the same toast isn't shown again within two seconds. */
  dedupe?: boolean
}

export type ClientToastOptions = Omit<ClientToastRequest, 'level' | 'content'>

export interface ClientConfirmRequest {
  title?: string
  content?: string | VNode
  description?: string
  okText?: string
  cancelText?: string
  variant?: 'default' | 'warning' | 'danger'
  /** For "typed-confirm" the user has to type `confirmationText` first. */
  kind?: 'confirm' | 'alert' | 'typed-confirm'
  icon?: IconName
  confirmationLabel?: string
  confirmationText?: string
  /** The dialog stays busy until it is done, and open when it fails. */
  onOk?(close: () => void): unknown
  onCancel?(close: () => void): unknown
}

export interface ClientDeleteConfirmRequest extends Pick<
  ClientConfirmRequest,
  'title' | 'description' | 'okText' | 'onOk' | 'onCancel'
> {
  /** The kind of thing, as a noun. */
  targetType?: string
  targetName?: string
  /** True unless told otherwise. */
  irreversible?: boolean
}

export interface ClientBanner {
  id: string
  title?: string
  description?: string
  /** Such as "offline" or "degraded". */
  status?: string
  actionText?: string
  onAction?(): unknown
  dismissible?: boolean
}

/** Shows what the service asks for. Toasts and banners answer how to take them away. */
export interface ClientFeedbackAdapter {
  toast(request: ClientToastRequest & { content: string }): () => void
  confirm(request: ClientConfirmRequest): void
  banner?(banner: ClientBanner): () => void
  dismissBanner?(id: string): void
  destroy(key: string): void
  configure?(isDesktop: boolean): void
}
