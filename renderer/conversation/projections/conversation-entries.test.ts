import { expect, test } from 'vitest'
import {
  aConversation,
  AGENT,
  anActivity,
  anApproval,
  anArtifact,
  anItem,
  aParticipant,
  aRun,
  CONVERSATION,
} from '../domain/conversation.fixture.ts'
import { ActivityId, ApprovalId, ArtifactId, ParticipantId, RunId } from '../domain/identifiers.ts'
import { PersistentOverlayMap } from '../domain/overlay-map.ts'
import type { ActivityKind, ConversationRun, ConversationSnapshot } from '../domain/snapshot.ts'
import { projectChatEntries } from './chat-entries.ts'
import { projectConversationEntries } from './conversation-entries.ts'

const RUN = RunId('run')
const USER = ParticipantId('user')

/** The names of the entries, with what stands beside them. */
const told = (
  snapshot: ConversationSnapshot,
  tell: (entry: ReturnType<typeof projectConversationEntries>[0]) => string,
) => projectConversationEntries(snapshot).map((entry) => `${entry.id} ${tell(entry)}`.trim())

test('an answer that grows leaves all other entries the same objects', () => {
  const runs = [aRun('run')]
  const approvals = [anApproval('approval')]
  const artifacts = [anArtifact('file')]
  const items = Array.from({ length: 100 }, (_, index) =>
    anItem(`item-${index}`, { text: 'text', runId: RUN, order: index }),
  )
  items[3] = anItem('item-3', { kind: 'approval', approvalId: ApprovalId('approval'), order: 3 })
  items[4] = anItem('item-4', { kind: 'tool', artifactIds: [ArtifactId('file')], order: 4 })
  const before = aConversation({ runs, approvals, artifacts, items })
  const entries = projectConversationEntries(before)
  expect(projectConversationEntries(before)).toBe(entries)

  const changed = { ...items[99]!, text: 'text and more' }
  const grown = projectConversationEntries({
    ...before,
    timeline: PersistentOverlayMap.set(before.timeline, changed.id, changed),
    runs: new Map(before.runs),
  })
  expect(grown.findIndex((entry, index) => entry !== entries[index])).toBe(99)
  expect(grown[99]!.text).toBe('text and more')

  // What an entry tells of others makes it anew, and no other one.
  const approval = anApproval('approval', { status: 'approved' })
  const approved = { ...before, approvals: new Map([[approval.id, approval]]) }
  const decided = projectConversationEntries(approved)
  expect(decided.filter((entry, index) => entry !== entries[index])).toMatchObject([{ approvalStatus: 'approved' }])
  const artifact = anArtifact('file', { name: 'b.txt' })
  const renamed = projectConversationEntries({ ...approved, artifacts: new Map([[artifact.id, artifact]]) })
  expect(renamed.filter((entry, index) => entry !== decided[index])).toMatchObject([{ id: 'item-4' }])
})

test('what has grown since the last look shows as it would in a first one', () => {
  const items = [
    anItem('question', { text: 'Which roof?', participantId: USER, runId: RUN }),
    anItem('empty', { runId: RUN, order: 1 }),
    anItem('thought', { kind: 'reasoning', text: ' ', runId: RUN, order: 2 }),
    anItem('answer', { text: 'Slate', runId: RUN, order: 3 }),
  ]
  const parts = { runs: [aRun('run', { status: 'running' })], artifacts: [anArtifact('file', { runId: RUN })] }
  const participants = [aParticipant({ id: USER, kind: 'user' }), aParticipant()]
  let now = aConversation({ ...parts, participants, items })
  projectConversationEntries(now)
  const changes = [
    { ...items[3]!, text: 'Slate, since it lasts' },
    { ...items[1]!, text: 'Let me see' },
    { ...items[2]!, text: 'Tiles are cheaper' },
    { ...items[3]!, text: 'Slate', runId: RunId('other') },
    { ...items[3]!, text: '' },
  ]
  for (const item of changes) {
    now = { ...now, timeline: PersistentOverlayMap.set(now.timeline, item.id, item) }
    const first = projectConversationEntries({ ...now, runs: new Map(now.runs) })
    expect(projectConversationEntries(now)).toEqual(first)
    expect(projectChatEntries(now, projectConversationEntries(now))).toEqual(
      projectChatEntries({ ...now, runs: new Map(now.runs) }, [...first]),
    )
  }
})

test('leaves out what says nothing, and what a run said of itself once it has ended', () => {
  const items = [
    anItem('blank', { kind: 'reasoning', text: ' \n' }),
    anItem('thought', { kind: 'reasoning', text: 'x' }),
    anItem('gone', { kind: 'status', text: 'x', runId: RUN }),
    anItem('still', { kind: 'status', text: 'x', runId: RunId('running') }),
    anItem('free', { kind: 'status', text: 'x' }),
    anItem('empty', { kind: 'status' }),
    anItem('condensed', {
      kind: 'status',
      runId: RUN,
      contextCompaction: { invocationId: 'i', status: 'running', loopIteration: 1 },
    }),
  ]
  const runs = [aRun('run', { status: 'completed' }), aRun('running')]
  expect(told(aConversation({ items, runs }), () => '')).toEqual(['thought', 'still', 'free', 'condensed'])
})

test('shows the artifacts of a run below its last word, once it has ended', () => {
  const runId = RUN
  const items = [
    anItem('question', { participantId: USER, text: 'x', runId }),
    anItem('interim', { participantId: AGENT, text: 'x', runId }),
    anItem('answer', { participantId: AGENT, text: 'x', runId, artifactIds: [ArtifactId('own')] }),
    anItem('tool', { kind: 'tool', participantId: AGENT, runId, artifactIds: [ArtifactId('own')] }),
  ]
  const participants = [aParticipant(), aParticipant({ id: USER, kind: 'user' })]
  const artifacts = [anArtifact('a', { runId }), anArtifact('own', { runId }), anArtifact('other')]
  const shown = (run: Partial<ConversationRun>, shownItems = items) =>
    told(aConversation({ participants, artifacts, items: shownItems, runs: [aRun('run', run)] }), (entry) =>
      entry.artifacts.map(({ id }) => id).join(),
    )
  expect(shown({ status: 'running' })).toEqual(['question', 'interim', 'answer', 'tool'])
  expect(shown({ status: 'completed' })).toEqual(['question', 'interim', 'answer own,a', 'tool own'])
  // Without a text it is the last thing that the agent did.
  expect(shown({ status: 'completed' }, [items[0]!, items[3]!])).toEqual(['question', 'tool own,a'])
})

test('stands in for runs that have said nothing', () => {
  const context = (activityKind: ActivityKind, participantId = AGENT) => ({
    conversationId: CONVERSATION,
    participantId,
    activityKind,
    executionScopeKey: 'scope',
  })
  const runs = [
    aRun('late', { status: 'waiting', wait: { reason: 'approval' }, startedAt: 9 }),
    aRun('early', { context: context('chat', ParticipantId('gone')), updatedAt: 5 }),
    aRun('approval', { status: 'waiting_approval' }),
    aRun('speaking'),
    aRun('delegated', { context: context('delegation') }),
    aRun('first', { status: 'failed', turnId: 'turn' }),
    aRun('second', { status: 'failed', turnId: 'turn', startedAt: 2, finishedAt: 7 }),
    // What a try has repeated by itself says nothing of its place among the others.
    aRun('bad', { status: 'failed', turnId: 'mended', attempt: 4 }),
    aRun('good', { status: 'completed', turnId: 'mended', startedAt: 2 }),
    aRun('recalled', { status: 'cancelled' }),
    aRun('stopped', { status: 'interrupted', updatedAt: 8 }),
    aRun('mission', { status: 'failed', context: context('mission') }),
  ]
  const items = [
    anItem('text', { text: 'x', participantId: AGENT, runId: RunId('speaking') }),
    anItem('notice', { kind: 'system', systemEvent: 'conversation.recalled', runId: RunId('recalled') }),
  ]
  const entries = projectConversationEntries(aConversation({ runs, items })).slice(items.length)
  expect(entries).toMatchObject([
    {
      id: 'active-run-response:early',
      status: 'streaming',
      participantKind: 'system',
      participantNameKey: 'desktop.vnext.conversation.unknownParticipant',
      occurredAt: 5,
    },
    { id: 'active-run-response:late', status: 'pending', runWaitReason: 'approval', participantName: 'Assistant' },
    { id: 'system-notice:run.failed:second', status: 'failed', occurredAt: 7 },
    { id: 'system-notice:run.interrupted:stopped', status: 'completed' },
  ])
  // They, too, stay the same objects.
  const again = projectConversationEntries(aConversation({ runs, items, participants: [] }))
  expect(again.slice(-2).every((entry) => entries.includes(entry))).toBe(true)
})

test('tells what is known of the approval and of the activity', () => {
  const run = aRun('run', { turnId: 'turn' })
  const approval = anApproval('approval', { activityId: ActivityId('a'), expiresAt: 0, title: 'Write?' })
  const items = [anItem('ask', { kind: 'approval', approvalId: approval.id, runId: RUN }), anItem('plain')]
  const [ask, plain] = projectConversationEntries(
    aConversation({ activities: [anActivity('a', { kind: 'mission' })], approvals: [approval], runs: [run], items }),
  )
  expect(ask).toMatchObject({
    turnId: 'turn',
    activityId: 'a',
    activityKind: 'mission',
    approvalTitle: 'Write?',
    approvalChoices: ['once', 'deny'],
  })
  expect(ask).not.toHaveProperty('approvalExpiresAt')
  expect(plain).toStrictEqual({
    id: 'plain',
    kind: 'message',
    status: 'completed',
    text: '',
    participantName: '',
    participantNameKey: 'desktop.vnext.conversation.unknownParticipant',
    participantKind: 'system',
    approvalChoices: [],
    artifacts: [],
    attachments: [],
    occurredAt: 1,
    updatedAt: 1,
  })
})
