import type { MessageInitShape } from '@bufbuild/protobuf'
import { ErrorCode } from '@quillstead/agent-protocol/common'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  CatalogActionKind,
  CatalogAttentionKind,
  CatalogExecutionOutcomeKind,
  type CatalogExecutionOutcomeSchema,
  CatalogRecoverability,
  CatalogWaitReason,
  type ConversationCatalogSummaryV2Schema,
  type ConversationSummarySchema,
  RunStatus,
} from '@quillstead/agent-protocol/runtime'
import { type StandingGoal, StandingGoalStatus, StandingGoalWaitKind } from '@quillstead/agent-protocol/standing_goal'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import type { GoalStore } from '../goals/goal-store.ts'
import { HOME_EPOCH } from '../ledger/ledger.ts'
import { activeProjectOf } from '../ledger/shared-workspaces.ts'
import type { ConversationRow, InteractionRow, RunRow } from '../ledger/tables/conversations.ts'
import type { Store } from '../storage/store.ts'
import { cursorAt, describe } from './conversation-view.ts'

/** What the list of conversations says about each of them. */
export interface CatalogRows {
  /** As the owner sees it, or another reader. */
  row(conversation: ConversationRow, reader?: string): MessageInitShape<typeof ConversationCatalogSummaryV2Schema>
  /** In the form of the first catalog. */
  summary(conversation: ConversationRow): MessageInitShape<typeof ConversationSummarySchema>
}

export function createCatalogRows(store: Store, goals: GoalStore, deviceId: string): CatalogRows {
  const openRuns = (id: string): RunRow[] =>
    store.all<RunRow>('SELECT * FROM run WHERE conversation = ? AND ended_revision IS NULL ORDER BY first_seq', id)

  const openQuestions = (run: RunRow): InteractionRow[] =>
    store.all<InteractionRow>('SELECT * FROM interaction WHERE run = ? AND settled_seq IS NULL', run.id)

  /** The latest end of a run; one that the user has called off is no news. */
  const lastRun = (id: string, isNews: boolean): EndedRun | undefined =>
    store.first<EndedRun>(
      `SELECT status, error_code, error_passes, ended_revision FROM run
        WHERE conversation = ? AND ended_revision IS NOT NULL AND status <> ? AND ${IS_NEWS}
        ORDER BY ended_revision DESC LIMIT 1`,
      id,
      isNews ? RunStatus.CANCELLED : 0,
    )

  function unread({ id }: ConversationRow, questions: readonly InteractionRow[], reader: string) {
    const mark = 'SELECT revision FROM seen WHERE principal = ? AND conversation = ?'
    const seen = store.first<{ revision: number }>(mark, reader, id)?.revision ?? 0
    const ended = lastRun(id, true)
    const { count } = store.first<{ count: number }>(
      `SELECT count(*) AS count FROM run
        WHERE conversation = ? AND ended_revision > ? AND status <> ? AND ${IS_NEWS}`,
      id,
      seen,
      RunStatus.CANCELLED,
    )!
    const asked = questions.filter(({ requested_revision }) => requested_revision > seen)
    const lastAsked = Math.max(0, ...questions.map(({ requested_revision }) => requested_revision))
    const lastEnded = ended?.ended_revision ?? 0
    const isUnread = count + asked.length > 0
    return {
      count: count + asked.length,
      seenThrough: BigInt(seen),
      latestVisibleRevision: BigInt(Math.max(lastEnded, lastAsked, seen)),
      ...(isUnread && {
        latestUnreadKind:
          lastAsked > lastEnded ? CatalogAttentionKind.ACTION_REQUIRED : CatalogAttentionKind.EXECUTION_OUTCOME,
      }),
      latestUnreadOutcome: count > 0 ? outcomeOf(ended!) : undefined,
    }
  }

  return {
    row(conversation, reader = conversation.principal) {
      const { id, revision, active_revision, active_at, described_at } = conversation
      const runs = openRuns(id)
      const questions = runs.flatMap(openQuestions)
      const [goal] = goals.ofConversation(id)
      const wanted = questions.map((question) => WANTED[question.kind as InteractionKind])
      if (goal && asksUser(goal)) wanted.push(INPUT)
      const kinds = [...new Set(wanted.map(({ action }) => action))].sort((one, other) => one - other)
      const ended = lastRun(id, false)
      return {
        ...describe(conversation),
        controlHome: { home: { case: 'device', value: { deviceId: { value: deviceId } } } },
        homeEpoch: HOME_EPOCH,
        catalogRevision: BigInt(revision),
        lastActivityPosition: BigInt(active_revision),
        lastUserVisibleActivityAt: timestampFromMs(active_at),
        metadataUpdatedAt: timestampFromMs(described_at),
        execution: {
          root: countsOf(runs.filter(({ kind }) => kind === 'answer')),
          child: countsOf(runs.filter(({ kind }) => kind === 'delegation')),
          pursuit: countsOf(runs.filter(({ kind }) => kind === 'pursuit' || kind === 'evaluation')),
          waitReasons: [...wanted.map(({ wait }) => wait), ...new Set(runs.flatMap(waitForOthers))],
        },
        actionRequired: { count: wanted.length, highestPriority: kinds[0], kinds },
        // Their states have the same numbers here.
        standingGoalStatus: goal && Number(goal.status),
        pursuitStatus: goal?.pursuit && Number(goal.pursuit.status),
        latestOutcome: ended && outcomeOf(ended),
        unread: unread(conversation, questions, reader),
        isShared: activeProjectOf(store, id) !== undefined,
      }
    },

    summary(conversation) {
      const { id, head, created_at, changed_at } = conversation
      const runs = openRuns(id)
      const questions = runs.flatMap(openQuestions)
      const { queued, running, waiting, cancelling } = countsOf(runs)
      return {
        ...describe(conversation),
        latestCursor: cursorAt(conversation, head),
        hasActiveRun: runs.length > 0,
        operational: {
          activeRunCount: runs.length,
          queuedRunCount: queued,
          runningRunCount: running,
          waitingRunCount: waiting,
          cancellingRunCount: cancelling,
          waitReasons: runs.filter(({ status }) => status === RunStatus.WAITING).map(({ wait_reason }) => wait_reason),
          pendingInteractionCount: questions.length,
          pendingInteractionKinds: questions.map((question) => question.kind),
        },
        createdAt: timestampFromMs(created_at),
        updatedAt: timestampFromMs(changed_at),
      }
    },
  }
}

/** Only the end of such a run is news: sub-agents and evaluations are steps on the way to it. */
export const IS_NEWS = "run.kind IN ('answer', 'pursuit') AND run.retracted_seq IS NULL"

type EndedRun = Pick<RunRow, 'status' | 'error_code' | 'error_passes' | 'ended_revision'>

function countsOf(runs: readonly RunRow[]) {
  const count = (wanted: RunStatus): number => runs.filter(({ status }) => status === wanted).length
  return {
    queued: count(RunStatus.QUEUED),
    running: count(RunStatus.RUNNING),
    waiting: count(RunStatus.WAITING),
    cancelling: count(RunStatus.CANCELLING),
  }
}

/** Then no run waits. */
function asksUser({ status, pursuit }: StandingGoal): boolean {
  return status === StandingGoalStatus.ACTIVE && pursuit?.waitBarrier?.kind === StandingGoalWaitKind.USER_INPUT
}

/** What a run waits for if not for the user. */
function waitForOthers({ status, wait_reason }: RunRow): CatalogWaitReason[] {
  if (status !== RunStatus.WAITING) return []
  switch (wait_reason) {
    case RunWaitReason.RETRY_BACKOFF:
      return [CatalogWaitReason.RETRY_BACKOFF]
    case RunWaitReason.DELEGATION:
      return [CatalogWaitReason.DELEGATION]
    case RunWaitReason.DELEGATION_GROUP:
      return [CatalogWaitReason.DELEGATION_GROUP]
    default:
      return []
  }
}

export function outcomeKind(status: RunStatus): CatalogExecutionOutcomeKind {
  return OUTCOMES.get(status) ?? CatalogExecutionOutcomeKind.UNSPECIFIED
}

function outcomeOf({
  status,
  error_code,
  error_passes,
}: EndedRun): MessageInitShape<typeof CatalogExecutionOutcomeSchema> {
  const kind = outcomeKind(status)
  if (kind !== CatalogExecutionOutcomeKind.FAILED) return { kind }
  return {
    kind,
    errorClass: (ErrorCode[error_code] ?? '').toLowerCase(),
    recoverability: error_passes ? CatalogRecoverability.RETRYABLE : CatalogRecoverability.UNKNOWN,
  }
}

const OUTCOMES = new Map([
  [RunStatus.COMPLETED, CatalogExecutionOutcomeKind.SUCCEEDED],
  [RunStatus.FAILED, CatalogExecutionOutcomeKind.FAILED],
  [RunStatus.CANCELLED, CatalogExecutionOutcomeKind.CANCELLED],
  [RunStatus.INTERRUPTED, CatalogExecutionOutcomeKind.INTERRUPTED],
])

const INPUT = { action: CatalogActionKind.USER_INPUT, wait: CatalogWaitReason.USER_INPUT }

/** What a question wants of the user, and what its run waits for. */
const WANTED: Record<InteractionKind, { action: CatalogActionKind; wait: CatalogWaitReason }> = {
  [InteractionKind.UNSPECIFIED]: INPUT,
  [InteractionKind.APPROVAL]: { action: CatalogActionKind.APPROVAL, wait: CatalogWaitReason.APPROVAL },
  [InteractionKind.CLARIFICATION]: INPUT,
  [InteractionKind.CONFIRMATION]: { action: CatalogActionKind.CONFIRMATION, wait: CatalogWaitReason.CONFIRMATION },
  [InteractionKind.SELECTION]: { action: CatalogActionKind.SELECTION, wait: CatalogWaitReason.SELECTION },
  [InteractionKind.CREDENTIAL]: { action: CatalogActionKind.CREDENTIAL, wait: CatalogWaitReason.CREDENTIAL },
  [InteractionKind.OAUTH]: { action: CatalogActionKind.OAUTH, wait: CatalogWaitReason.OAUTH },
}
