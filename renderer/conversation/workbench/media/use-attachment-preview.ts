/*
 * Holds a lease on the preview of one attachment and gives out its URL, loading state and a way to
 * report a broken picture. A change of the attachment starts a load, which first lets go of the
 * former lease and timer. Failures that may pass lead to a delayed new load, and the end of the
 * scope releases what is held.
 */
import { computed, type ComputedRef, onScopeDispose, ref, watch } from 'vue'
import type { ContentRef } from '@quillstead/types/product-record'
import { AttachmentPreviewError, isImageAttachment } from '../../../shell/bridge/attachment-media.ts'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { IMAGE_LOAD_RETRY_DELAYS_MS } from './use-image-load-retry.ts'

export interface ShownAttachment {
  conversationId?: string | undefined
  mediaType?: string | undefined
  contentRef?: ContentRef | undefined
  /** Where it may be shown from. */
  source?: string | undefined
}

/** The URL of an attachment's picture while the calling component stands. */
export function useAttachmentPreview(attachment: () => ShownAttachment): {
  url: ComputedRef<string | undefined>
  isLoading: ComputedRef<boolean>
  /** The picture at the URL can't be drawn. */
  markBroken(): void
} {
  const { attachmentPreviews } = useConversationUiContext()
  const url = ref<string>()
  const phase = ref<'loading' | 'ready' | 'failed'>('failed')
  let release = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let retries = 0
  // Goes up whenever something is let go, so that a load still under way can tell that its result
  // is no longer wanted.
  let generation = 0

  // Compared as text, so a new object with equal contents doesn't load the picture again.
  const key = computed(() => {
    const { conversationId, mediaType, contentRef, source } = attachment()
    return JSON.stringify([conversationId, mediaType, contentRef, source])
  })
  watch(key, begin, { immediate: true })
  onScopeDispose(letGo)

  function begin(): void {
    // Only another attachment resets the count. A successful load doesn't, or a picture that loads
    // but can't be drawn would be asked for without end.
    retries = 0
    void load()
  }

  async function load(): Promise<void> {
    letGo()
    // Read after letting go, which has just raised it.
    const current = generation
    const wanted = attachment()
    phase.value = 'failed'
    if (!attachmentPreviews || !isImageAttachment(wanted) || !(wanted.contentRef || wanted.source)) return
    phase.value = 'loading'
    try {
      const lease = await attachmentPreviews.acquire(wanted)
      // A lease that comes too late was never stored, so it has to be given back here.
      if (current !== generation) return lease.release()
      release = lease.release
      url.value = lease.url
      phase.value = 'ready'
    } catch (error) {
      if (current === generation) retry(error instanceof AttachmentPreviewError && error.retryable)
    }
  }

  function retry(mayHelp: boolean): void {
    // Past the end of the list the delay is undefined, which ends the retries just as an error
    // that can't pass does.
    const delay = mayHelp ? IMAGE_LOAD_RETRY_DELAYS_MS[retries] : undefined
    phase.value = delay === undefined ? 'failed' : 'loading'
    if (delay === undefined) return
    retries++
    timer = setTimeout(load, delay)
  }

  function letGo(): void {
    generation++
    clearTimeout(timer)
    release()
    release = () => {}
    url.value = undefined
  }

  return {
    url: computed(() => url.value),
    isLoading: computed(() => phase.value === 'loading'),
    markBroken() {
      // The lease goes back before the wait, so the URL is undefined until the next load succeeds.
      letGo()
      retry(true)
    },
  }
}
