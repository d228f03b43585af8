import { computed, nextTick, ref, shallowRef } from 'vue'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import type { SeenConversations } from './seen-conversations.ts'
import { contentKey, MAX_SHOWN_MESSAGES, type MessageTexts, readMessageTexts } from './message-texts.ts'

export type ConversationPort = Pick<
  SharedProjectConnection,
  'openConversation' | 'refreshConversation' | 'readContent' | 'acknowledgeSeen'
>

export interface ShownMessage {
  readonly id: string
  readonly role: 'user' | 'assistant' | 'system_notice'
  readonly participantId?: string
  /** Missing until it has been read. */
  readonly text?: string
  readonly status: 'streaming' | 'committed' | 'partial'
}

interface Options {
  port: ConversationPort
  /** Whether the member has the conversation before their eyes. */
  isVisible: () => boolean
  onFailure: (failure: unknown) => void
  /** From the last connection. It shows until the same conversation has been read by this one. */
  former?: Pick<SeenConversations, 'read' | 'texts'>
}

/**
 * The conversation that a member looks at. What comes late, after another one was chosen, is closed again. The connection
 * gets no signals: others use it too.
 */
export function useSharedConversation({ port, isVisible, onFailure, former }: Options) {
  const selectedId = ref(former?.read?.snapshot.conversation_id ?? '')
  const held = shallowRef(former?.read)
  const texts = shallowRef<MessageTexts>(former?.texts ?? new Map())
  const isReading = ref(false)
  let isClosed = false
  let reads = 0
  let fillings = 0

  const read = computed(() => (held.value?.snapshot.conversation_id === selectedId.value ? held.value : undefined))
  /** Whether this connection has read it, and can read more of it. */
  const isCurrent = computed(() => read.value !== undefined && read.value !== former?.read)
  /** By message. A growing answer has another content each time, and until that is read its last text stays. */
  let lastTexts: ReadonlyMap<string, string | undefined> = new Map()
  const shownMessages = () => read.value?.snapshot.messages.slice(-MAX_SHOWN_MESSAGES) ?? []
  const messages = computed(() =>
    shownMessages().map(
      ({ message_id: id, role, participant_id: participantId, content_ref, status }): ShownMessage => ({
        id,
        role,
        participantId,
        text: texts.value.get(contentKey(content_ref)) ?? lastTexts.get(id),
        status,
      }),
    ),
  )

  async function open(id: string, isRefresh = false): Promise<void> {
    if (isClosed || (isRefresh && id !== selectedId.value)) return
    if (!isRefresh) fillings++
    selectedId.value = id
    const generation = ++reads
    const isWanted = () => !isClosed && generation === reads
    isReading.value = true
    try {
      const last = held.value
      const isSame = isRefresh && isCurrent.value
      const next = await (isSame ? port.refreshConversation(last!) : port.openConversation(id))
      if (!isWanted()) return next.close()
      held.value = next
      if (last !== next) last?.close()
      await fillTexts(next)
    } catch (failure) {
      if (isWanted()) onFailure(failure)
    } finally {
      if (isWanted()) {
        isReading.value = false
        void acknowledgeSeen()
      }
    }
  }

  async function fillTexts(next: SharedConversationRead): Promise<void> {
    const filling = ++fillings
    const isWanted = () => !isClosed && filling === fillings
    const filled = await readMessageTexts(next, texts.value, (content) => port.readContent(next, content), isWanted)
    if (!filled) return
    texts.value = filled
    lastTexts = new Map(
      shownMessages().map(({ message_id, content_ref }) => [message_id, filled.get(contentKey(content_ref))]),
    )
  }

  const isSeen = () => !isClosed && isCurrent.value && !isReading.value && isVisible()

  /** Tells the home how far the member has seen, once it is on the screen. */
  async function acknowledgeSeen(): Promise<void> {
    if (!isSeen()) return
    const generation = reads
    await nextTick()
    if (!isSeen() || generation !== reads) return
    try {
      await port.acknowledgeSeen(read.value!)
    } catch (failure) {
      if (!isClosed && generation === reads) onFailure(failure)
    }
  }

  function close(): void {
    isClosed = true
    isReading.value = false
    texts.value = new Map()
    held.value?.close()
    held.value = undefined
  }

  return { selectedId, read, isCurrent, texts, messages, isReading, open, acknowledgeSeen, close }
}
