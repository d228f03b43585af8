/*
 * Checks the names, title and sync state that the screen reads before a conversation exists and
 * once one is there, and how the landing writes a date. The state is made once and read again
 * after its input refs change, so the test also proves that the values follow their sources.
 */
import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aConversation } from '../../domain/conversation.fixture.ts'
import { landingDateLabel, useConversationWorkbenchRouteState } from './use-route-state.ts'

test('speaks of the conversation, and of a new one as long as there is none', async () => {
  // The expected texts are English, so the locale has to be set before the first read.
  await setInterfaceLocale('en-US')
  const conversationId = ref('')
  const controllerSnapshot = shallowRef<ConversationControllerSnapshot>()
  const none = shallowRef(undefined)
  const state = useConversationWorkbenchRouteState({ conversationId, controllerSnapshot, creation: none, scene: none })
  const { title, participantName, workspaceName, syncState } = state
  const shown = () => [title, participantName, workspaceName, syncState].map(({ value }) => value)
  expect(shown()).toEqual(['New task', 'AI Assistant', 'Choose a working directory', 'idle'])

  conversationId.value = 'c-7'
  const conversation = { conversation: aConversation({}), connection: 'loading', entries: [] }
  // Only what the state reads is filled in, hence the cast.
  controllerSnapshot.value = {
    conversation,
    participant: { name: 'Ida' },
    workspace: { name: 'Studio' },
  } as unknown as ConversationControllerSnapshot
  // The title comes from the fixture, so any string will do, while the connection 'loading' has to
  // come out as 'syncing'.
  expect(shown()).toEqual([expect.any(String), 'Ida', 'Studio', 'syncing'])
  controllerSnapshot.value = {
    ...controllerSnapshot.value,
    conversation: { ...conversation, conversation: { ...conversation.conversation, title: '' } },
  } as unknown as ConversationControllerSnapshot
  expect(title.value).toBe('Conversation c-7')
})

test('writes the day as the landing shows it', () => {
  // Date counts months from 0, so 6 is July.
  expect(landingDateLabel(new Date(2026, 6, 8))).toBe('2026.07.08')
})
