/*
 * Checks the detail that the panel of one activity shows, using snapshots built by the fixture's
 * makers. The first test sets up a family of activities and reads many parts of the result from
 * it. The later ones vary a single rule each: order at equal times, closing words, progress, and
 * short result rows. The detail comes from projectActivityDetail, and the functions for progress
 * and result rows are also called directly.
 */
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
import { ActivityId, ParticipantId, RunId } from '../domain/identifiers.ts'
import type { ConversationRun, JsonValue } from '../domain/snapshot.ts'
import { projectActivityDetail } from './activity-detail.ts'
import { activityProgress, activityResultData } from './activity-values.ts'

/**
 * Gives a whole context. Another participant or a parent run must come in through fields, because
 * a second context spread into the same run would replace this one.
 */
const inActivity = (id: string, fields: Partial<ConversationRun['context']> = {}) => ({
  context: {
    conversationId: CONVERSATION,
    participantId: AGENT,
    activityId: ActivityId(id),
    activityKind: 'delegation' as const,
    executionScopeKey: 'scope',
    ...fields,
  },
})

// The scope of 'a' holds a, b and c, which were called in one message, and 'below', which hangs
// under c. 'other' has no link to them, so its run and its message stay out.
test('gathers what was begun together, and everything below it', () => {
  const aDelegation = (id: string, metadata = {}, parent?: string) =>
    anActivity(id, {
      kind: 'delegation',
      title: id,
      metadata,
      parentActivityId: parent ? ActivityId(parent) : undefined,
    })
  // The items are listed as c, a, b further down, but their order fields make it a, b, c, so the
  // places of the calls are 0, 1 and 2.
  const aDispatch = (id: string, order: number) =>
    anItem(`call ${id}`, {
      kind: 'tool',
      order,
      occurredAt: 20,
      messageId: 'message',
      tool: { name: 'delegate', dispatchActivityId: id, arguments: { goal: `goal of ${id}` } },
    })
  // The snapshot has no such participant, so run c must fall back to the general name.
  const gone = ParticipantId('gone')
  const snapshot = aConversation({
    participants: [aParticipant()],
    activities: [
      aDelegation('a', { progress: 0.4 }),
      aDelegation('b', { objective: 'count', task_index: 5 }),
      aDelegation('c'),
      aDelegation('below', {}, 'c'),
      aDelegation('other'),
    ],
    runs: [
      aRun('run b', { ...inActivity('b'), status: 'completed', startedAt: 3 }),
      aRun('run c', { ...inActivity('c', { participantId: gone }), status: 'failed' }),
      aRun('run a', inActivity('a')),
      aRun('run below', { ...inActivity('below', { parentRunId: RunId('run c') }), status: 'interrupted' }),
      aRun('run other', inActivity('other')),
    ],
    approvals: [
      anApproval('counts', { activityId: ActivityId('below') }),
      anApproval('by its run only', { runId: RunId('run a') }),
    ],
    artifacts: [
      anArtifact('old', { runId: RunId('run c') }),
      anArtifact('new', { activityId: ActivityId('a'), updatedAt: 9 }),
    ],
    items: [
      aDispatch('c', 3),
      aDispatch('a', 1),
      aDispatch('b', 2),
      anItem('said', { text: 'x', runId: RunId('run b'), participantId: AGENT, occurredAt: 20 }),
      anItem('nobody', { activityId: ActivityId('below'), text: 'y' }),
      anItem('elsewhere', { text: 'z', runId: RunId('run other') }),
    ],
  })
  // Run below gets no assignment in the timeline, as its activity names no objective and no call
  // began it. For run b the objective in the metadata goes before the goal in the call.
  const detail = projectActivityDetail(snapshot, 'a')!
  // Completed, failed and interrupted runs have all ended, which makes 3 of 4. The 40 is the 0.4
  // in a's own metadata, not the 75 that the runs would give. The approval that names only a run
  // isn't counted.
  expect(detail).toMatchObject({
    stage: 'running',
    progress: 40,
    completedRuns: 3,
    totalRuns: 4,
    failedRuns: 2,
    pendingApprovals: 1,
    cancellable: true,
  })
  // Run a has index 0 from its call, run below has no call and gets 0 too, run c has 2, and run b
  // has 5, since task_index goes before the place of the call.
  expect(detail.runs.map(({ id, participantName, progress }) => [id, participantName, progress])).toEqual([
    ['run a', 'Assistant', 40],
    ['run below', 'Assistant', 0],
    ['run c', '临时协作者', 0],
    ['run b', 'Assistant', 100],
  ])
  // 'old' is found by its run alone, 'new' by its activity.
  expect(detail.artifacts.map(({ id }) => id)).toEqual(['new', 'old'])
  // At the same time, the work comes before what is said about it.
  expect(detail.timelineEntries.map(({ id, text }) => [id, text])).toEqual([
    ['nobody', 'y'],
    ['delegation-assignment:run a', 'goal of a'],
    ['delegation-assignment:run b', 'count'],
    ['delegation-assignment:run c', 'goal of c'],
    ['said', 'x'],
  ])
  // 'said' names no activity and is found through run b.
  expect(detail.events).toMatchObject([
    { id: 'said', participantName: 'Assistant' },
    { id: 'nobody', participantName: '', participantNameKey: 'desktop.vnext.conversation.system' },
  ])
  // The copied snapshot holds the same runs and items, so the entries must be the very same
  // objects, not just equal ones.
  const again = projectActivityDetail({ ...snapshot }, 'a')!.timelineEntries
  expect(again.every((entry, index) => entry === detail.timelineEntries[index])).toBe(true)
  expect(projectActivityDetail(snapshot, 'unknown')).toBeUndefined()
})

test('has what came at the same time in the order of the conversation', () => {
  // A sort by id would give a, b, c and fail here.
  const said = ['c', 'a', 'b'].map((id, order) => anItem(id, { text: id, order, activityId: ActivityId('a') }))
  const { timelineEntries } = projectActivityDetail(aConversation({ activities: [anActivity('a')], items: said }), 'a')!
  expect(timelineEntries.map(({ id }) => id)).toEqual(['c', 'a', 'b'])
})

test('a helper that has ended is told by its last words', () => {
  const said = (id: string, text: string, activity = 'a') =>
    anItem(id, { text, activityId: ActivityId(activity), participantId: AGENT })
  // Item 3 is blank and item 4 belongs to b, so the last words of a are those of item 2.
  const items = [said('1', 'I begin'), said('2', 'Two files'), said('3', ' '), said('4', 'Other', 'b')]
  const resultOf = (fields: object) => {
    const activities = [anActivity('a', { kind: 'delegation', ...fields }), anActivity('b', { kind: 'delegation' })]
    return projectActivityDetail(aConversation({ participants: [aParticipant()], activities, items }), 'a')!
      .resultSummary
  }
  expect(resultOf({ status: 'running' })).toBe('')
  expect(resultOf({ status: 'completed' })).toBe('Two files')
  expect(resultOf({ status: 'completed', metadata: { result_summary: 'Done' } })).toBe('Done')
})

test('tells the progress by what has ended, unless the activity tells its own', () => {
  const runs = ['completed', 'failed', 'running'].map((status, index) =>
    aRun(`${index}`, { ...inActivity('a'), status: status as ConversationRun['status'] }),
  )
  const progress = (fields: object, itsRuns = runs) =>
    projectActivityDetail(aConversation({ activities: [anActivity('a', fields)], runs: itsRuns }), 'a')!.progress
  // Two of three runs have ended, and 2 / 3 is rounded to 67.
  expect(progress({})).toBe(67)
  expect(progress({ status: 'completed' }, [])).toBe(100)
  // 'half' is no number, so the search goes on to progress, where 250 is held to 100.
  expect(progress({ metadata: { progress_percent: 'half', progress: 250 } })).toBe(100)
  // The list is passed over, although Number([5]) would be 5. The blank text after it counts as 0.
  expect(activityProgress({ progress_percent: [5], progress: ' ' })).toBe(0)
  expect(activityProgress({ progress: 'half' })).toBeUndefined()
})

test.for<[JsonValue, [key: string, value: string][]]>([
  [42, [['result', '42']]],
  [false, [['result', 'false']]],
  [['a'], [['result', '["a"]']]],
  [
    { a: null, b: { c: 1 }, d: 'x'.repeat(500) },
    [
      ['a', ''],
      ['b', '{"c":1}'],
      ['d', 'x'.repeat(320)],
    ],
  ],
  [null, []],
])('shows the result %o in short', ([result, rows]) => {
  expect(activityResultData({ result }).map(({ key, value }) => [key, value])).toEqual(rows)
  const long = Object.fromEntries(Array.from({ length: 10 }, (_, index) => [`key ${index}`, index]))
  // result_json goes before result, whatever the case holds, and 8 of its 10 members are kept.
  expect(activityResultData({ result_json: long, result })).toHaveLength(8)
})
