import { expect, test } from 'vitest'
import { aConversation, anActivity } from '../../domain/conversation.fixture.ts'
import { ActivityId } from '../../domain/identifiers.ts'
import { anEntry } from '../../projections/entry.fixture.ts'
import { currentMissionGraph, isMissionRunning, pendingMissionApproval } from './mission-state.ts'

const mission = (id: string, updatedAt: number, status: 'running' | 'completed' = 'running') =>
  anActivity(id, { kind: 'mission', status, updatedAt })
const plan = (id: string, missionId: string, updatedAt: number) =>
  anActivity(id, {
    kind: 'delegation',
    status: 'waiting_approval',
    parentActivityId: ActivityId(missionId),
    metadata: { node_kind: 'approval' },
    updatedAt,
  })
const told = (id: string) => anEntry(id, { activityId: ActivityId(id), activityKind: 'mission' })

test('shows the mission whose plan waits, else the last one told of, else the newest under way', () => {
  const missions = [mission('old', 1), mission('new', 2), mission('ended', 3, 'completed')]
  const calm = aConversation({ activities: missions })
  expect(pendingMissionApproval(calm)).toBeUndefined()
  expect(currentMissionGraph(calm, [])).toMatchObject({ rootId: 'new' })
  expect(currentMissionGraph(calm, [told('new'), told('old'), anEntry('text')])).toMatchObject({ rootId: 'old' })

  const asking = aConversation({ activities: [...missions, plan('first', 'new', 9), plan('second', 'old', 10)] })
  expect(pendingMissionApproval(asking)).toMatchObject({ activityId: 'second', frameId: 'old' })
  expect(currentMissionGraph(asking, [told('new')])).toMatchObject({ rootId: 'old' })
  expect(isMissionRunning(currentMissionGraph(calm, []))).toBe(true)
  expect(currentMissionGraph(aConversation(), [])).toBeUndefined()
})
