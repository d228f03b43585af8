import { expect, test } from 'vitest'
import { aConversation, anActivity, anApproval, anItem, aRun } from '../domain/conversation.fixture.ts'
import { ActivityId, ApprovalId, InteractionRequestId, RunId } from '../domain/identifiers.ts'
import type { ConversationApproval, ConversationInteraction } from '../domain/snapshot.ts'
import { projectConversationAttention } from './attention.ts'

function anInteraction(id: string, fields: Partial<ConversationInteraction> = {}, occurredAt = 1) {
  const interaction: ConversationInteraction = {
    id: InteractionRequestId(id),
    type: 'single_select',
    status: 'pending',
    title: id,
    options: [],
    selectedOptions: [],
    timeoutSeconds: 0,
    remainingSeconds: 0,
    allowCancel: false,
    allowSkip: false,
    allowOther: false,
    ...fields,
  }
  return anItem(`row of ${id}`, { kind: 'interaction', interaction, occurredAt, runId: RunId('run') })
}

test('asks first what nothing goes on without, then the newest', () => {
  const activityId = ActivityId('a')
  const snapshot = aConversation({
    activities: [
      anActivity('mission', { kind: 'mission' }),
      anActivity('plan', {
        status: 'waiting_approval',
        parentActivityId: ActivityId('mission'),
        metadata: { node_kind: 'Approval', objective: 'Build it?' },
        updatedAt: 50,
      }),
      anActivity('outside', { status: 'waiting_approval', metadata: { role: 'approval' } }),
    ],
    runs: [aRun('run', { context: { ...aRun('run').context, activityId } })],
    approvals: [
      anApproval('password', { kind: 'sudo', updatedAt: 5 }),
      anApproval('write', { updatedAt: 90 }),
      anApproval('late', { status: 'expired', updatedAt: 3 }),
      anApproval('answered', { status: 'rejected', updatedAt: 4 }),
    ],
    items: [
      anInteraction('b', {}, 60),
      anInteraction('a', {}, 60),
      anInteraction('newer', {}, 70),
      anInteraction('over', { status: 'timeout' }, 2),
      anItem('row', { kind: 'approval', approvalId: ApprovalId('write') }),
    ],
  })
  const attention = projectConversationAttention(snapshot)
  const ids = ['password', 'write', 'mission-plan:plan', 'newer', 'a', 'b']
  expect(attention.pending.map(({ id }) => id)).toEqual(ids)
  expect(attention).toMatchObject({ active: { id: 'password', kind: 'credential' }, pendingCount: 6 })
  expect(attention.pending[0]).not.toHaveProperty('timelineItemId')
  expect(attention.pending[1]).toMatchObject({ timelineItemId: 'row', operation: { status: 'idle' } })
  expect(attention.pending[2]).toMatchObject({ title: 'Build it?', allowedActions: ['approve_plan', 'reject_plan'] })
  expect(attention.pending[3]).toMatchObject({ activityId, runId: 'run', timelineItemId: 'row of newer' })
  expect(attention.history.map(({ id, ownerStatus, allowedActions }) => [id, ownerStatus, ...allowedActions])).toEqual([
    ['answered', 'responded'],
    ['late', 'expired'],
    ['over', 'expired'],
  ])

  expect(projectConversationAttention(snapshot)).toBe(attention)
  const operations = new Map([['write', { status: 'submitting' as const }]])
  expect(projectConversationAttention(snapshot, { operations }).pending[1]?.operation.status).toBe('submitting')
  expect(projectConversationAttention(aConversation())).toStrictEqual({ pending: [], history: [], pendingCount: 0 })
})

test.for<[string, Partial<ConversationApproval>]>([
  ['authorize,deny', { kind: 'secret', responseMode: 'text' }],
  ['submit_text,deny', { kind: 'clarify', responseMode: 'text' }],
  ['submit_selection,deny', { responseMode: 'choice', choices: ['session'] }],
  ['approve_once,approve_session,deny', { choices: ['once', 'session', 'deny'] }],
  ['approve_once,deny', { kind: 'clarify', choices: ['session'] }],
])('offers %s for an approval with %o', ([actions, approval]) => {
  const { active } = projectConversationAttention(aConversation({ approvals: [anApproval('a', approval)] }))
  expect(active!.allowedActions.join()).toBe(actions)
})

test.for<[string, Partial<ConversationInteraction>]>([
  ['submit_selection,cancel,skip', { type: 'multi_select', allowCancel: true, allowSkip: true }],
  ['confirm,decline', { type: 'confirm' }],
  ['authorize,deny', { type: 'authorize' }],
  ['submit_text,skip', { type: 'text_input', allowSkip: true }],
])('offers %s for a question with %o', ([actions, interaction]) => {
  const { active } = projectConversationAttention(aConversation({ items: [anInteraction('a', interaction)] }))
  expect(active!.allowedActions.join()).toBe(actions)
})
