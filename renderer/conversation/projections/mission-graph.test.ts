import { expect, test } from 'vitest'
import { aConversation, AGENT, anActivity, anApproval, aRun } from '../domain/conversation.fixture.ts'
import { ActivityId, ParticipantId } from '../domain/identifiers.ts'
import type { ConversationActivity, JsonValue } from '../domain/snapshot.ts'
import { activityCreatedAt, missionNodeKind, readDependencyActivityIds } from './mission-activities.ts'
import { projectMissionGraph } from './mission-graph.ts'
import { missionGraphFromSummary, summarizeMissionGraph } from './mission-summary.ts'

const below = (parent: string, fields: Partial<ConversationActivity> = {}): Partial<ConversationActivity> => ({
  kind: 'delegation',
  parentActivityId: ActivityId(parent),
  ...fields,
})

const mission = aConversation({
  activities: [
    anActivity('late', { kind: 'mission', status: 'completed', metadata: { created_at: 200 }, updatedAt: 300_000 }),
    anActivity('early', { kind: 'mission', title: 'Build', metadata: { created_at: 100, mission_id: 'm-1' } }),
    anActivity(
      'draft',
      below('early', { ownerParticipantId: AGENT, updatedAt: 120_000, metadata: { created_at: 110 } }),
    ),
    anActivity(
      'check',
      below('draft', {
        updatedAt: 130_000,
        metadata: { role: 'Verifier', depends_on: 'draft, draft,gone', started_at: 120 },
      }),
    ),
    anActivity('named', { kind: 'delegation', metadata: { mission_id: 'm-1', dependencies: ['check', null] } }),
    anActivity('plan', below('early', { status: 'waiting_approval', metadata: { node_kind: 'approval', task_id: 7 } })),
    anActivity('loop a', below('loop b')),
    anActivity('loop b', below('loop a')),
    anActivity('free', { kind: 'delegation' }),
  ],
  runs: [aRun('run', { context: { ...aRun('run').context, activityId: ActivityId('check') } })],
  approvals: [
    anApproval('answered', { status: 'approved', updatedAt: 900 }),
    anApproval('open', { updatedAt: 5, requestedBy: ParticipantId('gone') }),
    anApproval('elsewhere', { activityId: ActivityId('free') }),
  ],
})

test('draws each mission with everything that belongs to it', () => {
  const graph = projectMissionGraph(mission)
  expect(graph.frames).toMatchObject([
    { id: 'early', missionId: 'm-1', objective: 'Build', createdAt: 1, updatedAt: 130_000, cancellable: true },
    { id: 'late', missionId: 'late', endedAt: 300_000, cancellable: false },
  ])
  expect(graph.frames[0]!.nodeIds).toEqual(['named', 'plan', 'early', 'draft', 'check'])
  expect(graph.nodes.find(({ id }) => id === 'check')).toMatchObject({
    parentId: 'draft',
    dependencyIds: ['draft', 'gone'],
    kind: 'verifier',
    depth: 2,
    approvalIds: ['answered', 'open'],
    expandable: true,
  })
  expect(graph.nodes.find(({ id }) => id === 'draft')).toMatchObject({ ownerName: 'Assistant', depth: 1 })
  expect(graph.edges.map(({ id }) => id)).toEqual(['dependency:check:named', 'dependency:draft:check'])
  expect(graph.approvals).toMatchObject([
    { id: 'answered', kind: 'interaction', activityId: 'check', frameId: 'early', missionId: 'm-1' },
    { id: 'open', requestedByName: 'gone' },
    { id: 'mission-plan:plan', kind: 'mission_plan', taskId: '7', status: 'pending' },
  ])
  const focus = (name?: string) => projectMissionGraph(mission, name).focusFrameId
  expect([focus(), focus(' m-1 '), focus('early'), focus('free')]).toEqual(['late', 'early', 'early', undefined])
  expect(projectMissionGraph(aConversation())).toMatchObject({ frames: [], nodes: [], edges: [], approvals: [] })
})

test('a summary of one activity becomes a graph of its own', () => {
  const summary = summarizeMissionGraph(mission, 'early')!
  expect(summary).toMatchObject({
    missionId: 'm-1',
    startedAt: 100_000,
    nodes: [
      { id: 'early', depth: 0, ownerNameKey: 'desktop.vnext.conversation.unassigned' },
      { id: 'plan', depth: 1 },
      { id: 'draft', depth: 1, ownerName: 'Assistant' },
      { id: 'check', depth: 2, runCount: 1 },
    ],
    // What waits for the user comes first, whatever is newer.
    approvals: [{ id: 'open' }, { id: 'answered' }],
  })
  expect(summary.edges.map(({ id }) => id)).toEqual([
    'hierarchy:early:draft',
    'hierarchy:draft:check',
    'dependency:draft:check',
    'hierarchy:early:plan',
  ])
  expect(summarizeMissionGraph(mission, 'unknown')).toBeUndefined()

  const graph = missionGraphFromSummary(summary)
  expect(graph).toMatchObject({ conversationId: 'preview', focusFrameId: 'early', edges: [{ source: 'draft' }] })
  expect(graph.frames).toMatchObject([{ id: 'early', updatedAt: 130_000, cancellable: true }])
  expect(graph.nodes.map(({ kind, parentId, createdAt }) => [kind, parentId, createdAt])).toEqual([
    ['root', undefined, 100_000],
    ['worker', 'early', 100_001],
    ['worker', 'early', 100_001],
    ['worker', 'draft', 100_002],
  ])
})

test.for<[Record<string, JsonValue>, number]>([
  [{ created_at: 9_999_999_999 }, 9_999_999_999_000],
  [{ created_at: 1e10 }, 1e10],
  [{ created_at: 0, createdAt: -5, started_at: '1970-01-01T00:00:02Z' }, 2000],
  [{ created_at: 'soon' }, 1],
])('reads %o as the time %d', ([metadata, time]) => {
  expect(activityCreatedAt(anActivity('a', { metadata }))).toBe(time)
})

test('reads what producers write in their own ways', () => {
  const read = (metadata: Record<string, JsonValue>) => readDependencyActivityIds(anActivity('a', { metadata }))
  expect(read({ dependsOn: ' a ,b,, a' })).toEqual(['a', 'b'])
  expect(read({ dependency_activity_ids: null, dependencies: [1, ' b '] })).toEqual(['1', 'b'])
  expect(read({})).toEqual([])
  expect(missionNodeKind(anActivity('a', { metadata: { nodeKind: ' ', role: 'final SUMMARY' } }))).toBe('synthesis')
})
