/*
 * Turns ledger records into changes to the conversation that a projection host holds. An event is
 * looked up by its type in one table, whose entry either belongs to a sibling module or calls the
 * host right there, while an output frame goes straight to applyOutputFrame. The class keeps
 * nothing but the host, so whatever one record leaves for a later one has to live there. Each path
 * answers with a LedgerProjectionChange, which is empty where there is no change to report.
 */
import { ownMember } from '@quillstead/types/json-object'
import type { ProductLedgerRecord, ProductOutputFrame } from '@quillstead/types/ledger-records'
import { commitArtifactVersion, createArtifact, failArtifact } from './artifact-entries.ts'
import { acceptMessage, commitMessage, commitPartOfMessage, importMessage } from './message-events.ts'
import { noteModelCall, noteUsage } from './model-usage.ts'
import { advanceNoteAuthoring, finalizeNoteAuthoring, startNoteAuthoring } from './note-authoring.ts'
import { applyOutputFrame } from './output-frames.ts'
import type { EventData, LedgerProjectionChange, LedgerProjectionHost } from './projection-types.ts'
import { admitRun, cancelRun, endRun, failRun, queueRun, scheduleRetry, startRun, waitRun } from './run-events.ts'
import { changeAt } from './stream-items.ts'
import { cancelTool, completeTool, continueTool, failTool, reconcileTool, requestTool, waitTool } from './tool-calls.ts'
import { identifierOf } from './wire-readers.ts'

/**
 * Applies records to the projector's messages, one at a time and in the ledger's order. Whatever a record needs is read
 * before anything changes: one that was broken off can be applied again.
 */
export class RuntimeLedgerEventProjection {
  readonly #projector: LedgerProjectionHost

  constructor(projector: LedgerProjectionHost) {
    this.#projector = projector
  }

  /**
   * Gives the handler's answer, or an empty change for a type that has no entry. Failures aren't
   * caught here: a throw or a rejection in a handler rejects this promise.
   */
  async applyEvent(
    record: ProductLedgerRecord,
    eventType: string,
    data: EventData,
    signal: AbortSignal,
  ): Promise<LedgerProjectionChange> {
    // Lifecycle events pass the check for private model runs, so the host still learns how such a
    // run goes. Example: for a private run `run_started` reaches startRun, while
    // `message_committed` ends here with an empty change.
    const isLifecycle = eventType.startsWith('run_') || eventType.startsWith('activity_')
    if (!isLifecycle && this.#projector.isPrivateModelRun(record.run_id)) return {}
    // The table stands below the class. That works because it is read when an event arrives, after
    // the module has loaded.
    const apply = ownMember(EVENTS, eventType)
    return apply ? apply(this.#projector, record, data, signal) : {}
  }

  async applyFrame(
    record: ProductLedgerRecord,
    frame: ProductOutputFrame,
    signal: AbortSignal,
  ): Promise<LedgerProjectionChange> {
    return applyOutputFrame(this.#projector, record, frame, signal)
  }
}

/**
 * A handler may answer at once or with a promise, since applyEvent is async and hides the
 * difference. One that needs less may leave out the last parameters.
 */
type ApplyEvent = (
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
) => LedgerProjectionChange | Promise<LedgerProjectionChange>

/** Events that aren't here show nowhere in messages. */
const EVENTS: Readonly<Record<string, ApplyEvent>> = {
  message_imported: importMessage,
  message_accepted: acceptMessage,
  message_committed: commitMessage,
  message_partially_committed: commitPartOfMessage,
  message_retracted: (projector, record, data) => {
    // Without a usable message id nothing is removed. The run handed on is the one the event names
    // as its source, or else the run of the record itself.
    const messageId = identifierOf(data.message_id)
    if (!messageId) return {}
    return projector.removeRetractedTurn(messageId, identifierOf(data.source_run_id) ?? record.run_id)
  },

  // Nothing is changed in place here: the answer only reports that the projection has to be reset.
  context_branch_activated: () => ({ projectionResetRequired: true }),
  context_compaction_started: (projector, record, data) => changeAt(projector.contextCompactions.start(record, data)),
  context_compaction_failed: (projector, _record, data) => changeAt(projector.contextCompactions.noteFailure(data)),
  context_compaction_resolved: (projector, record, data) =>
    changeAt(projector.contextCompactions.resolve(record, data)),
  coordination_context_projected: async (projector, record, data, signal) =>
    changeAt(await projector.projectCoordinationOrigin(record, data, signal)),
  // The work is awaited so that its failure reaches the caller, but its result is dropped and no
  // message change is reported.
  delegation_context_projected: async (projector, record, data, signal) => {
    await projector.projectDelegationOrigin(record, data, signal)
    return {}
  },

  // Starting and finishing an activity touch the host alone, so both report an empty change.
  activity_started: (projector, record, data) => {
    projector.startActivity(record, data)
    return {}
  },
  activity_completed: finishActivity('completed'),
  activity_failed: finishActivity('failed'),
  activity_cancelled: finishActivity('cancelled'),

  run_admitted: admitRun,
  run_started: startRun,
  run_resumed: startRun,
  run_waiting: waitRun,
  run_retry_scheduled: scheduleRetry,
  run_recovery_requested: queueRun,
  run_budget_amended: queueRun,
  run_cancel_requested: cancelRun,
  run_completed: endRun('completed'),
  run_cancelled: endRun('cancelled'),
  run_interrupted: endRun('interrupted'),
  run_failed: failRun,

  tool_invocation_requested: async (projector, record, data, signal) => {
    const change = await requestTool(projector, record, data, signal)
    // Only a request that found its place in a message counts as a response action. The comparison
    // is with undefined because 0 is a valid place.
    return change.messageIndex === undefined ? change : { ...change, responseAction: true }
  },
  tool_invocation_waiting_interaction: waitTool,
  tool_invocation_started: continueTool,
  tool_invocation_succeeded: completeTool,
  tool_invocation_failed: failTool,
  tool_invocation_indeterminate: reconcileTool,
  tool_invocation_cancelled: cancelTool,

  interaction_requested: async (projector, record, data, signal) =>
    changeAt(await projector.interactions.request(record, data, signal)),
  interaction_responded: closeInteraction('submitted'),
  interaction_expired: closeInteraction('timeout'),
  interaction_cancelled: closeInteraction('cancelled'),

  artifact_created: createArtifact,
  artifact_version_committed: commitArtifactVersion,
  artifact_failed: failArtifact,
  note_authoring_started: startNoteAuthoring,
  note_segment_committed: advanceNoteAuthoring,
  note_version_finalized: finalizeNoteAuthoring,

  model_invocation_started: noteModelCall,
  usage_recorded: noteUsage,
}

/**
 * Called while the table is being built, which works because function declarations are hoisted.
 * Each call fixes one status for the handler it returns.
 */
function finishActivity(status: 'completed' | 'failed' | 'cancelled'): ApplyEvent {
  return (projector, record) => {
    projector.finishActivity(record, status)
    return {}
  }
}

/**
 * The status follows from the event type and not from the data: `interaction_expired` closes with
 * `timeout`.
 */
function closeInteraction(status: 'submitted' | 'timeout' | 'cancelled'): ApplyEvent {
  return async (projector, _record, data, signal) => changeAt(await projector.interactions.close(data, status, signal))
}
