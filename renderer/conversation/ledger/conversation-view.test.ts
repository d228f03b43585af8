/*
 * Applies ledger records to a conversation view and compares the whole result, so a field changed
 * by mistake would show up as well. The first test folds a full sequence of events and then
 * replays some of them on a view that is further ahead. The second pairs records that must be
 * refused with part of the expected reason.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import { expect, test } from 'vitest'
import { AgentRuntimeDataAuthorityError } from '../../agent-runtime/port/errors.ts'
import { applyRecordToConversationView } from './conversation-view.ts'
import { anId, CONVERSATION_ID, Contents, cursorAt, Ledger, RUN_ID, timeAt, wireRef } from './records.fixture.ts'

const AGENT = anId(7)
const WORKSPACE = anId(8)
const AVATAR = new Contents().refer('picture', 'image/png')

/**
 * A minimal view at cursor 0, with fields to override. It also serves to write down the expected
 * result, so that only the differences have to be named.
 */
function aView(fields: Partial<ProductConversation> = {}): ProductConversation {
  return {
    schema_version: 'quillstead.product.agent.v1',
    tenant_id: anId(3),
    conversation_id: CONVERSATION_ID,
    kind: 'direct',
    title: '',
    lifecycle: 'active',
    home_epoch: '1',
    latest_cursor: cursorAt(0),
    active_activity_ids: [],
    active_run_ids: [],
    execution_owner_participant_id: AGENT,
    participants: [],
    context_branches: [],
    created_at: timeAt(0),
    updated_at: timeAt(0),
    ...fields,
  }
}

test('a conversation is followed record by record', () => {
  const ledger = new Ledger()
  const records = [
    ledger.event(
      'participant_joined',
      {
        kind: 'PARTICIPANT_KIND_AGENT',
        display_name: ' Robin ',
        agent_ref: { value: 'a' },
        avatar_ref: wireRef(AVATAR),
      },
      { participant_id: AGENT },
    ),
    ledger.event('conversation_title_changed', { title: ' Tea ' }),
    ledger.event('conversation_workspace_assigned', {
      workspace_id: { value: WORKSPACE },
      assignment_command_id: { value: anId(9).toUpperCase() },
    }),
    ledger.event('activity_started', {}, { activity_id: 'one' }),
    ledger.event('activity_started', {}, { activity_id: 'two' }),
    ledger.event('run_admitted'),
    ledger.event('run_started'),
    ledger.event('activity_completed', {}, { activity_id: 'one' }),
    ledger.event('participant_left', {}, { participant_id: AGENT }),
  ]
  // Nine records are applied, so the cursor and the update time end at 9. Activity "one" has
  // started and ended, which leaves "two", while the run was admitted and started but is listed
  // once.
  const view = records.reduce(applyRecordToConversationView, aView())
  expect(view).toEqual(
    aView({
      title: 'Tea',
      workspace_id: WORKSPACE,
      active_activity_ids: ['two'],
      active_run_ids: [RUN_ID],
      participants: [
        {
          participant_id: AGENT,
          kind: 'agent',
          display_name: 'Robin',
          agent_id: 'a',
          avatar_ref: AVATAR,
          joined_at: timeAt(1),
          left_at: timeAt(9),
        },
      ],
      latest_cursor: cursorAt(9),
      updated_at: timeAt(9),
    }),
  )

  // A view that was read later may see them again.
  const ahead = { ...view, latest_cursor: cursorAt(20), updated_at: timeAt(20) }
  // The old title, workspace and arrival are already in the view, and the cursor must not fall
  // back from 20 to 3.
  expect(records.slice(0, 3).reduce(applyRecordToConversationView, ahead)).toEqual(ahead)
  // Activity "two" is already a member, so the very same object comes back, not just an equal one.
  expect(applyRecordToConversationView(ahead, records[4]!)).toBe(ahead)
})

test('what contradicts the conversation is refused', () => {
  const ledger = new Ledger()
  // The view already has a workspace. The fourth case fails earlier, for want of a command id, and
  // only the fifth, with both ids valid, gets as far as the ownership check.
  const cases: [ReturnType<Ledger['event']>, string][] = [
    [
      ledger.event('participant_joined', { kind: 4, display_name: 'Robin' }, { participant_id: AGENT }),
      'its canonical',
    ],
    [ledger.event('participant_left', {}, { participant_id: AGENT }), 'referenced an unknown Participant'],
    [ledger.event('conversation_title_changed', { title: ' ' }), 'omitted title'],
    [ledger.event('conversation_workspace_assigned', { workspace_id: WORKSPACE }), 'omitted its canonical identity'],
    [
      ledger.event('conversation_workspace_assigned', { workspace_id: anId(5), assignment_command_id: anId(6) }),
      'cannot replace existing ownership',
    ],
    [ledger.event('run_completed', {}, { run_id: undefined }), 'active_run_ids event omitted its owner identity'],
  ]
  // Each attempt starts from a new view, and each expectation calls the function again.
  for (const [record, reason] of cases) {
    const apply = () => applyRecordToConversationView(aView({ workspace_id: WORKSPACE }), record)
    expect(apply).toThrow(AgentRuntimeDataAuthorityError)
    expect(apply).toThrow(reason)
  }
})
