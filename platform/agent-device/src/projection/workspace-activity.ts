import type { MessageInitShape } from '@bufbuild/protobuf'
import { RunStatus, type WorkspaceCatalogActivitySchema } from '@quillstead/agent-protocol/runtime'
import type { Store } from '../storage/store.ts'
import { IS_NEWS, outcomeKind } from './catalog-rows.ts'

type Activity = MessageInitShape<typeof WorkspaceCatalogActivitySchema>

/**
 * Sums up what the catalog says of the conversations in a workspace. What a conversation adds is counted again only once
 * its revision has moved, as it does with whatever changes the sum.
 */
export function createWorkspaceActivity(store: Store): (principal: string, workspace: string) => Activity {
  const known = new Map<string, { upTo: number; parts: Map<string, Part> }>()
  let rollbacks = store.rollbacks()

  function partsOf(principal: string, workspace: string): Iterable<Part> {
    // What was taken back may come again as something else, under the same revision.
    if (rollbacks !== store.rollbacks()) known.clear()
    rollbacks = store.rollbacks()
    const key = JSON.stringify([principal, workspace])
    const last = known.get(key)
    const upTo = store.first<{ revision: number | null }>(
      'SELECT max(revision) AS revision FROM conversation',
    )!.revision
    const parts = last?.parts ?? new Map<string, Part>()
    if (!last) {
      const all = 'workspace = ? AND conversation.principal = ?'
      for (const part of partsWhere(store, principal, all, workspace, principal)) parts.set(part.id, part)
    } else if (upTo !== last.upTo) {
      const changed = store.all<{ id: string; workspace: string | null; principal: string }>(
        'SELECT id, workspace, principal FROM conversation WHERE revision > ?',
        last.upTo,
      )
      for (const { id, ...now } of changed) {
        parts.delete(id)
        if (now.workspace !== workspace || now.principal !== principal) continue
        for (const part of partsWhere(store, principal, 'conversation.id = ?', id)) parts.set(id, part)
      }
    }
    known.set(key, { upTo: upTo ?? 0, parts })
    return parts.values()
  }
  return (principal, workspace) => sumOf(partsOf(principal, workspace))
}

/** Of those that are shared, as one of the members sees them. */
export function projectActivity(store: Store, reader: string, project: string): Activity {
  const isShared = 'conversation.id IN (SELECT conversation FROM shared_conversation WHERE project = ?)'
  return sumOf(partsWhere(store, reader, isShared, project))
}

/** What one conversation adds. */
interface Part {
  id: string
  runs: number
  questions: number
  unseen: number
  /** The revision of the latest end that the reader hasn't seen, and how that run ended. */
  last: number | null
  status: RunStatus | null
}

/** Most conversations add nothing, and have no part. */
function partsWhere(store: Store, reader: string, condition: string, ...values: string[]): Part[] {
  const open = store.all<Part>(
    `SELECT conversation.id, count(DISTINCT run.id) AS runs, count(interaction.id) AS questions,
        count(CASE WHEN requested_revision > coalesce(seen.revision, 0) THEN 1 END) AS unseen, NULL AS last, NULL AS status
      ${CONVERSATIONS} JOIN run ON run.conversation = conversation.id AND ended_revision IS NULL
      LEFT JOIN interaction ON interaction.run = run.id AND settled_seq IS NULL
      WHERE ${condition} AND archived_at IS NULL GROUP BY conversation.id`,
    reader,
    ...values,
  )
  // Beside a maximum stands the status of the run that has it.
  const ended = store.all<Part>(
    `SELECT conversation.id, 0 AS runs, 0 AS questions, count(*) AS unseen, max(ended_revision) AS last, status
      ${CONVERSATIONS} JOIN run ON run.conversation = conversation.id AND ended_revision > coalesce(seen.revision, 0)
      WHERE ${condition} AND archived_at IS NULL AND status <> ${RunStatus.CANCELLED}
        AND ${IS_NEWS} GROUP BY conversation.id`,
    reader,
    ...values,
  )
  const parts = new Map(open.map((part) => [part.id, part]))
  for (const part of ended) {
    const { runs = 0, questions = 0, unseen = 0 } = parts.get(part.id) ?? {}
    parts.set(part.id, { ...part, runs, questions, unseen: part.unseen + unseen })
  }
  return [...parts.values()]
}

function sumOf(parts: Iterable<Part>): Activity {
  const sum = { runs: 0, questions: 0, unseen: 0 }
  let latest: Part | undefined
  for (const part of parts) {
    sum.runs += part.runs
    sum.questions += part.questions
    sum.unseen += part.unseen
    if (part.last !== null && part.last > (latest?.last ?? 0)) latest = part
  }
  return {
    activeExecutions: BigInt(sum.runs),
    actionRequired: BigInt(sum.questions),
    unread: BigInt(sum.unseen),
    latestUnreadOutcome: latest && outcomeKind(latest.status!),
  }
}

const CONVERSATIONS = `FROM conversation
  LEFT JOIN seen ON seen.conversation = conversation.id AND seen.principal = ?`
