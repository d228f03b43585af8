/*
 * Creates runs: answers to a message, runs the agent begins by itself, and sub-agents of a run
 * that is still going on. Each way inserts the run's row and then appends the events that tell of
 * it, within one transaction. The row has to come first, since the events change it by its id, and
 * runAdmitted comes last, because it makes the run queued and due. Where a run has no request of
 * its own, it takes over its parent's or the one the user made last.
 */
import { randomUUID } from 'node:crypto'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import type { ParticipantId } from '@quillstead/agent-protocol/common'
import { ActivityKind, ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { type SubmitMessageCommand, SubmitMessageCommandSchema } from '@quillstead/agent-protocol/runtime'
import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import type { Ledger, NewEvent } from './ledger.ts'
import type { ModelRoutes } from './model-routes.ts'
import type { NewRun } from './run-journal.ts'
import { rootOf } from './run-trees.ts'
import { requireUnsharedWorkspace } from './shared-workspaces.ts'
import { SHOWN_RUNS } from './shown-runs.ts'
import type { ConversationRow, RunRow } from './tables/conversations.ts'

/** Lets the agent begin with something as soon as its time has come. */
export interface RunAdmission {
  /** To answer a message of the user's. */
  admit(conversation: ConversationRow, admission: Admission): { runId: string; activityId: string }
  /** Without one. Answers the run's id. */
  admitOwn(run: NewRun): string
}

export interface Admission {
  /**
   * A repeated message is given as the run that answered it before. The new run then shares its
   * message id and message position, and no second messageAccepted is written.
   */
  message: { new: AcceptedMessage } | { repeated: RunRow }
  request: RunRequest
  correlationId: string
  causationId: string
}

/**
 * Makes the id certain to be there, since the run's row stores it.
 */
export type AcceptedMessage = Extract<NewEvent, { case: 'messageAccepted' }>['value'] & { messageId: { value: string } }

/** The part of a submission that the agent needs besides the message. */
export type RunRequest = Pick<SubmitMessageCommand, 'requestedModelClass' | 'requestedFeatures' | 'modelSelection'> & {
  /** Who has begun the run, if that was by way of a shared project. */
  participantId?: ParticipantId
}

/** Lies with each run that was begun by way of a shared project. */
export const SHARED_NOTE = 'shared'

export function createRunAdmission(ledger: Ledger, routes: ModelRoutes): RunAdmission {
  const { store } = ledger

  function insert(
    conversation: ConversationRow,
    run: Pick<RunRow, 'kind' | 'message' | 'request' | 'correlation'> & Partial<RunRow>,
  ): { runId: string; activityId: string } {
    const [runId, activityId] = [randomUUID(), randomUUID()]
    // Read anew, because admitSubAgent has appended an event since it fetched its row. With the
    // head at 41 the run starts at 42, the position of the next event. For a new message that
    // event is messageAccepted, which is why message_seq falls back to the same number.
    const firstSeq = ledger.conversation(conversation.id)!.head + 1
    store.run(
      `INSERT INTO run (id, conversation, kind, parent, invocation, participant, objective, branch, activity, message,
        message_seq, first_seq, records, request, correlation, status, attempt, wait_reason, error_code, error_passes)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0, ?, ?, 0, 0, 0, 0, 0)`,
      runId,
      conversation.id,
      run.kind,
      run.parent ?? null,
      run.invocation ?? null,
      run.participant ?? null,
      run.objective ?? null,
      conversation.branch,
      activityId,
      run.message,
      run.message_seq ?? firstSeq,
      firstSeq,
      run.request,
      run.correlation,
    )
    return { runId, activityId }
  }

  /** Of the latest message, however many steps the agent has made since. */
  function latestMessageSeq({ id }: ConversationRow): number | undefined {
    // Without any shown run the maximum is null. That becomes undefined, and insert then uses the
    // run's own first position.
    const latest = `SELECT max(message_seq) AS seq FROM (${SHOWN_RUNS})`
    return store.first<{ seq: number | null }>(latest, id)?.seq ?? undefined
  }

  /**
   * With the model and the leave that the user has chosen last, and not for an automation. Its connection may have got
   * another address since.
   */
  function latestRequest(conversationId: string): SubmitMessageCommand {
    // EXISTS gives 0 or 1 and sorts first, so runs without an occurrence come before those with
    // one, and the newest leads within each group. Of a plain run that starts at 10 and an
    // occurrence's run that starts at 30, the first is chosen. If all belong to occurrences, the
    // newest of them serves.
    const latest = store.first<Pick<RunRow, 'request'>>(
      `SELECT request FROM run WHERE conversation = ? AND kind = 'answer'
        ORDER BY EXISTS (SELECT 1 FROM occurrence WHERE occurrence.run = run.id), first_seq DESC LIMIT 1`,
      conversationId,
    )
    // A conversation in which nothing was answered yet has no choice to take over, so the request
    // starts with empty features and no model.
    if (!latest) return create(SubmitMessageCommandSchema, { requestedFeatures: {} })
    // The stored route stays if no newer one is found for its model and connection. The
    // participant is taken out, as the new run was not begun by whoever sent that message.
    const request = fromBinary(SubmitMessageCommandSchema, latest.request)
    const { modelSelection: route } = request
    return {
      ...request,
      modelSelection: route && (routes.latest(route.modelId, route.connectionId) ?? route),
      participantId: undefined,
    }
  }

  function admitSubAgent({ objective }: NewRun, { runId: parentId, invocationId, name }: Parent): string {
    const parent = ledger.run(parentId)
    // Checked before anything is written. A parent that has ended could no longer take the result.
    if (!parent || parent.ended_revision !== null) throw new Error('A sub-agent needs a run that goes on')
    const conversation = ledger.conversation(parent.conversation)!
    const participantId = randomUUID()
    const delegationId = { value: randomUUID() }
    const origin = { conversationId: conversation.id, correlationId: parent.correlation }
    // Appended before the row is inserted and without a run id, so it belongs to the conversation
    // and lies before the sub-agent's first position.
    ledger.append(
      { ...origin, participantId },
      {
        case: 'participantJoined',
        value: { kind: ParticipantKind.AGENT, displayName: name, agentRef: { value: DEFAULT_AGENT_ID } },
      },
    )
    // Message position, request and correlation are the parent's, so the sub-agent works under the
    // same model choice and permission mode and counts towards the same message. The message id is
    // a fresh one, since no message stands behind it.
    const { runId } = insert(conversation, {
      kind: 'delegation',
      parent: parentId,
      invocation: invocationId,
      participant: participantId,
      objective: objective.contentId!.value,
      message: randomUUID(),
      message_seq: parent.message_seq,
      request: parent.request,
      correlation: parent.correlation,
    })
    const ofRun = { ...origin, runId }
    // For a sub-agent of a sub-agent the two activities differ: the parent's is that of the run
    // directly above, the root's that of the run at the top of the tree.
    ledger.append(ofRun, {
      case: 'activityStarted',
      value: {
        kind: ActivityKind.DELEGATION,
        parentActivityId: { value: parent.activity },
        rootActivityId: { value: rootOf(store, parent).activity },
        policySnapshotRef: policyOf(fromBinary(SubmitMessageCommandSchema, parent.request)),
      },
    })
    ledger.append(ofRun, {
      case: 'delegationContextProjected',
      value: { delegationId, parentInvocationId: { value: invocationId }, objectiveRef: objective },
    })
    ledger.append(ofRun, { case: 'runAdmitted', value: { parentRunId: { value: parentId }, delegationId } })
    return runId
  }

  return {
    admit: (conversation, { message, request, correlationId, causationId }) =>
      store.transaction(() => {
        // A request that names a participant came by way of a shared project and skips this check;
        // all others have to pass it.
        if (!request.participantId) requireUnsharedWorkspace(store, conversation)
        const repeated = 'repeated' in message ? message.repeated : undefined
        const messageId = 'new' in message ? message.new.messageId.value : message.repeated.message
        const { runId, activityId } = insert(conversation, {
          kind: 'answer',
          message: messageId,
          message_seq: repeated?.message_seq,
          request: toBinary(SubmitMessageCommandSchema, create(SubmitMessageCommandSchema, request)),
          correlation: correlationId,
        })
        if (request.participantId) {
          store.run('INSERT INTO note (owner, name, value) VALUES (?, ?, ?)', runId, SHARED_NOTE, '')
        }
        const origin = { conversationId: conversation.id, runId, causationId }
        // The message and the activity are put down to whoever sent the message, by default the
        // conversation's own user. The admission below carries no participant.
        const byUser = { ...origin, participantId: request.participantId?.value ?? conversation.user_participant }
        // Has to be the first event after the insert, because the row already names this position
        // as that of the message.
        if ('new' in message) ledger.append(byUser, { case: 'messageAccepted', value: message.new })
        ledger.append(byUser, {
          case: 'activityStarted',
          value: {
            kind: ActivityKind.CHAT,
            rootActivityId: { value: activityId },
            policySnapshotRef: policyOf(request),
          },
        })
        // A repetition records the attempt that the earlier run had reached, say 2, while the new
        // run's own count starts at 0 again.
        ledger.append(origin, {
          case: 'runAdmitted',
          value: repeated
            ? { retrySourceMessageId: { value: messageId }, retrySourceAttemptNumber: repeated.attempt }
            : {},
        })
        return { runId, activityId }
      }),

    admitOwn: (run) =>
      store.transaction(() => {
        // A sub-agent goes its own way, without the workspace check below and with its parent's
        // request instead of the latest one.
        if (run.parent) return admitSubAgent(run, run.parent)
        const conversation = ledger.conversation(run.conversationId)!
        requireUnsharedWorkspace(store, conversation)
        // Read before the row is inserted, as is the latest message position, so that the new run
        // cannot be taken for the latest itself.
        const request = latestRequest(conversation.id)
        const { runId, activityId } = insert(conversation, {
          kind: run.kind,
          objective: run.objective.contentId!.value,
          message: randomUUID(),
          message_seq: latestMessageSeq(conversation),
          request: toBinary(SubmitMessageCommandSchema, request),
          correlation: randomUUID(),
        })
        const origin = { conversationId: conversation.id, runId }
        ledger.append(origin, {
          case: 'activityStarted',
          value: {
            kind: run.kind === 'evaluation' ? ActivityKind.EVALUATION : ActivityKind.CHAT,
            rootActivityId: { value: activityId },
            policySnapshotRef: policyOf(request),
          },
        })
        ledger.append(origin, { case: 'runAdmitted', value: {} })
        return runId
      }),
  }
}

type Parent = NonNullable<NewRun['parent']>

export function policyOf({ requestedFeatures }: RunRequest): string {
  // Looking up the number in the enum gives the member's name, and a request without a mode counts
  // as 0. The name goes into the records, so renaming a member changes what later runs write
  // there.
  return `permission-mode:${PermissionMode[requestedFeatures?.permissionMode ?? 0]}`
}
