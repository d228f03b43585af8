/*
 * Keeps its state in a feedback host and draws it with a small Vue app of its own, which is
 * mounted only when the first toast or question comes.
 */
import { createApp, h, ref } from 'vue'
import FallbackFeedback from './FallbackFeedback.vue'
import { createFeedbackHost } from './feedback-host.ts'
import type { ClientFeedbackAdapter } from './feedback-requests.ts'

/** Shows feedback where the page itself doesn't: before its root component stands, and in small windows. */
export function createFallbackFeedback(): ClientFeedbackAdapter {
  const host = createFeedbackHost()
  const topOffset = ref(24)
  let isMounted = false
  const mount = () => {
    if (isMounted) return
    isMounted = true
    createApp(() => h(FallbackFeedback, { host, topOffset: topOffset.value })).mount(document.createElement('div'))
  }
  // Without a `banner` member here, `clientFeedback.banner` shows banners as toasts.
  return {
    toast(request) {
      mount()
      return host.toast(request)
    },
    confirm(request) {
      mount()
      host.confirm(request)
    },
    destroy: host.destroy,
    // May come before mounting: the ref keeps the offset until it is drawn.
    configure: (isDesktop) => void (topOffset.value = isDesktop ? 56 : 24),
  }
}
