/*
 * Lets a member speak in a shared conversation through the Vue composables alone, with no
 * component around them. `openScreen` joins a test home, an agent with prepared turns, the
 * member's connection, and the composables for commands, for the open conversation and for the
 * actions on it. When the port announces a change, the selected conversation is opened again,
 * which keeps `seen` and `texts` current. The tests therefore send a command and then wait until
 * the state follows.
 */
import { type EffectScope, effectScope } from 'vue'
import { call, hold, refuse, type Turn } from '@quillstead/test-model-provider/turns'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MEMBER, openTestHome } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { addAgent } from '../../platform/agent-device/src/projects/agent/shared-agent.fixture.ts'
import type { SharedCommandRecord } from '../../renderer/features/shared-projects/drafts/shared-command-records.ts'
import {
  answerQuestion,
  archiveConversation,
  createConversation,
  renameConversation,
  sendMessage,
} from '../../renderer/features/shared-projects/workspace/shared-commands.ts'
import { answerTo, readQuestion } from '../../renderer/features/shared-projects/workspace/shared-question.ts'
import { useConversationActions } from '../../renderer/features/shared-projects/workspace/use-conversation-actions.ts'
import { useSharedCommands } from '../../renderer/features/shared-projects/workspace/use-shared-commands.ts'
import { useSharedConversation } from '../../renderer/features/shared-projects/workspace/use-shared-conversation.ts'
import { connectMember, roadTo } from './member-connection.ts'

/** What a member's screen holds, without the screen. */
async function openScreen(turns: readonly Turn[]) {
  const shared = openTestHome()
  const chat = await shared.conversation(true)
  await shared.addFiles({ 'plan.txt': 'one' })
  shared.begin()
  const provider = await addAgent(shared, turns)
  const port = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  const records = new Map<string, SharedCommandRecord>()
  // The composables get a scope of their own, as there is no component whose end would stop their
  // effects; the test's end does it here.
  const scope: EffectScope = effectScope()
  onTestFinished(() => scope.stop())
  const onFailure = vi.fn<(failure: unknown) => void>()
  const parts = scope.run(() => {
    const commands = useSharedCommands({
      port,
      principalId: MEMBER,
      origin: 'https://cloud.example',
      drafts: { removeSent() {}, giveBack() {} },
      // The journal is a map in memory, kept by command id. What is left in `records` are commands
      // that were remembered and not yet forgotten.
      openJournal: async () => ({
        remember: async (record) => void records.set(record.commandId, record),
        list: async () => [...records.values()],
        forget: async (commandId) => void records.delete(commandId),
      }),
    })
    const conversation = useSharedConversation({ port, isVisible: () => true, onFailure })
    const actions = useConversationActions({
      // Given as a function, so the newest snapshot is read at each call. It throws while no
      // conversation has been read, so `open` has to come first.
      snapshot: () => conversation.read.value!.snapshot,
      membership: () => ({ role: 'collaborator', principalId: MEMBER }),
      commands,
    })
    return { commands, conversation, actions }
  })!
  const { conversation } = parts
  // Goes by the selected id and not by `chat`, so that refreshing follows a test which opens
  // another conversation.
  const refresh = () => conversation.open(conversation.selectedId.value, true)
  port.subscribe(() => void refresh())
  await conversation.open(chat)
  const seen = () => conversation.read.value!.snapshot
  const texts = () => conversation.messages.value.map(({ text }) => text)
  return { ...parts, shared, port, provider, records, onFailure, seen, texts, chat }
}

test('a member asks, answers, stops and begins again, and each command is settled', async () => {
  const screen = await openScreen([
    [call('interaction_request', { kind: 'single_select', title: 'Which?', options: [{ value: 'a', label: 'A' }] })],
    ['You want A.'],
    [hold(), 'Never told.'],
  ])
  const { actions, seen, texts, port, provider, records } = screen
  expect(await actions.send(sendMessage(seen(), 'Help me choose'))).toBe(true)
  await vi.waitFor(() => expect(actions.question.value).toBeDefined())
  expect(actions.mayAnswer.value).toBe(true)
  const question = actions.question.value!
  // The question holds only a reference to its prompt. The content has to be fetched and decoded
  // before `answerTo` can make an answer of the chosen value.
  const prompt = readQuestion(await port.readContent(screen.conversation.read.value!, question.prompt_ref))!
  expect(prompt).toMatchObject({ title: 'Which?', kind: 'single_select' })
  expect(await actions.send(answerQuestion(seen(), question, answerTo(prompt, ['a'])))).toBe(true)
  await vi.waitFor(() => expect(texts()).toContain('You want A.'))

  await actions.send(sendMessage(seen(), 'Go on'))
  // The first request brought the question and the second 'You want A.', so the third is the one
  // that is held. Waiting for it makes sure that the work is under way before it is stopped.
  await vi.waitFor(() => expect(provider.requests).toHaveLength(3))
  const statuses = () => seen().runs.map(({ status }) => status)
  // Question and answer belong to one run, which is why there are two runs after three requests.
  await vi.waitFor(() => expect(statuses()).toEqual(['completed', 'running']))
  expect(await actions.stop()).toBe(true)
  await vi.waitFor(() => expect(statuses()).toEqual(['completed', 'cancelled']))
  // An empty journal shows that sending, answering and stopping have all been settled.
  expect(records.size).toBe(0)
  expect(screen.onFailure).not.toHaveBeenCalled()
})

test('work that has failed is done once more', async () => {
  const { actions, seen, texts } = await openScreen([[refuse(401)], [refuse(401)], ['Here it is.']])
  await actions.send(sendMessage(seen(), 'Write the programme'))
  await vi.waitFor(() => expect(actions.failed.value).toBeDefined())
  expect(await actions.retry()).toBe(true)
  // The list is compared as a whole: the message stands there once, so trying again doesn't repeat
  // it, and the failed attempt leaves no text behind.
  await vi.waitFor(() => expect(texts()).toEqual(['Write the programme', 'Here it is.']))
  expect(actions.failed.value).toBeUndefined()
})

test('a member begins a conversation, names it and puts it away', async () => {
  const { commands, conversation, port, seen } = await openScreen([])
  const beginning = createConversation()
  expect(await commands.send(beginning)).toBe('done')
  // From here on `seen` gives the new conversation. Without this step the name and the archiving
  // would go to `chat`.
  await conversation.open(beginning.conversationId)
  expect(await commands.send(renameConversation(seen(), 'Plan'))).toBe('done')
  expect(await commands.send(archiveConversation(seen()))).toBe('done')
  const { conversations } = await port.catalog()
  // The catalog also has the conversation that `openScreen` made, so the new one is looked up by
  // its id.
  const own = conversations.find(({ conversationId }) => conversationId?.value === beginning.conversationId)
  expect(own).toMatchObject({ title: 'Plan', archived: true })
  // An archived conversation takes no more messages. `send` resolves to 'refused' instead of
  // rejecting, and the refused command must not stay among the open ones.
  await expect(commands.send(sendMessage(seen(), 'Late'))).resolves.toBe('refused')
  expect(commands.open.value).toEqual([])
})
