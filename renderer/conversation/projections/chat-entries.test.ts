import { expect, test } from 'vitest'
import {
  aConversation,
  AGENT,
  anActivity,
  anItem,
  aParticipant,
  aRun,
  CONVERSATION,
} from '../domain/conversation.fixture.ts'
import { ActivityId, ParticipantId, RunId } from '../domain/identifiers.ts'
import { coordinationEntryAsMessage, projectChatEntries } from './chat-entries.ts'
import { projectConversationEntries } from './conversation-entries.ts'
import { anEntry, aQuestion } from './entry.fixture.ts'
import { confirmsPendingOutbound, mergePendingOutboundEntries } from './pending-outbound.ts'

test('shows the conversation alone, with one card for what a message gave to sub-agents', () => {
  const user = aParticipant({ id: ParticipantId('user'), kind: 'user' })
  const [first, second] = [RunId('first'), RunId('second')]
  const aDispatch = (id: string, dispatchActivityId: string) =>
    anItem(id, { kind: 'tool', runId: first, messageId: 'm', tool: { name: 'delegate', dispatchActivityId } })
  const snapshot = aConversation({
    participants: [user, aParticipant()],
    activities: [
      anActivity('mission', { kind: 'mission' }),
      anActivity('act-node:1'),
      ...['a', 'b', 'c'].map((id) => anActivity(id, { kind: 'delegation' })),
    ],
    runs: [aRun('first', { status: 'completed' }), aRun('second', { status: 'completed' })],
    items: [
      anItem('one', { participantId: user.id, text: 'x', runId: first }),
      anItem('two', { participantId: user.id, text: 'x', runId: second }),
      ...['a', 'b', 'c'].map((id) => aDispatch(`call ${id}`, id)),
      anItem('work', { activityId: ActivityId('mission') }),
      anItem('node', { participantId: user.id, activityId: ActivityId('act-node:1') }),
      anItem('answer', { participantId: AGENT, text: 'x', runId: second }),
    ],
  })
  const entries = projectConversationEntries(snapshot)
  const chat = projectChatEntries(snapshot, entries)
  expect(chat.map(({ id }) => id)).toEqual(['one', 'call a', 'two', 'answer'])
  expect(chat[1]!.subagentCluster!.tasks).toHaveLength(3)

  expect(projectChatEntries(snapshot, entries)).toBe(chat)
  const next = { ...snapshot, title: 'Another' }
  const again = projectChatEntries(next, projectConversationEntries(next))
  expect(again.every((entry, index) => entry === chat[index])).toBe(true)
})

test('shows a message from another conversation as that of its sender', () => {
  const context = {
    conversationId: CONVERSATION,
    participantId: AGENT,
    activityId: ActivityId('a'),
    activityKind: 'coordination' as const,
    executionScopeKey: 'scope',
  }
  const mara = aParticipant({ id: ParticipantId('mara'), displayName: 'Mara', avatar: 'mara.svg' })
  const parentRunId = RunId('parent')
  const runs = [
    aRun('parent', { context: { ...context, activityId: undefined, participantId: mara.id } }),
    aRun('run', { context: { ...context, parentRunId } }),
  ]
  const entry = anEntry('task', { kind: 'coordination', runId: undefined, activityId: context.activityId })
  const known = aConversation({ participants: [aParticipant(), mara], activities: [anActivity('a')], runs })
  const message = coordinationEntryAsMessage(known, entry)
  expect(message).toMatchObject({
    kind: 'message',
    participantKind: 'user',
    participantName: 'Mara',
    participantAvatar: 'mara.svg',
    runId: 'run',
  })
  expect(coordinationEntryAsMessage(known, entry)).toBe(message)
  expect(coordinationEntryAsMessage({ ...known, participants: new Map() }, entry).participantName).toBe('Quillstead')
  expect(coordinationEntryAsMessage({ ...known, runs: new Map() }, entry)).toBe(entry)
})

test('shows a message on its way before its answer, until the agent has it', () => {
  const sent = { entry: aQuestion('sent', { clientMessageId: 'command', runId: RunId('new') }) }
  const entries = [aQuestion('old'), anEntry('answer', { runId: RunId('new') })]
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id)
  expect(ids(mergePendingOutboundEntries(entries, [sent]))).toEqual(['old', 'sent', 'answer'])
  expect(ids(mergePendingOutboundEntries(entries.slice(0, 1), [sent]))).toEqual(['old', 'sent'])
  expect(mergePendingOutboundEntries(entries, [])).toBe(entries)

  const confirmed = [...entries, aQuestion('known', { clientMessageId: 'command' })]
  expect(mergePendingOutboundEntries(confirmed, [sent])).toBe(confirmed)
  expect(confirmsPendingOutbound(anEntry('agent', { clientMessageId: 'command' }), sent)).toBe(false)
})
