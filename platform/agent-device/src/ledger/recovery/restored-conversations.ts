import { randomUUID } from 'node:crypto'
import { ConversationKind, ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import { timestampMs } from '@quillstead/agent-protocol/timestamp'
import type { Store } from '../../storage/store.ts'
import { titleFrom } from '../conversation-title.ts'
import { moveInCatalog } from '../rows-in-step.ts'
import type { ConversationRow } from '../tables/conversations.ts'
import { insertRow } from './insert-row.ts'

type RestoredRow = Omit<
  ConversationRow,
  'revision' | 'changed_at' | 'described_at' | 'active_revision' | 'active_at' | 'tenant' | 'principal'
> & { tenant: string; principal: string; firstMessage: string | null }

/** Makes the rows of conversations anew that have records, but no row any more. Answers which. */
export function restoreConversations(
  store: Store,
  events: Iterable<LedgerRecord>,
  workspaceOf: (id: string) => string | null,
): Set<string> {
  const known = new Set(store.all<{ id: string }>('SELECT id FROM conversation').map(({ id }) => id))
  const restored = new Map<string, RestoredRow>()
  for (const record of events) {
    const id = record.conversationId!.value
    if (known.has(id)) continue
    let row = restored.get(id)
    if (!row) restored.set(id, (row = emptyRow(record, workspaceOf(id))))
    follow(row, record)
  }
  const someone = store.first<{ principal: string }>('SELECT principal FROM conversation LIMIT 1')
  // In the order of the list.
  for (const row of [...restored.values()].toSorted((one, other) => one.head_at - other.head_at)) {
    insert(store, { ...row, principal: row.principal || (someone?.principal ?? '') })
  }
  return new Set(restored.keys())
}

function emptyRow({ conversationId, tenantId, committedAt }: LedgerRecord, workspace: string | null): RestoredRow {
  const { value: id } = conversationId!
  const at = timestampMs(committedAt!)
  return {
    id,
    tenant: tenantId?.value ?? '',
    principal: '',
    kind: ConversationKind.DIRECT,
    workspace,
    branch: id,
    title: '',
    user_participant: '',
    agent_participant: '',
    created_at: at,
    archived_at: null,
    head: 0,
    head_at: at,
    binding_seq: 0,
    firstMessage: null,
  }
}

function follow(row: RestoredRow, { payload, participantId, committedAt, conversationSeq }: LedgerRecord): void {
  const [seq, at] = [Number(conversationSeq), timestampMs(committedAt!)]
  Object.assign(row, { head: seq, head_at: at })
  const event = payload.case === 'domainEvent' ? payload.value.event : undefined
  switch (event?.case) {
    case 'participantJoined':
      if (event.value.kind === ParticipantKind.USER) {
        row.user_participant ||= participantId?.value ?? ''
        row.principal ||= event.value.principalRef?.value ?? ''
      } else if (event.value.kind === ParticipantKind.AGENT) {
        row.agent_participant ||= participantId?.value ?? ''
      }
      break
    case 'conversationTitleChanged':
      row.title = event.value.title
      break
    case 'messageAccepted':
      row.firstMessage ??= event.value.contentRef?.contentId?.value ?? null
      break
    case 'conversationArchived':
      Object.assign(row, { archived_at: at, binding_seq: seq })
      break
    case 'contextBranchActivated':
      Object.assign(row, { branch: event.value.branchId!.value, binding_seq: seq })
      break
    case 'messageRetracted':
    case 'contextBranchCreated':
      row.binding_seq = seq
      break
    default:
  }
}

function insert(store: Store, { firstMessage, ...row }: RestoredRow): void {
  // Frames count, too.
  const last = store.first<{ head: number }>('SELECT max(seq) AS head FROM record WHERE conversation = ?', row.id)
  const words = store.first<{ bytes: Uint8Array | null }>('SELECT bytes FROM content WHERE id = ?', firstMessage)
  const title = row.title || titleFrom(Buffer.from(words?.bytes ?? []).toString())
  const { revision } = store.first<{ revision: number }>(
    'SELECT coalesce(max(revision), 0) + 1 AS revision FROM conversation',
  )!
  const at = row.head_at
  const values = {
    ...row,
    title,
    head: last?.head ?? row.head,
    user_participant: row.user_participant || randomUUID(),
    agent_participant: row.agent_participant || randomUUID(),
  }
  const times = { revision, changed_at: at, described_at: at, active_revision: revision, active_at: at }
  insertRow(store, 'conversation', { ...values, ...times })
  moveInCatalog(store, row.id, at, 'active')
}
