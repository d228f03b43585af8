/*
 * Carries out the commands that stop, resume or retry a run. Stopping an activity or a sub-agent
 * first finds its one active run in the last snapshot and then goes through `cancelRun`. Each
 * request tells the ledger position that the session knows, and only cancelling is sent again here
 * when that position proves out of date. Cancelling and retrying hand their receipt to the durable
 * projection, while resuming refreshes it.
 */
import type { ProductCommandAck } from '@quillstead/types/conversations'
import type { CancelRequest } from '@quillstead/types/product-requests'
import type { ConversationRun, ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { isTerminalRunStatus } from '../../conversation/domain/status-tests.ts'
import { mapRunSourceMessages } from '../../conversation/ledger/run-source-messages.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import type { ConversationCommand, ConversationCommandOf } from '../commands/conversation-command.ts'
import { failureCodeOf } from '../port/errors.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'
import { refusal } from './refusals.ts'
import type { SessionContext } from './session-context.ts'
import { modelDemandsOf } from './turn-admission.ts'

/** How often a write is tried again because the conversation has moved on meanwhile. */
export const MAX_CURSOR_REFRESHES = 3

/**
 * Any command with a string `reason`, so that the activity and sub-agent commands can be passed on
 * to `cancelRun` as they are.
 */
type StopCommand = Extract<ConversationCommand, { reason: string }>

/** Calls a run off, however much the conversation moves. */
export async function cancelRun(
  session: SessionContext,
  command: StopCommand,
  runId: string,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  const { conversationId, port, durable, options } = session
  // The loop has no end condition, since each round returns, throws or refreshes. With a maximum
  // of 3, conflicts in rounds 1 to 3 lead to a refresh and one in round 4 is thrown, which makes
  // four calls at most.
  for (let refreshAttempt = 1; ; refreshAttempt++) {
    session.guard(command, cancellation)
    try {
      // The request is built anew in each round, because the refresh may have moved the cursor
      // that it carries. The idempotency key stays the same, which marks all rounds as one
      // command.
      const receipt = await port.cancelRun(runId, cancelRequest(session, command.reason), command.idempotencyKey)
      durable.recordAdmission(receipt)
      return receipt
    } catch (error) {
      if (!isCursorConflict(error) || refreshAttempt > MAX_CURSOR_REFRESHES) throw error
      const details = { conversationId, runId, refreshAttempt, maximumRefreshes: MAX_CURSOR_REFRESHES }
      options.logger?.warn?.('Agent Runtime cancellation cursor changed; refreshing owner projection', details)
      // The command may have been cancelled while the call was under way, which spares the
      // refresh. A refresh that fails ends the loop with its own error.
      session.guard(command, cancellation)
      await durable.refresh()
    }
  }
}

export async function cancelActivity(
  session: SessionContext,
  command: ConversationCommandOf<'activity.cancel'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  const { activityId } = command
  const snapshot = session.lastProjection()
  // Asked apart from the run, so that the log can tell an unknown activity from one whose runs
  // have ended. The user reads the same reason for both.
  if (!snapshot.activities.has(activityId)) {
    throw refusal('owner_rejected', 'noLongerRunning', { message: 'The Runtime activity is unavailable' })
  }
  const run = onlyActiveRun(snapshot, 'activity', ({ context }) => context.activityId === activityId)
  return cancelRun(session, command, run.id, cancellation)
}

export async function interruptSubagent(
  session: SessionContext,
  command: ConversationCommandOf<'subagent.interrupt'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  const { subagentId } = command
  const snapshot = session.lastProjection()
  // The given id may be the activity's own or stand in its metadata. More than one activity may
  // match, so all are kept until their runs are known.
  const activities = [...snapshot.activities.values()].filter(
    ({ id, metadata }) => id === subagentId || SUBAGENT_NAMES.some((name) => metadata[name] === subagentId),
  )
  const activityIds = new Set(activities.map(({ id }) => id))
  // A run is meant if the id is its own or if its activity was found above. If `d1` is the
  // `delegation_id` of activity `a2`, a run of `a2` matches through `a2`.
  const run = onlyActiveRun(
    snapshot,
    'subagent',
    ({ id, context }) => id === subagentId || (context.activityId !== undefined && activityIds.has(context.activityId)),
  )
  return cancelRun(session, command, run.id, cancellation)
}

/** Has a run that has stopped for want of something try again. */
export async function resumeRun(
  session: SessionContext,
  command: ConversationCommandOf<'run.resume'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  session.guard(command, cancellation)
  const { runId, expectedAttempt, action, idempotencyKey } = command
  const request = { ...guardedRequest(session), expected_attempt_number: expectedAttempt, action }
  const receipt = await session.port.resumeRun(runId, request, idempotencyKey)
  // The write has been accepted by now. A failed refresh is only logged, so the receipt is
  // returned either way.
  await refreshAfterWrite(session)
  return receipt
}

/** Has the agent answer the same message anew. */
export async function retryRun(
  session: SessionContext,
  command: ConversationCommandOf<'run.retry'>,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  const { conversationId, port, projector, durable } = session
  const { runId, expectedAttempt, idempotencyKey } = command
  // Looks in the projector's present messages and runs, not in the last snapshot, which may be
  // older.
  const source_message_id = mapRunSourceMessages(conversationId, projector.messages, projector.runs).get(runId)
  if (!source_message_id) {
    throw refusal('not_found', 'messageGone', { message: 'The Runtime retry source was not found' })
  }
  // Awaited before the request is put together, so that `expectedCursor` is read as late as
  // possible. The guard follows because the command may have been cancelled during the wait.
  const demands = await modelDemandsOf(session, command)
  session.guard(command, cancellation)
  const request = {
    schema_version: PRODUCT_AGENT_SCHEMA_VERSION,
    expected_cursor: session.expectedCursor(),
    source_message_id,
    expected_attempt_number: expectedAttempt,
    ...demands,
  }
  // A cursor conflict isn't tried again here but goes to the caller.
  const receipt = await port.retryRun(conversationId, runId, request, idempotencyKey)
  durable.recordAdmission(receipt)
  return receipt
}

/** Says for which conversation a request is, and how much of it the page knows. */
export function guardedRequest(session: Pick<SessionContext, 'conversationId' | 'expectedCursor'>) {
  // Reads the cursor at each call, so a request must be built shortly before it is sent and not
  // kept for later.
  const { conversationId: conversation_id } = session
  return { schema_version: PRODUCT_AGENT_SCHEMA_VERSION, conversation_id, expected_cursor: session.expectedCursor() }
}

export function cancelRequest(session: SessionContext, reason: string): CancelRequest {
  return { ...guardedRequest(session), reason: reason as CancelRequest['reason'] }
}

/** What was written stays written: if it can't be read at once, it comes with the ledger's next records. */
export async function refreshAfterWrite({ conversationId, durable, options, label }: SessionContext): Promise<void> {
  try {
    await durable.refresh()
  } catch (error) {
    options.logger?.warn?.(`${label} could not be refreshed after a command`, { conversationId, error })
  }
}

export function isCursorConflict(error: unknown): boolean {
  // The code may stand on the error itself or be found by `failureCodeOf`; either is enough.
  const { runtimeCode } = error as { runtimeCode?: unknown }
  return [runtimeCode, failureCodeOf(error)].includes('CONVERSATION_SEQ_CONFLICT')
}

/**
 * Metadata keys under which an activity may carry the id of its sub-agent. A key that is absent
 * gives undefined and matches no id.
 */
const SUBAGENT_NAMES = ['delegation_id', 'subagent_id', 'subagentId']

function onlyActiveRun(
  { runs }: ConversationSnapshot,
  owner: 'activity' | 'subagent',
  isMeant: (run: ConversationRun) => boolean,
): ConversationRun {
  // Runs that have ended are dropped before counting: one completed and one running gives the
  // running one, but two running are refused, since choosing either could stop the wrong work.
  const [run, ...others] = [...runs.values()].filter((each) => isMeant(each) && !isTerminalRunStatus(each.status))
  if (!run) throw refusal('owner_rejected', 'noLongerRunning', { message: `The ${owner} has no active run` })
  if (others.length === 0) return run
  throw refusal('owner_rejected', 'severalRunning', { message: `The ${owner} resolves to several active runs` })
}
