import { create } from '@bufbuild/protobuf'
import { ErrorCode } from '@quillstead/agent-protocol/common'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import { ContextCompactionOutcome } from '@quillstead/agent-protocol/run_records'
import {
  ContextCompactionStatus,
  type ProjectedContextCompaction,
  ProjectedContextCompactionSchema,
} from '@quillstead/agent-protocol/runtime'

type Compactions = readonly ProjectedContextCompaction[]

/** How often a conversation was condensed during a run, and what came of it. */
export function foldCompactions(compactions: Compactions, record: LedgerRecord): Compactions {
  if (record.payload.case !== 'domainEvent') return compactions
  const { event } = record.payload.value
  const finishedAt = record.occurredAt
  const update = (id: string | undefined, state: Partial<ProjectedContextCompaction>): Compactions =>
    compactions.map((one) => (one.invocationId?.value === id ? { ...one, ...state } : one))

  switch (event.case) {
    case 'contextCompactionStarted': {
      const { invocationId, loopIteration, modelRouteRef, inputTokensBefore } = event.value
      const started = create(ProjectedContextCompactionSchema, {
        invocationId,
        runId: record.runId,
        loopIteration,
        status: ContextCompactionStatus.RUNNING,
        modelRouteRef,
        inputTokensBefore,
        // What is condensed is always the beginning. How far that reaches is known at the end.
        sourceSeqFrom: 1n,
        sourceSeqTo: record.conversationSeq - 1n,
        startedConversationSeq: record.conversationSeq,
        startedAt: record.occurredAt,
      })
      return [...compactions, started]
    }
    case 'contextCompactionFailed': {
      const { invocationId, error } = event.value
      return update(invocationId?.value, { errorCode: (ErrorCode[error?.code ?? 0] ?? '').toLowerCase() })
    }
    case 'contextCompactionResolved': {
      const { invocationId, outcome, inputTokensAfter, summarizedRecordCount, retainedRecordCount } = event.value
      return update(invocationId?.value, {
        status: STATUS[outcome],
        inputTokensAfter,
        summarizedRecordCount: summarizedRecordCount ?? 0n,
        retainedRecordCount: retainedRecordCount ?? 0n,
        ...(summarizedRecordCount && { sourceSeqTo: summarizedRecordCount }),
        finishedAt,
      })
    }
    case 'runCompleted':
    case 'runFailed':
    case 'runCancelled':
    case 'runInterrupted':
      return compactions.map((one) =>
        one.status === ContextCompactionStatus.RUNNING
          ? { ...one, status: ContextCompactionStatus.INTERRUPTED, finishedAt }
          : one,
      )
    default:
      return compactions
  }
}

const STATUS: Record<ContextCompactionOutcome, ContextCompactionStatus> = {
  [ContextCompactionOutcome.UNSPECIFIED]: ContextCompactionStatus.INDETERMINATE,
  [ContextCompactionOutcome.RETRY_SCHEDULED]: ContextCompactionStatus.RETRY_SCHEDULED,
  [ContextCompactionOutcome.SUCCEEDED]: ContextCompactionStatus.SUCCEEDED,
  [ContextCompactionOutcome.FAILED_CONTINUED_UNCOMPRESSED]: ContextCompactionStatus.FAILED_CONTINUED,
  [ContextCompactionOutcome.FAILED_STOPPED]: ContextCompactionStatus.FAILED_STOPPED,
  [ContextCompactionOutcome.INDETERMINATE_STOPPED]: ContextCompactionStatus.INDETERMINATE,
}
