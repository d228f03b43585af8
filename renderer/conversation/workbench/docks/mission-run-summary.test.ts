/*
 * Checks the count of people at work and the time span of a mission, and how elapsedTime writes
 * seconds, with hours only when there are any and negative values as 0:00.
 */
import { expect, test } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { ActivityId, RunId } from '../../domain/identifiers.ts'
import type { MissionSummaryNode } from '../../projections/mission-summary.ts'
import { previewEntry } from '../state/preview/timeline-entries.ts'
import { elapsedTime } from './elapsed-time.ts'
import { summarizeMissionRun } from './mission-run-summary.ts'

test('counts people, not their parts, and the time that the mission is told of', () => {
  const node = (id: string, status: string, ownerName: string) => ({ id, status, ownerName }) as MissionSummaryNode
  // Ann runs two nodes but counts once, 'data' has no owner and counts by its id, and Bo's node is
  // pending: 2.
  const nodes = [
    node('mission', 'running', 'Ann'),
    node('copy', 'running', 'Ann'),
    node('data', 'running', ''),
    node('test', 'pending', 'Bo'),
  ]
  const entry = (kind: ConversationEntry['kind'], seconds: number, more: Partial<ConversationEntry>) =>
    previewEntry(`${kind}-${seconds}`, kind, seconds, more)
  // The first message belongs to no part or run and the approval is a question to the user, so
  // time starts at 0. The last message has no activity, but shares its run with the tool entry: 90
  // seconds.
  const entries = [
    entry('message', -900, {}),
    entry('approval', -600, { activityId: ActivityId('copy') }),
    entry('system', 0, { activityId: ActivityId('mission'), participantKind: 'system' }),
    entry('tool', 10, { activityId: ActivityId('copy'), runId: RunId('run') }),
    entry('message', 90, { runId: RunId('run') }),
  ]
  expect(summarizeMissionRun(entries, { nodes })).toEqual({ runningMembers: 2, elapsedSeconds: 90 })
  expect(summarizeMissionRun([], { nodes: [] })).toEqual({ runningMembers: 0, elapsedSeconds: 0 })
})

test.each([
  [42, '0:42'],
  [725, '12:05'],
  [3872, '1:04:32'],
  [-3, '0:00'],
])('%d seconds are %s', (seconds, text) => {
  expect(elapsedTime(seconds)).toBe(text)
})
