/*
 * Builds small conversations in which tool calls hand work to delegated activities, and runs each
 * timeline item through the cluster builder. The first test covers several calls of one message:
 * which item carries the cluster, how its tasks are sorted and where their fields come from. The
 * second covers a lone call, with and without delegated children.
 */
import { expect, test } from 'vitest'
import { aConversation, anActivity, anItem, aParticipant, aRun, CONVERSATION } from './conversation.fixture.ts'
import { ActivityId, ParticipantId } from './identifiers.ts'
import type { ConversationActivity, ConversationSnapshot, ConversationTimelineItem, RunContext } from './snapshot.ts'
import { buildSubagentCluster } from './subagent-cluster.ts'

const aDelegation = (id: string, fields: Partial<ConversationActivity> = {}) =>
  anActivity(id, { kind: 'delegation', ...fields })

/**
 * The call is tied to its activity by dispatchActivityId and to its siblings by the shared
 * messageId. Fields come last, so a test can replace either one, or the whole tool.
 */
function aDispatch(id: string, dispatchActivityId: string, fields: Partial<ConversationTimelineItem> = {}) {
  const tool = { name: 'delegate', dispatchActivityId, arguments: { goal: `goal of ${id}` } }
  return anItem(id, { kind: 'tool', messageId: 'message', tool, ...fields })
}

/**
 * Results follow the order in which items were put into the map, not their order field.
 */
const clustersOf = (snapshot: ConversationSnapshot) =>
  [...snapshot.timeline.values()].map((item) => buildSubagentCluster(snapshot, item))

test('gathers everything that one message has given to sub-agents at the first of its calls', () => {
  const context: RunContext = {
    conversationId: CONVERSATION,
    participantId: ParticipantId('mara'),
    activityId: ActivityId('a'),
    activityKind: 'delegation',
    executionScopeKey: 'scope',
  }
  // Items and task indexes are deliberately out of order, and numbers come both as numbers and as
  // strings. The indexes 2, "1" and 0 must sort the tasks as c, b, a.
  const snapshot = aConversation({
    participants: [aParticipant({ id: context.participantId, displayName: 'Mara', avatar: 'mara.svg' })],
    activities: [
      aDelegation('a', { metadata: { task_index: 2, progress: 0.4, taskCount: '5' } }),
      aDelegation('b', {
        metadata: { task_index: '1', progress_percent: 250, objective: ' count ' },
        status: 'blocked',
      }),
      aDelegation('c', { metadata: { task_index: 0, name: 'Tester' }, status: 'completed' }),
    ],
    runs: [aRun('old', { context }), aRun('new', { context, updatedAt: 9 })],
    items: [
      aDispatch('third', 'c', { order: 3 }),
      aDispatch('first', 'a', { order: 1 }),
      aDispatch('second', 'b', { order: 2 }),
      aDispatch('other', 'b', { messageId: 'other' }),
    ],
  })
  // The calls were inserted as third, first, second. Only the one with order 1 carries the
  // cluster; the call of the other message comes fourth and isn't looked at.
  const [third, first, second] = clustersOf(snapshot)
  expect([third, second]).toEqual([undefined, undefined])
  // The total is the 5 that the metadata of "a" states, although only three tasks are known.
  expect(first).toMatchObject({ activityId: 'a', completedCount: 1, totalCount: 5 })
  // Progress 0.4 becomes 40, 250 is capped at 100, and a completed task shows 100 without stating
  // any. The objective is trimmed and goes before the goal of the call, and "blocked" shows as
  // running. Of two runs with the same context, the one updated at 9 is taken.
  expect(first!.tasks).toMatchObject([
    { name: 'Tester', goal: 'goal of third', status: 'completed', progress: 100 },
    { name: 'Quillstead', goal: 'count', status: 'running', progress: 100 },
    { name: 'Mara', avatar: 'mara.svg', runId: 'new', goal: 'goal of first', progress: 40, taskCount: 5, updatedAt: 9 },
  ])
  // Screens redraw only what is another object.
  expect(clustersOf({ ...snapshot, timeline: new Map(snapshot.timeline) })[1]).toBe(first)
})

test('shows what a single sub-agent has handed on, or else its own work', () => {
  const parentActivityId = ActivityId('a')
  const activities = [aDelegation('a', { title: 'Survey' }), anActivity('chat', { parentActivityId })]
  // Without a messageId there is no message to gather by, and without arguments the goal must come
  // from the activity's title.
  const items = [aDispatch('call', 'a', { messageId: undefined, tool: { name: 'delegate', dispatchActivityId: 'a' } })]
  const [alone] = clustersOf(aConversation({ activities, items }))
  expect(alone).toMatchObject({ totalCount: 1, tasks: [{ activityId: 'a', name: 'Quillstead', goal: 'Survey' }] })

  // Two delegated children take the place of "a" in the tasks. The "chat" child is still there but
  // isn't listed.
  const children = [aDelegation('b', { parentActivityId }), aDelegation('c', { parentActivityId })]
  const [cluster] = clustersOf(aConversation({ activities: [...activities, ...children], items }))
  expect(cluster!.tasks.map(({ activityId }) => activityId)).toEqual(['b', 'c'])
  // A call whose activity isn't made as a delegation gives no cluster.
  expect(clustersOf(aConversation({ activities: [anActivity('a')], items }))).toEqual([undefined])
})
