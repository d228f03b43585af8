/*
 * Keeps banners and questions in lists and hands toasts to a toast controller. The lists are
 * shallow refs, so they are replaced, not changed in place, while each entry is shallowly reactive
 * and can change its own fields. Questions form a queue: the first is the active one, and
 * confirming, cancelling and typing act on it alone.
 */
import { shallowReactive, shallowRef } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { describeError } from '../diagnostics/ui-error.ts'
import { createToastController, type ToastController } from '../kit/toast-controller.ts'
import type { ClientBanner, ClientConfirmRequest, ClientFeedbackAdapter } from './feedback-requests.ts'

export interface HostBanner extends ClientBanner {
  actionLoading: boolean
}

export interface ActiveConfirm {
  readonly options: ClientConfirmRequest
  /** What has been typed of a typed confirmation. */
  confirmationValue: string
  /** How the last try failed. */
  error: string | null
  /**
   * True while `onOk` runs. Until it ends, the question can be neither confirmed again nor
   * cancelled.
   */
  loading: boolean
}

/** Holds what the page shows as feedback. Reading a member follows its changes. */
export interface FeedbackHost extends Required<ClientFeedbackAdapter> {
  readonly banners: readonly HostBanner[]
  readonly toastController: ToastController
  /** Questions wait for one another. */
  readonly activeConfirm: ActiveConfirm | null
  /** Somebody else is there: toasts leave, and nobody answers a question that waits. Banners are for everybody. */
  clear(): void
  runBannerAction(id: string): Promise<void>
  confirmActiveConfirm(): Promise<void>
  cancelActiveConfirm(): Promise<void>
  updateConfirmationValue(text: string): void
}

export function createFeedbackHost(): FeedbackHost {
  const toastController = createToastController()
  const banners = shallowRef<HostBanner[]>([])
  const confirms = shallowRef<ActiveConfirm[]>([])

  function dismissBanner(id: string) {
    banners.value = banners.value.filter((banner) => banner.id !== id)
  }

  /** Does nothing once the question has left. */
  function closer(confirm: ActiveConfirm) {
    return () => void (confirms.value = confirms.value.filter((waiting) => waiting !== confirm))
  }

  async function cancel(confirm: ActiveConfirm) {
    const close = closer(confirm)
    // The question leaves before `onCancel` runs, so a slow or failing handler can't hold it open;
    // a failure is only logged.
    close()
    try {
      await confirm.options.onCancel?.(close)
    } catch (error) {
      getLogger('FeedbackHost').error('Cancelling a question failed', error)
    }
  }

  return {
    toastController,
    get banners() {
      return banners.value
    },
    get activeConfirm() {
      return confirms.value[0] ?? null
    },

    configure() {},
    toast({ key, level, title, content, durationMs }) {
      // A title equal to the content would be shown twice, as for a banner without a description
      // that ends up as a toast. Without a title the content takes its place.
      const text = title ? { title, description: title === content ? undefined : content } : { title: content }
      // The key serves as the toast's id, which is how `destroy` finds it later.
      const id = toastController.show({ ...text, id: key, tone: level, durationMs })
      return () => toastController.dismiss(id)
    },
    destroy: (key) => toastController.dismiss(key),
    clear() {
      toastController.clear()
      // A question whose `onOk` is still running isn't cancelled, as that call will bring its own
      // outcome. It leaves the page like the others.
      const waiting = confirms.value.filter(({ loading }) => !loading)
      confirms.value = []
      for (const confirm of waiting) void cancel(confirm)
    },

    banner(banner) {
      const shown = shallowReactive({ ...banner, actionLoading: false })
      const position = banners.value.findIndex(({ id }) => id === banner.id)
      // A banner with a known id takes the place of the old one, so the order stays.
      if (position === -1) banners.value = [...banners.value, shown]
      else banners.value = banners.value.with(position, shown)
      // Compares the object, not the id: the function answered for a replaced banner doesn't
      // remove its successor.
      return () => void (banners.value = banners.value.filter((other) => other !== shown))
    },
    dismissBanner,
    async runBannerAction(id) {
      const banner = banners.value.find((other) => other.id === id)
      if (!banner || banner.actionLoading) return
      banner.actionLoading = true
      try {
        await banner.onAction?.()
      } catch (error) {
        // The failure is told in the banner itself, in place of its description.
        banner.description = describeError(error, '')
      } finally {
        banner.actionLoading = false
      }
    },

    confirm(options) {
      const confirm = shallowReactive({ options, confirmationValue: '', error: null, loading: false })
      confirms.value = [...confirms.value, confirm]
    },
    async confirmActiveConfirm() {
      const [confirm] = confirms.value
      // A second press while `onOk` runs is ignored, so the work isn't started twice.
      if (!confirm || confirm.loading) return
      const close = closer(confirm)
      confirm.loading = true
      confirm.error = null
      try {
        await confirm.options.onOk?.(close)
        // Reached only on success. If `onOk` has already called `close`, this finds nothing to
        // remove.
        close()
      } catch (error) {
        // The question stays first in the queue and shows why it failed, ready for another try.
        confirm.error = describeError(error, '')
      } finally {
        confirm.loading = false
      }
    },
    async cancelActiveConfirm() {
      const [confirm] = confirms.value
      if (confirm && !confirm.loading) await cancel(confirm)
    },
    updateConfirmationValue(text) {
      const [confirm] = confirms.value
      if (confirm) confirm.confirmationValue = text
    },
  }
}
