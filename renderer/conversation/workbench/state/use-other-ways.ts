import { computed, type Ref, shallowRef, watch } from 'vue'
import type { OtherWay } from '../../../agent-runtime/session/turn-recall.ts'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import type { ConversationEntry } from '../../domain/entry.ts'

const NONE: readonly OtherWay[] = []

/** Where the conversation has also gone on, by the entry after which the ways part. */
export function useOtherWays(
  controller: Readonly<Ref<ConversationController | undefined>>,
  entries: Readonly<Ref<readonly ConversationEntry[]>>,
  /** Without a conversation behind the screen. */
  samples: () => readonly OtherWay[] | undefined,
) {
  const ways = shallowRef(NONE)
  // They change with the user's messages, also when another window shows another way.
  const requests = computed(() => entries.value.filter(isRequest).map(idOf).join())

  watch(controller, () => (ways.value = NONE))
  watch(
    [controller, requests],
    async ([held], _before, onCleanup) => {
      let isLate = false
      onCleanup(() => (isLate = true))
      try {
        const found = (await held?.otherWays()) ?? NONE
        if (!isLate) ways.value = found
      } catch (error) {
        getLogger('OtherWays').warn('The other ways of a conversation could not be read', { error })
      }
    },
    { immediate: true },
  )

  return computed<ReadonlyMap<string, readonly OtherWay[]>>(() =>
    Map.groupBy(samples() ?? ways.value, ({ afterMessageId }) => lastBeforeNextRequest(entries.value, afterMessageId)),
  )
}

/** An empty text if the message isn't shown. */
function lastBeforeNextRequest(entries: readonly ConversationEntry[], messageId: string): string {
  const start = entries.findIndex((entry) => isRequest(entry) && idOf(entry) === messageId)
  if (start < 0) return ''
  const next = entries.findIndex((entry, index) => index > start && isRequest(entry))
  return entries.at(next < 0 ? -1 : next - 1)!.id
}

function isRequest({ kind, participantKind, localSubmission }: ConversationEntry): boolean {
  return kind === 'message' && participantKind === 'user' && !localSubmission
}

function idOf({ messageId, turnId, id }: ConversationEntry): string {
  return messageId ?? turnId ?? id
}
