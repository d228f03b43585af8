import { randomUUID } from 'node:crypto'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { createTestPort } from '../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import type { RuntimeProductPort } from '../../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { DEVICE } from '../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { type Conversations, openConversations } from './conversations.ts'
import type { RunWorker } from './ledger/run-journal.ts'
import { openDatabase } from './storage/database.ts'

/** Conversations in a folder of their own, as the application and the agent see them. */
export interface TestDevice extends Pick<Conversations, 'journal' | 'handlers' | 'isBusy'> {
  /** The application's port, which refuses whatever the mapping library refuses. */
  port: RuntimeProductPort
  /** Runs that the agent has been given and has not let go of yet, oldest first. */
  given: string[]
  /** What a new process finds after this one was killed just now. */
  afterKill(): TestDevice
  close(): void
}

export function openTestDevice(options: { folder?: string; now?: () => number; worker?: RunWorker } = {}): TestDevice {
  const { folder = mkdtempSync(path.join(tmpdir(), 'ledger-')), now, worker } = options
  const database = openDatabase(path.join(folder, 'ledger.db'), { patienceMs: 0 })
  const conversations = openConversations({
    deviceId: DEVICE,
    database,
    contentFolder: path.join(folder, 'content'),
    now,
    onUnobserved(error) {
      throw error
    },
  })
  const given: string[] = []
  conversations.journal.assign(worker ?? { work: (runId) => void given.push(runId), cancel() {} })
  return {
    ...conversations,
    port: createTestPort(conversations.handlers),
    given,
    afterKill() {
      const copy = mkdtempSync(path.join(tmpdir(), 'ledger-'))
      cpSync(folder, copy, { recursive: true })
      return openTestDevice({ ...options, folder: copy })
    },
    close() {
      conversations.close()
      database.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

/** A conversation, and what its user does in it from wherever its head is. */
export async function startConversation(port: RuntimeProductPort, request: object = {}) {
  const id = randomUUID()
  await port.createConversation(
    { ...SCHEMA, conversation_id: id, kind: 'direct', title: '', ...request },
    `desktop-rust-create:${id}`,
  )
  const head = async () => ({
    ...SCHEMA,
    conversation_id: id,
    expected_cursor: decodeAgentLedgerCursor((await port.getConversation(id)).latest_cursor),
  })
  const features = { requested_model_class: 'chat.balanced', reasoning_summary: true, permission_mode: 'trusted' }

  return {
    id,
    head,
    /** Answers the new run. */
    async say(text: string, key: string = randomUUID(), part: object = {}) {
      const message = { message_id: key, content: { kind: 'text', text }, attachment_refs: [], ...part }
      const request = { ...(await head()), ...features, ...message }
      const ack = await port.submitMessage(id, request, key)
      return ack.resources.find(({ kind }) => kind === 'run')!.id
    },
    async retry(runId: string, attempt: number, messageId: string) {
      const request = { ...(await head()), ...features, source_message_id: messageId, expected_attempt_number: attempt }
      const ack = await port.retryRun(id, runId, request, randomUUID())
      return ack.resources.find(({ kind }) => kind === 'run')!.id
    },
    async cancel(runId: string) {
      await port.cancelRun(runId, { ...(await head()), reason: 'user_requested' }, randomUUID())
    },
    async decide(interactionId: string, decision: 'approve' | 'approve_session' | 'deny') {
      const request = { ...(await head()), response: { kind: 'approval', decision } }
      await port.respondInteraction(interactionId, request, randomUUID())
    },
    async dismiss(interactionId: string) {
      await port.cancelInteraction(interactionId, { ...(await head()), reason: 'user_requested' }, randomUUID())
    },
  }
}
