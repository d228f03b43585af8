/*
 * Lets the user page through the retained conversations of an ended sharing, read one of them, and
 * download contents. open has to succeed first, then openConversation, because the later actions
 * use the history and the conversation these have stored. All of them go through one run, which
 * shares a busy state and an error and hands each action its abort signal. Texts are read for the
 * messages in view only, within limits on their size.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectedMessage } from '@quillstead/types/projection'
import { openDesktopExportWriter } from '../hosted/files/desktop-export-writer.ts'
import { projectExportFileName } from '../hosted/files/project-export-writer.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import { useSingleAction } from '../use-single-action.ts'
import { type RetainedCatalogPage, type RetainedHistory, RetainedHistoryReader } from './retained-history.ts'
import type { SharingDevice } from './sharing-device.ts'

const MESSAGES_PAGE = 20
const MAX_TEXT_BYTES = 256 * 1024
/**
 * Eight messages of the greatest length, 256 KiB each, fill a page. A ninth is then shown as too
 * long, although it would fit alone.
 */
const MAX_PAGE_BYTES = 2 * 1024 * 1024
const MAX_RECORD_BYTES = 1024 * 1024

/** A text, or that it is too long to be shown. */
export type ShownText = { text: string } | { isLong: true }

/** The conversations that were kept when sharing ended, one of them open. */
export function useRetainedHistory(workspaceId: string, operationId: string, device: SharingDevice) {
  const { isBusy, error, run } = useSingleAction('sharedProject.historyUnavailable')
  const history = shallowRef<RetainedHistory>()
  const page = shallowRef<RetainedCatalogPage>()
  /** Where the earlier pages begin, and this one. */
  const cursors = shallowRef<(string | undefined)[]>([undefined])
  const conversation = shallowRef<SharedConversationRead>()
  const messagePage = ref(0)
  /** Of messages by their ids, and of records by those of their contents. */
  const texts = shallowRef<ReadonlyMap<string, ShownText>>(new Map())
  onScopeDispose(() => history.value?.close())

  function showText(id: string, text: ShownText): void {
    // The map is copied because a shallowRef notices a new value, not a change inside the old one.
    texts.value = new Map(texts.value).set(id, text)
  }

  // Needs an open history and an open conversation. The size is checked by the callers, before
  // anything is fetched.
  async function read(content: ContentRef, signal: AbortSignal): Promise<ShownText> {
    const bytes = await history.value!.readContent(conversation.value!, content, signal)
    const text = new TextDecoder().decode(bytes)
    // The raw bytes are overwritten once they are decoded. The string lives on in texts.
    bytes.fill(0)
    return { text }
  }

  function messages(): readonly ProjectedMessage[] {
    // Page 2 starts at message 40 and ends before message 60. Past the end, or with no
    // conversation, the result is empty.
    const start = messagePage.value * MESSAGES_PAGE
    return conversation.value?.snapshot.messages.slice(start, start + MESSAGES_PAGE) ?? []
  }

  async function readMessages(signal: AbortSignal): Promise<void> {
    // Starting from an empty map lets go of the texts of the page before.
    texts.value = new Map()
    let bytes = 0
    for (const { message_id, content_ref } of messages()) {
      const length = Number(content_ref.byte_length)
      // A message that doesn't fit adds nothing to the sum, so shorter ones after it can still be
      // shown.
      const fits = length <= MAX_TEXT_BYTES && bytes + length <= MAX_PAGE_BYTES
      if (fits) bytes += length
      showText(message_id, fits ? await read(content_ref, signal) : { isLong: true })
      // Stops an aborted action before it reads the next message.
      signal.throwIfAborted()
    }
  }

  async function showPage(next: (string | undefined)[], signal: AbortSignal): Promise<void> {
    // The cursors change only after the page has arrived. If the request fails, both still belong
    // together.
    page.value = await history.value!.catalog(next.at(-1), signal)
    cursors.value = next
  }

  return {
    isBusy,
    error,
    page,
    cursors,
    conversation,
    messagePage,
    texts,
    messages,
    // With 45 messages, page 1 has more after it, as 40 is less than 45. Page 2 hasn't, as 60 is
    // not.
    hasMoreMessages: () =>
      (messagePage.value + 1) * MESSAGES_PAGE < (conversation.value?.snapshot.messages.length ?? 0),

    open: () =>
      run(async (signal) => {
        await device.ready('project_sharing:history')
        const codec = await device.loadCodec()
        const opened = await new RetainedHistoryReader(device.send, codec).open(workspaceId, operationId, signal)
        // Nobody holds a history that arrives too late, so it is closed at once.
        if (signal.aborted) return opened.close()
        history.value?.close()
        history.value = opened
        page.value = opened.initialPage
        cursors.value = [undefined]
        conversation.value = undefined
      }),

    // Cursors only lead forward, so the way back is kept as a list: going on appends the next one,
    // going back drops the last and reads the one before it.
    nextPage: () => run((signal) => showPage([...cursors.value, page.value!.next], signal)),
    previousPage: () => run((signal) => showPage(cursors.value.slice(0, -1), signal)),

    openConversation: (id: string) =>
      run(async (signal) => {
        const opened = await history.value!.openConversation(id, signal)
        if (signal.aborted) return opened.close()
        conversation.value?.close()
        conversation.value = opened
        // Has to be set before readMessages, which takes its messages from this page.
        messagePage.value = 0
        await readMessages(signal)
      }),

    turnMessages: (by: 1 | -1) =>
      run((signal) => {
        // The range isn't checked here. The caller goes on only while hasMoreMessages holds, and
        // back only from a page above 0.
        messagePage.value += by
        return readMessages(signal)
      }),

    showRecord: (content: ContentRef) =>
      run(async (signal) => {
        const fits = Number(content.byte_length) <= MAX_RECORD_BYTES
        // Kept under the content's id, beside the texts of the messages, until the next page of
        // messages empties the map.
        showText(content.content_id, fits ? await read(content, signal) : { isLong: true })
      }),

    download: (content: ContentRef, name: string) =>
      run(async (signal) => {
        const fileName = projectExportFileName(content.media_type, name)
        const destination = await openDesktopExportWriter(fileName, { contentByteLength: content.byte_length })
        if (!destination) return
        if (signal.aborted) return destination.abort()
        // The content goes to the destination and not into texts, so the limits for shown texts
        // don't apply.
        await history.value!.downloadContent(conversation.value!, content, destination, signal)
      }),
  }
}

export type RetainedHistoryPage = ReturnType<typeof useRetainedHistory>
