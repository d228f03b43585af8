/*
 * Opens pictures in the image panel and keeps the panel's list current as the conversation grows.
 * Pictures from artifacts and texts come from one computed list, whose addresses the prefetcher
 * resolves. Attachments are shown alone, on a lease that is released when another replaces it, the
 * panel turns to something else or the scope ends. Watchers on the shown item handle release,
 * reopening and syncing, and a request counter makes an older opening give way to a newer one.
 */
import { computed, onScopeDispose, type Ref, watch } from 'vue'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import type { ConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import type { useSurfaceContent } from '../../../workbench-surfaces/surfaces/use-surface-content.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import { imageArtifactSource } from '../../projections/artifact-images.ts'
import type { WorkbenchImageItem } from '../definitions/workbench-images.ts'
import { slidesOf } from '../timeline/newest-slides.ts'
import type { TimelineImageRequest } from '../timeline/timeline-events.ts'
import { createArtifactImagePrefetcher } from './artifact-image-prefetcher.ts'
import { conversationImages, imageSourceKey } from './conversation-images.ts'

export interface TimelineImageInputs {
  conversationId: Readonly<Ref<string>>
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  artifactRevision: Readonly<Ref<string>>
  /** Answers an address that the page can load. */
  previewUrl: (artifactId: string) => Promise<string>
  attachmentPreviews: ConversationUiContext['attachmentPreviews']
  surfaces: Pick<ReturnType<typeof useConversationSurfaces>, 'active'>
  content: Pick<ReturnType<typeof useSurfaceContent>, 'openImageSurface' | 'syncImageSurfaceImages'>
}

type AttachmentRequest = Extract<TimelineImageRequest, { kind: 'attachment' }>

const SOURCE = 'ConversationWorkbenchRoute'

/** Opens the images of a conversation in their panel, and keeps the panel in step with the conversation. */
export function useTimelineImageOpening(inputs: TimelineImageInputs) {
  const { conversationId, entries, artifactRevision, attachmentPreviews, surfaces, content } = inputs
  // While an answer grows, the list stays the same as long as it has the same images.
  const listed = computed<readonly WorkbenchImageItem[]>((before) => {
    // On the first run `before` is undefined and no length equals it, so the new list is taken.
    // Later only id and src are compared, and handing back the old array keeps the watchers quiet.
    const now = conversationImages(entries.value)
    const isSame = now.length === before?.length && now.every(({ id, src }, index) => isItem(before[index]!, id, src))
    return isSame ? before : now
  })
  const prefetcher = createArtifactImagePrefetcher({
    images: listed,
    artifactRevision,
    resolveArtifactPreview: inputs.previewUrl,
  })
  /** The attachment in the panel. Its picture can be shown until it is let go. */
  let leased: { itemId: string; release: () => void } | undefined
  // The number of the newest request. An opening that finds another number after a wait has been
  // overtaken.
  let requests = 0

  const shownItemId = computed(() => {
    const shown = surfaces.active.value
    return shown?.kind === 'image' ? shown.input.resourceId : undefined
  })
  const shownAttachment = computed(() => (shownItemId.value ? findAttachment(shownItemId.value) : undefined))

  // An attachment being opened is entered in `leased` before its panel shows, so its own arrival
  // doesn't release it.
  watch(shownItemId, (id) => id !== leased?.itemId && letGo())
  onScopeDispose(letGo)
  // A panel that comes back has lost its picture.
  watch(
    () => shownAttachment.value?.contentRef.content_id,
    () => {
      // After a reload the panel has an id but no lease, so the attachment is acquired again. One
      // opened by a press already holds its lease and is skipped.
      if (shownAttachment.value && shownItemId.value !== leased?.itemId) void openTimelineImage(shownAttachment.value)
    },
    { immediate: true },
  )
  watch([shownItemId, prefetcher.images], keepInStep, { immediate: true })

  async function openTimelineImage(request: TimelineImageRequest): Promise<void> {
    const current = ++requests
    try {
      // The await keeps a rejection inside this try, where it is told or dropped.
      if (request.kind === 'attachment') return await openAttachment(request, () => current === requests)
      const wanted = findRequested(request)
      if (wanted && request.kind === 'artifact') {
        // An artifact needs its address before the panel opens, so this is awaited. Its neighbours
        // are fetched without waiting.
        await prefetcher.resolve(wanted.id)
        prefetcher.prefetchAround(wanted.id)
      }
      // Comes before the warning too, so an overtaken request neither opens nor says anything.
      if (current !== requests) return
      // The list is read only now, after the wait, so that it has what was resolved.
      if (wanted) await content.openImageSurface(prefetcher.images.value, wanted.id)
      else clientFeedback.warning(notPreviewable(), { source: SOURCE })
    } catch (error) {
      if (current === requests) tell(error)
    }
  }

  function findRequested(request: Exclude<TimelineImageRequest, AttachmentRequest>): WorkbenchImageItem | undefined {
    const own = request.kind === 'artifact' && listed.value.find(({ id }) => id === request.artifactId)
    if (own) return own
    // The same file may have been delivered several times, and is listed once.
    const key = imageSourceKey(request.kind === 'artifact' ? sourceOfArtifact(request.artifactId) : request.src)
    return key ? listed.value.find(({ src }) => imageSourceKey(src) === key) : undefined
  }

  function sourceOfArtifact(artifactId: string): string {
    // An entry with blocks is searched through those, one without them as a single part.
    const parts = entries.value.flatMap((entry) => entry.blocks ?? [entry])
    const artifact = parts.flatMap(({ artifacts }) => artifacts).find(({ id }) => id === artifactId)
    return artifact ? imageArtifactSource(artifact) : ''
  }

  async function openAttachment(request: AttachmentRequest, isNewest: () => boolean): Promise<void> {
    if (!attachmentPreviews) return void clientFeedback.warning(notPreviewable(), { source: SOURCE })
    const { contentRef, messageId, source } = request
    const name = request.title || request.alt || translate('desktop.vnext.surface.imageFallback')
    const lease = await attachmentPreviews.acquire({
      conversationId: request.conversationId || conversationId.value,
      contentRef,
      mediaType: contentRef.media_type,
      ...(source && { source }),
    })
    // A newer request came during the wait. This lease isn't in `leased`, so nothing else would
    // ever release it.
    if (!isNewest()) return lease.release()
    const before = leased
    const id = attachmentItemId(messageId, contentRef.content_id)
    // Has to be set before the panel opens: the watchers compare the shown id with it, and would
    // otherwise acquire the same attachment again.
    leased = { itemId: id, release: lease.release }
    const texts = { title: name, alt: request.alt || name }
    const item = { id, src: lease.url, ...texts, source: 'attachment', messageId: messageId ?? NO_MESSAGE } as const
    await content.openImageSurface([{ ...item, messageRole: 'user', order: 0, mimeType: contentRef.media_type }], id)
    // Released last, so the old picture stays loadable until the new one is in the panel.
    before?.release()
  }

  function keepInStep(): void {
    const itemId = shownItemId.value
    // An attachment isn't part of the list, and syncing would put the conversation's images in its
    // place.
    if (!itemId || itemId === leased?.itemId || shownAttachment.value) return
    // The reader may have moved to another picture within the panel, and that one counts before
    // the one it opened with.
    const selected = surfaces.active.value?.viewState.selectedId ?? itemId
    // Not awaited: if resolving changes the images, the watch on them calls this again.
    prefetcher.resolve(selected).catch(tell)
    prefetcher.prefetchAround(selected)
    content.syncImageSurfaceImages(prefetcher.images.value)
  }

  function findAttachment(itemId: string): AttachmentRequest | undefined {
    // An entry without a message id stands in with its own, as `q` does in q:attachment:1.
    for (const { id, messageId = id, attachments = [] } of entries.value) {
      const found = attachments.find(
        ({ contentRef }) => contentRef && attachmentItemId(messageId, contentRef.content_id) === itemId,
      )
      if (!found?.contentRef) continue
      const { contentRef, name, path } = found
      const named = { alt: name, title: name, ...(path && { source: path }) }
      return { kind: 'attachment', conversationId: conversationId.value, contentRef, messageId, ...named }
    }
    for (const { image, title } of entries.value.flatMap(slidesOf)) {
      // A slide has no message, so its id is built with the fallback: content 7 gives
      // message:attachment:7.
      if (attachmentItemId(undefined, image.content_id) !== itemId) continue
      return { kind: 'attachment', conversationId: conversationId.value, contentRef: image, alt: title, title }
    }
    return undefined
  }

  // Clearing the lease keeps a second call from releasing it twice, as when the panel closes and
  // the scope ends after it.
  function letGo(): void {
    leased?.release()
    leased = undefined
  }

  return { openTimelineImage }
}

function isItem(image: WorkbenchImageItem, id: string, src: string): boolean {
  return image.id === id && image.src === src
}

/** Slides belong to steps. */
const NO_MESSAGE = 'message'

/**
 * Opening and finding both build their ids here, and must agree for a panel that comes back to
 * find its attachment. An undefined message id takes the default.
 */
function attachmentItemId(messageId = NO_MESSAGE, contentId: string): string {
  return `${messageId}:attachment:${contentId}`
}

function notPreviewable(): string {
  return translate('desktop.chat.timeline.imageNotPreviewable')
}

function tell(error: unknown): void {
  clientFeedback.error(error, { source: SOURCE })
}
