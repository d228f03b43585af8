import { randomUUID } from 'node:crypto'
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { Assistant } from './assistant.ts'
import { type Answer, describeQuestion, type Question, readAnswer } from './questions.ts'
import type { Terminal } from './terminal.ts'

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

export async function createConversation({ port, notes, deviceId }: Assistant): Promise<string> {
  const id = randomUUID()
  // The only workspace is named by the device's id.
  const request = { ...SCHEMA, conversation_id: id, kind: 'direct', title: '', workspace_id: deviceId }
  await port().createConversation(request, privateConversationKey(id))
  notes.conversationId = id
  await notes.save()
  return id
}

/** Sends a message and prints what comes of it, until the agent has finished or nobody answers its question. */
export async function say(assistant: Assistant, text: string, terminal: Terminal): Promise<void> {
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
  await follow(assistant, id, latest_cursor, terminal)
}

/** Answers the question that the agent waits for, and goes on as `say` does. */
export async function answer(assistant: Assistant, words: string, terminal: Terminal): Promise<void> {
  const id = assistant.notes.conversationId ?? ''
  const { snapshot_cursor, pending_interactions } = await assistant.port().getConversationProjection(id)
  if (pending_interactions.length === 0) throw new Error('The agent asks nothing')
  if (await settle(assistant, id, terminal, words)) await follow(assistant, id, snapshot_cursor, terminal)
}

const LAST_EVENTS = /^run_(completed|failed|cancelled|interrupted)$/

async function follow(assistant: Assistant, id: string, cursor: string, terminal: Terminal): Promise<void> {
  let cancelling: Promise<void> | undefined
  terminal.stopped.addEventListener('abort', () => {
    terminal.print('\nStopping…\n')
    cancelling = cancelRuns(assistant, id).catch((error: unknown) => terminal.print(`${String(error)}\n`))
  })
  await printRecords(assistant, id, cursor, terminal)
  await cancelling
}

async function printRecords(assistant: Assistant, id: string, cursor: string, terminal: Terminal): Promise<void> {
  const ended = new AbortController()
  for await (const { payload } of assistant.port().subscribeRecords(id, cursor, ended.signal)) {
    terminal.print(describe(payload))
    if (payload.kind !== 'domain_event') continue
    // A sub-agent may have ended, and the agent goes on with what it has found.
    if (LAST_EVENTS.test(payload.event_type) && (await isIdle(assistant, id))) return
    if (payload.event_type === 'run_waiting' && !(await settle(assistant, id, terminal))) return
  }
}

async function isIdle({ port }: Assistant, id: string): Promise<boolean> {
  return (await port().getConversation(id)).active_run_ids.length === 0
}

async function cancelRuns({ port }: Assistant, id: string): Promise<void> {
  const { snapshot_cursor, active_runs } = await port().getConversationProjection(id)
  const expected_cursor = decodeAgentLedgerCursor(snapshot_cursor)
  for (const { run_id } of active_runs) {
    const request = { ...SCHEMA, conversation_id: id, expected_cursor, reason: 'user_requested' }
    await port().cancelRun(run_id, request, randomUUID())
  }
}

/** Has the open question answered. Answers whether the agent can go on. */
async function settle(assistant: Assistant, id: string, terminal: Terminal, words = ''): Promise<boolean> {
  const { port } = assistant
  const { pending_interactions } = await port().getConversationProjection(id)
  const [interaction] = pending_interactions
  // It may have been called off meanwhile.
  if (!interaction) return true
  const prompt = Buffer.from(await port().readContent(interaction.prompt_ref)).toString()
  const question = { kind: interaction.kind, ...(JSON.parse(prompt) as object) } as Question
  let given = readAnswer(question, words)
  if (!given) terminal.print(describeQuestion(question))
  while (!given) {
    const line = await terminal.ask('> ')
    if (terminal.stopped.aborted) return true
    if (line === null) {
      terminal.print('\nThe agent waits. Answer with: npm run talk -- answer WORDS\n')
      return false
    }
    given = readAnswer(question, line)
  }
  await respond(assistant, id, interaction.interaction_id, given)
  return true
}

async function respond({ port }: Assistant, id: string, interactionId: string, given: Answer): Promise<void> {
  const { latest_cursor } = await port().getConversation(id)
  const request = {
    ...SCHEMA,
    conversation_id: id,
    expected_cursor: decodeAgentLedgerCursor(latest_cursor),
    response: 'decision' in given ? { kind: 'approval', decision: given.decision } : await contentOf(port(), given),
  }
  await port().respondInteraction(interactionId, request, randomUUID())
}

async function contentOf(port: ReturnType<Assistant['port']>, { document }: { document: object }): Promise<object> {
  const content = { ...SCHEMA, media_type: 'application/json', utf8: JSON.stringify(document) }
  const { content_ref } = await port.putContent(content, randomUUID())
  return { kind: 'content', content_ref }
}

function describe(payload: ProductLedgerRecord['payload']): string {
  if (payload.kind === 'output_frame') return payload.channel === 'assistant_text' ? (payload.inline_utf8 ?? '') : ''
  const { event_type, data } = payload
  if (event_type.startsWith('tool_invocation_') || LAST_EVENTS.test(event_type)) {
    return `\n[${event_type}] ${JSON.stringify(data)}\n`
  }
  return ''
}
