/*
 * Folds ledger records into a conversation view, one at a time, without changing the view passed
 * in. A domain event is first turned into its change by type, and then the cursor and update time
 * move forward if the record is newer than the view. Small helpers build the changed copies, and
 * the membership ones return the same object when there is nothing to do. Events that lack what
 * they need or contradict the view throw instead of being skipped.
 */
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductConversation, ProductParticipant } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { trimmedText } from '@quillstead/types/untested-values'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { AgentRuntimeDataAuthorityError } from '../../agent-runtime/port/errors.ts'
import type { EventData } from './projection-types.ts'
import { contentRefOf, identifierOf, participantKindOf } from './wire-readers.ts'

/**
 * What is known of the conversation after the record. The view that it gets stays as it is, and comes back when nothing
 * has changed. Records that the view has seen may come again.
 */
export function applyRecordToConversationView(
  view: ProductConversation,
  record: ProductLedgerRecord,
): ProductConversation {
  // A record without a payload or a time leaves even the cursor where it is.
  if (!record.payload || !record.occurred_at) return view
  const { payload } = record
  // The event is applied before the sequence is checked, so records already seen pass through here
  // too.
  const changed = payload.kind === 'domain_event' ? applyEvent(view, record, payload.event_type, payload.data) : view
  const { after_conversation_seq } = decodeAgentLedgerCursor(view.latest_cursor)
  // Sequences are compared as big integers, since as text "9" would come after "10". With the view
  // at 20, a record at 5 returns here and the cursor stays at 20.
  if (BigInt(record.conversation_seq) <= BigInt(after_conversation_seq)) return changed
  return { ...changed, latest_cursor: record.cursor, updated_at: laterOf(view.updated_at, record.occurred_at) }
}

function applyEvent(
  view: ProductConversation,
  record: ProductLedgerRecord,
  eventType: string,
  data: EventData,
): ProductConversation {
  switch (eventType) {
    case 'participant_joined':
      return withParticipant(view, record, data)
    case 'participant_left':
      return withParticipantLeft(view, record)
    case 'conversation_title_changed':
      // A title of nothing but spaces counts as missing.
      return { ...view, title: trimmedText(data.title) || refuse('conversation_title_changed omitted title') }
    case 'conversation_workspace_assigned':
      return withWorkspace(view, data)
    case 'conversation_archived':
      return { ...view, lifecycle: 'archived', archived_at: record.occurred_at }
    case 'activity_started':
      return withMember(view, 'active_activity_ids', record.activity_id)
    case 'activity_completed':
    case 'activity_failed':
    case 'activity_cancelled':
      return withoutMember(view, 'active_activity_ids', record.activity_id)
    // Each of these means that the run is not over. The run is added only if it is not listed yet,
    // so being admitted and then started gives one entry.
    case 'run_admitted':
    case 'run_started':
    case 'run_waiting':
    case 'run_resumed':
    case 'run_recovery_requested':
    case 'run_cancel_requested':
    case 'run_retry_scheduled':
      return withMember(view, 'active_run_ids', record.run_id)
    case 'run_completed':
    case 'run_failed':
    case 'run_cancelled':
    case 'run_interrupted':
      return withoutMember(view, 'active_run_ids', record.run_id)
    default:
      // Other events change nothing here, but the caller still moves the cursor past them.
      return view
  }
}

/** Whoever comes back keeps the place and the time of the first coming. */
function withParticipant(view: ProductConversation, record: ProductLedgerRecord, data: EventData): ProductConversation {
  const participant_id = record.participant_id?.trim()
  const kind = participantKindOf(data.kind)
  const display_name = trimmedText(data.display_name)
  if (!participant_id || !kind || !display_name) refuse('participant_joined omitted its canonical identity')
  const known = view.participants.find((participant) => participant.participant_id === participant_id)
  const principal_id = identifierOf(data.principal_ref)
  const agent_id = identifierOf(data.agent_ref)
  const service_ref = trimmedText(data.service_ref)
  const avatar_ref = contentRefOf(data.avatar_ref)
  // The known participant is spread first and optional fields are set only when present, so an
  // event without an avatar keeps the earlier one.
  const participant: ProductParticipant = {
    ...known,
    participant_id,
    kind,
    display_name,
    joined_at: known?.joined_at ?? record.occurred_at,
    ...(principal_id && { principal_id }),
    ...(agent_id && { agent_id }),
    ...(service_ref && { service_ref }),
    ...(avatar_ref && { avatar_ref }),
  }
  return known ? replaced(view, known, participant) : { ...view, participants: [...view.participants, participant] }
}

function withParticipantLeft(view: ProductConversation, record: ProductLedgerRecord): ProductConversation {
  const participantId = record.participant_id?.trim() || refuse('participant_left omitted participant_id')
  const known =
    view.participants.find((participant) => participant.participant_id === participantId) ??
    refuse('participant_left referenced an unknown Participant')
  return replaced(view, known, { ...known, left_at: record.occurred_at })
}

function replaced(view: ProductConversation, old: ProductParticipant, next: ProductParticipant): ProductConversation {
  // The old participant is matched by identity, so it has to be the object found in this same
  // view. An equal copy would replace nothing.
  return { ...view, participants: view.participants.map((participant) => (participant === old ? next : participant)) }
}

/** A conversation never changes its workspace. */
function withWorkspace(view: ProductConversation, data: EventData): ProductConversation {
  const workspace_id = identifierOf(data.workspace_id)
  // Both ids have to be valid, though the command id is only checked and not kept. Lower case is
  // used just for the check, and the workspace id is stored as it came.
  const isComplete = [workspace_id, identifierOf(data.assignment_command_id)].every(
    (id) => id !== undefined && isCanonicalUuid(id.toLowerCase()),
  )
  if (!isComplete) refuse('conversation_workspace_assigned omitted its canonical identity')
  // Assigning the same workspace again is accepted, so a repeated record does no harm.
  if (view.workspace_id && view.workspace_id !== workspace_id) {
    refuse('conversation_workspace_assigned cannot replace existing ownership')
  }
  return { ...view, workspace_id }
}

type MemberList = 'active_activity_ids' | 'active_run_ids'

function withMember(view: ProductConversation, list: MemberList, id: string | undefined): ProductConversation {
  if (!id) refuse(`${list} event omitted its owner identity`)
  // Returning the view itself when the id is already listed lets callers see by identity that
  // nothing has changed.
  return view[list].includes(id) ? view : { ...view, [list]: [...view[list], id] }
}

function withoutMember(view: ProductConversation, list: MemberList, id: string | undefined): ProductConversation {
  if (!id) refuse(`${list} event omitted its owner identity`)
  return view[list].includes(id) ? { ...view, [list]: view[list].filter((member) => member !== id) } : view
}

function laterOf(current: string, next: string): string {
  // The current time also stays when the two are equal or when either cannot be parsed, since
  // comparing with NaN is false.
  return Date.parse(next) > Date.parse(current) ? next : current
}

/**
 * The declared "never" lets callers use this as a fallback in an expression, and lets the compiler
 * treat checked values as present afterwards.
 */
function refuse(reason: string): never {
  throw new AgentRuntimeDataAuthorityError(`Agent Runtime Conversation view projection is invalid: ${reason}`)
}
