import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { LedgerContentReader } from './content-reader.ts'
import { ContextCompactionProjector } from './context-compactions.ts'
import { RuntimeLedgerEventProjection } from './event-projection.ts'
import { InteractionProjector } from './interactions.ts'
import type { LedgerMessage } from './ledger-message.ts'
import { NotePreviewProjector } from './note-previews.ts'
import type { LedgerProjectionChange, LedgerProjectionHost, UserMessageUpdate } from './projection-types.ts'
import { type Contents, CONVERSATION_ID, digestOf, SIGNAL } from './records.fixture.ts'
import { reconcileRunToolCalls } from './run-lifecycle.ts'
import { finalizeReconcilingTools } from './tool-calls.ts'

/** Keeps messages and runs in the simplest way, for tests of those that apply records to them. */
export function aProjector(contents: Contents) {
  const conversationId = CONVERSATION_ID
  const hash = (bytes: Uint8Array) => Promise.resolve(digestOf(bytes))
  const base = {
    messages: [] as LedgerMessage[],
    activities: new Map(),
    runs: new Map(),
    activeRunIds: new Set<string>(),
    outputStates: new Map(),
    invocationToolCalls: new Map(),
    invocationRunIds: new Map(),
    invocationReconciliationRefs: new Map(),
    artifactMessages: new Map(),
    contentReader: new LedgerContentReader({ conversationId, client: contents, hash }),

    ensureAssistantMessage(messageId: string | undefined, runId: string | undefined, occurredAt: string): number {
      const index = base.messages.findIndex(({ id, extra_data }) => id === messageId || extra_data?.run_id === runId)
      if (index === -1) {
        const id = messageId ?? `run_${runId}`
        const timestamp = Date.parse(occurredAt)
        const extra_data = { run_id: runId }
        return base.messages.push({ id, type: 'ai', content: '', status: 'streaming', timestamp, extra_data }) - 1
      }
      const message = base.messages[index]!
      const names = message.extra_data?.message_aliases ?? []
      if (messageId && messageId !== message.id && !names.includes(messageId)) {
        message.extra_data = { ...message.extra_data, message_aliases: [...names, messageId] }
      }
      return index
    },
    runMessageIndex(runId: string | undefined): number | undefined {
      const index = base.messages.findIndex(({ type, extra_data }) => type === 'ai' && extra_data?.run_id === runId)
      return index === -1 ? undefined : index
    },
  }
  const userMessages: UserMessageUpdate[] = []
  const projector: LedgerProjectionHost = Object.assign(base, {
    interactions: new InteractionProjector(base),
    contextCompactions: new ContextCompactionProjector(base),
    notePreviews: new NotePreviewProjector(base),
    isPrivateModelRun: (runId: string | undefined) => projector.runs.get(runId ?? '')?.activity_id === 'private',
    upsertUserMessage: (update: UserMessageUpdate) => userMessages.push(update) - 1,
    ensureSystemMessage: (id: string) =>
      base.messages.push({ id, type: 'system', content: '', status: 'completed', timestamp: 0 }) - 1,
    admitRun({ run_id = '', activity_id = '', occurred_at }: ProductLedgerRecord) {
      projector.runs.set(run_id, { run_id, activity_id, status: 'queued', admitted_at: occurred_at })
    },
    updateRun(runId: string, fields: object) {
      const run = { ...projector.runs.get(runId)!, ...fields }
      projector.runs.set(runId, run)
      reconcileRunToolCalls(projector.invocationToolCalls, projector.invocationRunIds, run)
    },
    finishRun: ({ run_id = '', occurred_at }: ProductLedgerRecord, status: string): LedgerProjectionChange => {
      finalizeReconcilingTools(projector, run_id, occurred_at)
      projector.contextCompactions.finishRun(run_id, occurred_at)
      projector.activeRunIds.delete(run_id)
      const messageIndex = projector.runMessageIndex(run_id)
      if (messageIndex !== undefined) Object.assign(projector.messages[messageIndex]!, { status })
      return { messageIndex }
    },
    removeRetractedTurn: () => ({}),
    projectCoordinationOrigin: () => Promise.resolve(undefined),
    projectDelegationOrigin: () => Promise.resolve(),
    startActivity: () => {},
    finishActivity: () => {},
  })
  const projection = new RuntimeLedgerEventProjection(projector)
  const apply = (record: ProductLedgerRecord) => {
    const { payload } = record
    return payload.kind === 'output_frame'
      ? projection.applyFrame(record, payload, SIGNAL)
      : projection.applyEvent(record, payload.event_type, payload.data, SIGNAL)
  }
  return { projector, userMessages, apply }
}
