/*
 * Describes the activity of a shared conversation in short labels, and reads the project's catalog
 * page by page. The loader starts behind a given cursor and adds to a copy of the rows it was
 * given, until enough new ones are there or the catalog ends. Its result carries the cursor from
 * which a later call can go on. A page that breaks the rules of paging makes the whole call fail,
 * so no partial rows are returned.
 */
import type { HostedConversation, HostedConversationCatalog } from '@quillstead/agent-protocol/hosted_product_read'
import type { CatalogRunCounts } from '@quillstead/agent-protocol/runtime'
import { productWorkspaceActivity } from '@quillstead/agent-runtime-product-client/page'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import { translate, type MessageKey } from '../../../shell/text/translate.ts'

export interface SharedCatalogPage {
  rows: HostedConversation[]
  /** Behind which conversation the next page begins. */
  next?: string
  projectActivity?: WorkspaceActivity
}

/** What of a project's connection is needed. */
export interface CatalogConnection {
  catalog(afterConversationId?: string, signal?: AbortSignal): Promise<HostedConversationCatalog>
}

interface CatalogRead {
  /** Rows that are there already. */
  base?: readonly HostedConversation[]
  after?: string
  /** How many new rows are wanted, as long as there are more. */
  minimum?: number
}

/** What goes on in a shared conversation, in a few words each. */
export function sharedCatalogActivityLabels(row: HostedConversation, t: typeof translate): string[] {
  const { activity, head } = row
  const through = activity?.projectedThrough
  // Activity projected only up to an earlier sequence than the head may miss the latest work, so
  // no counts are shown from it.
  if (!activity || !through || !head || through.afterConversationSeq < head.afterConversationSeq) {
    return [t('sharedProject.catalogActivityUpdating')]
  }
  const { root, child, pursuit } = activity.execution ?? {}
  const labels = STATES.flatMap(([state, key]) => {
    // A group or state that is absent counts as zero: 2 queued in root and 1 in child make 3.
    const count = [root, child, pursuit].reduce((total, group) => total + (group?.[state] ?? 0), 0)
    return count > 0 ? [t(key, { count })] : []
  })
  const outcome = OUTCOMES[activity.latestOutcome?.kind ?? 0]
  // The last outcome is told only when no work is counted, or a conversation could read as failed
  // while it runs again.
  if (labels.length === 0 && outcome) labels.push(t(outcome))
  const count = activity.actionRequired?.count ?? 0
  if (count > 0) labels.push(t('sharedProject.catalogActionRequired', { count }))
  return labels
}

/** Reads on until enough conversations are there, and refuses a catalog that goes round in circles. */
export async function loadSharedCatalogPage(
  connection: CatalogConnection,
  signal: AbortSignal,
  { base = [], after, minimum = 1 }: CatalogRead = {},
): Promise<SharedCatalogPage> {
  const rows = [...base]
  const known = new Set(base.map(({ conversationId }) => conversationId?.value))
  // The starting cursor is included, so a page that points back to it is refused at once.
  const cursors = new Set([after])
  let next = after
  let projectActivity: WorkspaceActivity | undefined
  do {
    signal.throwIfAborted()
    const page = await connection.catalog(next, signal)
    // Checked again after the wait, since the signal may have aborted while a page was on its way.
    signal.throwIfAborted()
    const summary = page.projectActivity?.summary
    if (summary) projectActivity = productWorkspaceActivity(summary, summary.workspaceId?.value ?? '')
    for (const row of page.conversations) {
      const id = row.conversationId?.value
      // The ids of the base rows are known too, so a conversation that turns up again on a later
      // page is refused as well.
      if (!id || known.has(id)) throw broken()
      known.add(id)
      rows.push(row)
    }
    next = page.hasMore ? page.nextAfterConversationId?.value : undefined
    // With more announced, a missing or repeated cursor or an empty page could keep the loop going
    // without progress, or end it too early.
    if (page.hasMore && (!next || cursors.has(next) || page.conversations.length === 0)) throw broken()
    cursors.add(next)
  } while (next && rows.length - base.length < minimum)
  return { rows, next, projectActivity }
}

/**
 * The order here is the order of the labels.
 */
const STATES = [
  ['queued', 'sharedProject.catalogQueued'],
  ['running', 'sharedProject.catalogRunning'],
  ['waiting', 'sharedProject.catalogWaiting'],
  ['cancelling', 'sharedProject.catalogCancelling'],
] as const satisfies [keyof CatalogRunCounts, MessageKey][]

/** By the protocol's `CatalogExecutionOutcomeKind`. */
const OUTCOMES: readonly (MessageKey | undefined)[] = [
  undefined,
  'sharedProject.completed',
  'sharedProject.failed',
  'sharedProject.cancelled',
  'sharedProject.interrupted',
]

function broken(): Error {
  return new Error(translate('sharedProject.operationFailed'))
}
