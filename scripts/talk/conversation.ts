import { randomUUID } from 'node:crypto'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { Assistant } from './assistant.ts'

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

export async function createConversation({ port, notes, deviceId }: Assistant): Promise<string> {
  const id = randomUUID()
  // The only workspace is named by the device's id.
  const request = { ...SCHEMA, conversation_id: id, kind: 'direct', title: '', workspace_id: deviceId }
  await port().createConversation(request, `desktop-rust-create:${id}`)
  notes.conversationId = id
  await notes.save()
  return id
}

/** Sends a message and prints what comes of it, until the agent has finished or asks something. */
export async function say(assistant: Assistant, text: string): Promise<void> {
  const { port, notes } = assistant
  const id = notes.conversationId ?? (await createConversation(assistant))
  const { latest_cursor } = await port().getConversation(id)
  const request = {
    ...SCHEMA,
    message_id: randomUUID(),
    expected_cursor: decodeAgentLedgerCursor(latest_cursor),
    content: { kind: 'text', text },
    attachment_refs: [],
    requested_model_class: notes.model?.model_id ?? 'chat.balanced',
    reasoning_summary: true,
    permission_mode: 'request_approval',
    ...(notes.model && { model_selection: notes.model }),
  }
  await port().submitMessage(id, request, randomUUID())
  await follow(assistant, id, latest_cursor)
}

/** Answers the question that the agent waits for. */
export async function decide(assistant: Assistant, decision: 'approve' | 'deny'): Promise<void> {
  const { port, notes } = assistant
  const id = notes.conversationId ?? ''
  const { snapshot_cursor, pending_interactions } = await port().getConversationProjection(id)
  const [interaction] = pending_interactions
  if (!interaction) throw new Error('The agent asks nothing')
  const request = {
    ...SCHEMA,
    conversation_id: id,
    expected_cursor: decodeAgentLedgerCursor(snapshot_cursor),
    response: { kind: 'approval', decision },
  }
  await port().respondInteraction(interaction.interaction_id, request, randomUUID())
  await follow(assistant, id, snapshot_cursor)
}

const LAST_EVENTS = /^run_(completed|failed|cancelled|interrupted|waiting)$/

async function follow({ port }: Assistant, conversationId: string, cursor: string): Promise<void> {
  const ended = new AbortController()
  for await (const { payload } of port().subscribeRecords(conversationId, cursor, ended.signal)) {
    process.stdout.write(describe(payload))
    if (payload.kind === 'domain_event' && LAST_EVENTS.test(payload.event_type)) return
  }
}

function describe(payload: ProductLedgerRecord['payload']): string {
  if (payload.kind === 'output_frame') return payload.channel === 'assistant_text' ? (payload.inline_utf8 ?? '') : ''
  const { event_type, data } = payload
  if (event_type.startsWith('tool_invocation_') || LAST_EVENTS.test(event_type)) {
    return `\n[${event_type}] ${JSON.stringify(data)}\n`
  }
  return ''
}
