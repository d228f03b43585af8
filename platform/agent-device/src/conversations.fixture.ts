import { randomUUID } from 'node:crypto'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import {
  decodeAgentLedgerCursor,
  encodeAgentLedgerCursor,
} from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductLedgerRecord, ProductRecordPage } from '@quillstead/types/ledger-records'
import type { ProductProjection } from '@quillstead/types/projection'
import {
  createTestPort,
  DEVICE,
  PRINCIPAL,
  TENANT,
} from '../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import type { RuntimeProductPort } from '../../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { automationHandlers } from './automations/automation-handlers.ts'
import { type Conversations, type ConversationsOptions, openConversations } from './conversations.ts'
import { learningHandlers } from './learning/learning-handlers.ts'
import type { RunJournal, RunWorker } from './ledger/run-journal.ts'
import { openDatabase } from './storage/database.ts'

/** Conversations in a folder of their own, as the application and the agent see them. */
export interface TestDevice extends Omit<Conversations, 'close'> {
  /** The application's port, which refuses whatever the mapping library refuses. */
  port: RuntimeProductPort
  /** Runs that the agent has been given and has not let go of yet, oldest first. */
  given: string[]
  /** What a new process finds after this one was killed just now. */
  afterKill(): TestDevice
  /** Ends like a process that is told to. Its folder stays. */
  leave(): void
  close(): void
}

export interface TestDeviceOptions extends Pick<
  ConversationsOptions,
  'now' | 'hasKey' | 'hasTemplate' | 'connections'
> {
  folder?: string
  worker?: RunWorker
}

export function openTestDevice(options: TestDeviceOptions = {}): TestDevice {
  const {
    folder = mkdtempSync(path.join(tmpdir(), 'ledger-')),
    now,
    hasKey,
    hasTemplate,
    connections,
    worker,
  } = options
  const database = openDatabase(path.join(folder, 'ledger.db'), { patienceMs: 0 })
  // No test cuts the power, and waiting for the disk takes many of them longer than all else.
  database.exec('PRAGMA synchronous = OFF')
  const conversations = openConversations({
    deviceId: DEVICE,
    database,
    contentFolder: path.join(folder, 'content'),
    now,
    hasKey,
    hasTemplate,
    connections,
    onUnobserved(error) {
      throw error
    },
  })
  function leave(): void {
    conversations.close()
    database.close()
  }

  const handlers = {
    ...conversations.handlers,
    ...automationHandlers({ ...conversations, owner: () => PRINCIPAL }),
    ...learningHandlers({
      ...conversations,
      deviceId: DEVICE,
      actor: () => ({ tenantId: TENANT, principalId: PRINCIPAL }),
      onGrowthChanged() {},
    }),
  }
  const given: string[] = []
  conversations.journal.assign(worker ?? { work: (runId) => void given.push(runId), cancel() {} })
  return {
    ...conversations,
    handlers,
    port: createTestPort(handlers),
    given,
    afterKill() {
      const copy = mkdtempSync(path.join(tmpdir(), 'ledger-'))
      cpSync(folder, copy, { recursive: true })
      return openTestDevice({ ...options, folder: copy })
    },
    leave,
    close() {
      leave()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

/** Creates a conversation and answers what its user can do in it. */
export async function startConversation(port: RuntimeProductPort, request: object = {}) {
  const id = randomUUID()
  const creation = { ...SCHEMA, conversation_id: id, kind: 'direct', title: '', ...request }
  await port.createConversation(creation, privateConversationKey(id))
  return userOf(port, id)
}

/** Sends every command from where the conversation ends at that moment. */
export function userOf(port: RuntimeProductPort, id: string) {
  const features = { requested_model_class: 'chat.balanced', reasoning_summary: true, permission_mode: 'trusted' }

  async function head() {
    const { latest_cursor } = await port.getConversation(id)
    return { ...SCHEMA, conversation_id: id, expected_cursor: decodeAgentLedgerCursor(latest_cursor) }
  }

  return {
    id,
    head,
    /** Answers the new run. */
    async say(text: string, key: string = randomUUID(), part: object = {}): Promise<string> {
      const message = { message_id: key, content: { kind: 'text', text }, attachment_refs: [], ...part }
      return runOf(await port.submitMessage(id, { ...(await head()), ...features, ...message }, key))
    },
    /** Repeats the work on a message. */
    async retry(runId: string, attempt: number, messageId: string, part: object = {}): Promise<string> {
      const source = { source_message_id: messageId, expected_attempt_number: attempt, ...part }
      return runOf(await port.retryRun(id, runId, { ...(await head()), ...features, ...source }, randomUUID()))
    },
    async resume(runId: string, attempt: number): Promise<void> {
      const request = { ...(await head()), expected_attempt_number: attempt, action: 'retry_dependency' }
      await port.resumeRun(runId, request, randomUUID())
    },
    async cancel(runId: string): Promise<void> {
      await port.cancelRun(runId, { ...(await head()), reason: 'user_requested' }, randomUUID())
    },
    async decide(interactionId: string, decision: 'approve' | 'approve_session' | 'deny'): Promise<void> {
      const response = { kind: 'approval', decision }
      await port.respondInteraction(interactionId, { ...(await head()), response }, randomUUID())
    },
    async dismiss(interactionId: string): Promise<void> {
      await port.cancelInteraction(interactionId, { ...(await head()), reason: 'user_requested' }, randomUUID())
    },
    async takeBack(messageId: string): Promise<void> {
      await port.retractMessage(id, messageId, { ...(await head()), reason: 'user_requested_edit' }, randomUUID())
    },
    /** Goes on from what the agent did about a message. Answers the branch that was left. */
    async branchAt(messageId: string): Promise<string> {
      const { active_context_branch_id: left } = await port.getConversation(id)
      const message = (await allRecords(port, id)).find(
        ({ payload }) =>
          payload.kind === 'domain_event' &&
          payload.event_type === 'message_accepted' &&
          (payload.data.message_id as { value: string }).value === messageId,
      )
      const branch_id = randomUUID()
      const fork = { branch_id, parent_branch_id: left, fork_from_record_id: message!.record_id }
      await port.forkConversationContext(id, { ...(await head()), ...fork }, branch_id)
      await this.goTo(branch_id)
      return left!
    },
    async goTo(branchId: string): Promise<void> {
      await port.activateContextBranch(id, branchId, await head(), randomUUID())
    },
  }
}

export async function projectionOf(port: RuntimeProductPort, id: string): Promise<ProductProjection> {
  return (await port.getConversationProjection(id, undefined)) as ProductProjection
}

export async function recordsAfter(port: RuntimeProductPort, id: string, seq: number): Promise<ProductRecordPage> {
  const position = { conversation_id: id, home_epoch: '1', after_conversation_seq: String(seq) }
  return (await port.listRecords(id, encodeAgentLedgerCursor(position), undefined)) as ProductRecordPage
}

export async function allRecords(port: RuntimeProductPort, id: string): Promise<ProductLedgerRecord[]> {
  const found: ProductLedgerRecord[] = []
  for (let hasMore = true; hasMore;) {
    const page = await recordsAfter(port, id, found.length)
    found.push(...page.records)
    hasMore = page.has_more
  }
  return found
}

/** Writes down that the agent wants to call a tool, and answers the id of the call. */
export function requestTool(journal: RunJournal, runId: string): string {
  const id = randomUUID()
  const requestRef = journal.store('{}', 'application/json')
  const value = { invocationId: { value: id }, toolRef: { key: 'a@1' }, toolCallId: id, requestRef }
  journal.append(runId, { case: 'toolInvocationRequested', value })
  return id
}

function runOf({ resources }: { resources: readonly { kind: string; id: string }[] }): string {
  return resources.find(({ kind }) => kind === 'run')!.id
}
