import type { MessageInitShape } from '@bufbuild/protobuf'
import { RunStatus, type WorkspaceCatalogActivitySchema } from '@quillstead/agent-protocol/runtime'
import type { Store } from '../storage/store.ts'
import { IS_NEWS, outcomeKind } from './catalog-rows.ts'

type Activity = MessageInitShape<typeof WorkspaceCatalogActivitySchema>

/** Sums up what the catalog says of the conversations in one workspace. */
export function workspaceActivity(store: Store, principal: string, workspace: string): Activity {
  return activityOf(store, principal, 'workspace = ? AND conversation.principal = ?', workspace, principal)
}

/** Of those that are shared, as one of the members sees them. */
export function projectActivity(store: Store, reader: string, project: string): Activity {
  const isShared = 'conversation.id IN (SELECT conversation FROM shared_conversation WHERE project = ?)'
  return activityOf(store, reader, isShared, project)
}

function activityOf(store: Store, reader: string, condition: string, ...values: string[]): Activity {
  const open = store.first<{ runs: number; questions: number; unseen: number }>(
    `SELECT count(DISTINCT run.id) AS runs, count(interaction.id) AS questions,
        count(CASE WHEN requested_revision > coalesce(seen.revision, 0) THEN 1 END) AS unseen
      ${CONVERSATIONS} JOIN run ON run.conversation = conversation.id AND ended_revision IS NULL
      LEFT JOIN interaction ON interaction.run = run.id AND settled_seq IS NULL
      WHERE ${condition} AND archived_at IS NULL`,
    reader,
    ...values,
  )!
  // Beside a maximum stands the status of the run that has it.
  const ended = store.first<{ unseen: number; last: number | null; status: RunStatus }>(
    `SELECT count(*) AS unseen, max(ended_revision) AS last, status
      ${CONVERSATIONS} JOIN run ON run.conversation = conversation.id AND ended_revision > coalesce(seen.revision, 0)
      WHERE ${condition} AND archived_at IS NULL AND status <> ${RunStatus.CANCELLED}
        AND ${IS_NEWS}`,
    reader,
    ...values,
  )!
  return {
    activeExecutions: BigInt(open.runs),
    actionRequired: BigInt(open.questions),
    unread: BigInt(open.unseen + ended.unseen),
    latestUnreadOutcome: ended.last === null ? undefined : outcomeKind(ended.status),
  }
}

const CONVERSATIONS = `FROM conversation
  LEFT JOIN seen ON seen.conversation = conversation.id AND seen.principal = ?`
