/*
 * Stands in for the desktop bridge with answers computed from sample records in memory. The page's
 * commands are looked up by name in a table, and what they change is visible to later answers,
 * since they all work on the same rows and workspaces. A change to a conversation first updates
 * the rows and then goes to the listeners of the catalog stream under a higher position. Tests can
 * cause such changes from outside through the returned function.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import type { CatalogListOptions } from '@quillstead/types/product-requests'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import { DESKTOP_STREAMS } from '../../../renderer/agent-runtime/port/desktop-streams.ts'
import { catalogPage, idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import { catalogRowOrder } from '../../../renderer/conversation/catalog/catalog-order.ts'
import type { ConversationCatalogRow } from '../../../renderer/conversation/catalog/catalog-records.ts'
import type { SampleList } from './samples.ts'

/**
 * Answers both the start and the status of the device, so the page finds it ready at once.
 */
const READY = {
  ready: true,
  startupProgress: null,
  lastFailure: null,
  vaultAuthorization: null,
  process: { ready: true, pid: 1, runtimeInstanceId: 'sample' },
}
/**
 * Awaiting this never ends, which keeps a list in its loading state.
 */
const NEVER = new Promise<never>(() => {})

/** Gives the page a shell whose agent has these conversations. */
export function playShell({ workspaces, rows, maxPage = 100, trouble }: SampleList) {
  // Pages carry the current position and each change raises it by one, so the first change is
  // delivered as "2". That tells whether a change is newer than a page.
  let position = 1
  const listeners = new Set<Parameters<DesktopBridge['on']>[1]>()
  const { event, schemaVersion } = DESKTOP_STREAMS.catalogV2
  // The subscription id is the same one that the subscribe command answers with.
  const deliver = (delivery: object) => {
    const payload = { schemaVersion, subscriptionId: 'catalog', kind: 'change', ...delivery }
    for (const listener of listeners) listener({ event, payload })
  }

  // Counted anew from the rows on each request, so archived conversations drop out. The sums are
  // sent as strings, and a folder without rows gets "0" and a null outcome.
  function activityOf(workspace: string): WorkspaceActivity {
    const own = rows.filter((row) => row.workspace_id === workspace)
    const count = (of: (row: ConversationCatalogRow) => number) => String(own.reduce((sum, row) => sum + of(row), 0))
    return {
      workspace_id: workspace,
      active_executions: count(
        ({ execution: { root } }) => root.running + root.waiting + root.queued + root.cancelling,
      ),
      action_required: count((row) => row.action_required.count),
      unread: count((row) => row.unread.count),
      pending_projections: '0',
      latest_unread_outcome:
        own.find((row) => row.unread.latest_unread_outcome)?.unread.latest_unread_outcome?.kind ?? null,
    }
  }

  // Without a workspace the page covers the rows of all folders. Sorting works on a copy, so the
  // order of the shared array stays as it is.
  function listPage({ workspace_id: workspace, after, page_size: size }: CatalogListOptions) {
    const wanted = rows.filter((row) => !workspace || row.workspace_id === workspace).toSorted(catalogRowOrder)
    // Starts behind the conversation that the cursor names. An unknown one gives -1 + 1 = 0, which
    // is the beginning.
    const start = after ? wanted.findIndex((row) => row.conversation_id === after.after_conversation_id) + 1 : 0
    // The smaller limit wins. With 25 rows and pages of 20, the first page ends at 20 and reports
    // more; the second runs from 20 to 40, which is past the end, so it reports none.
    const end = start + Math.min(size ?? maxPage, maxPage)
    return catalogPage(position, wanted.slice(start, end), end < wanted.length)
  }

  const answers: Partial<Record<string, (payload: Record<string, unknown>) => unknown>> = {
    quillstead_workspace_list: () => workspaces,
    workspace_dir_pick_directory: () => '/home/mara/moved',
    quillstead_workspace_relocate({ workspaceId, path }) {
      const index = workspaces.findIndex(({ id }) => id === workspaceId)
      // Taking the flag out of the copy is what ends the "missing" state. The new record replaces
      // the old one in the array, so the next listing has the new path as well.
      const { isMissing: _found, ...workspace } = workspaces[index]!
      return (workspaces[index] = { ...workspace, path: String(path) })
    },
    agent_runtime_device_start: () => READY,
    agent_runtime_device_status: () => READY,
    agent_runtime_product_readiness: () => ({ ready: true, identity: null }),
    agent_runtime_product_list_conversation_catalog_v2({ options }) {
      // "slow" and "failed" affect the listing; "lost" gets past both, so its rows appear although
      // the subscription below is refused.
      if (trouble === 'slow') return NEVER
      if (trouble === 'failed') throw new Error('The list is damaged')
      return listPage(options as CatalogListOptions)
    },
    agent_runtime_product_subscribe_conversation_catalog_v2() {
      if (trouble) throw new Error('Nobody is there')
      return { subscriptionId: 'catalog' }
    },
    agent_runtime_product_activate_conversation_catalog_subscription: () => null,
    agent_runtime_product_workspace_activity: ({ workspaceIds }) => ({
      snapshot_position: '1',
      workspaces: (workspaceIds as string[]).map(activityOf),
    }),
    agent_runtime_product_get_conversation({ conversationId }) {
      const { execution } = rows.find((row) => row.conversation_id === conversationId)!
      const cursor = { conversation_id: String(conversationId), home_epoch: '1', after_conversation_seq: '1' }
      return {
        latest_cursor: encodeAgentLedgerCursor(cursor),
        active_run_ids: execution.root.running > 0 ? [idOf(1)] : [],
        active_activity_ids: [],
      }
    },
    // Renaming and archiving answer with nothing of their own, which becomes null. The page learns
    // the result from the stream, as it would for a change made elsewhere.
    agent_runtime_product_set_conversation_title({ conversationId, request }) {
      const { title } = request as { title: string }
      change(String(conversationId), (row) => ({ ...row, title }))
    },
    agent_runtime_product_archive_conversation({ conversationId }) {
      change(String(conversationId), (row) => ({ ...row, lifecycle: 'archived' }))
    },
  }
  const bridge: Partial<DesktopBridge> = {
    // Being async turns an error thrown by an answer into a rejected promise. A command that isn't
    // in the table gives null.
    invokeResult: async (command, payload) => answers[command]?.((payload ?? {}) as Record<string, unknown>) ?? null,
    on(name, listener) {
      // Listeners for other events are not kept, yet they get a function to unsubscribe that does
      // no harm.
      if (name === event) listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  // @ts-expect-error No page replaces the real one.
  window.__QUILLSTEAD_DESKTOP__ = bridge
  return { bridge, change }

  /** Tells the page what has become of a conversation. */
  function change(conversationId: string, update: (row: ConversationCatalogRow) => ConversationCatalogRow) {
    // The id must belong to a row that is still in the list; an archived one has been taken out.
    const index = rows.findIndex((row) => row.conversation_id === conversationId)
    const conversation = update(rows[index]!)
    // The rows are brought up to date before the delivery, so a page that lists again on hearing
    // of it gets the new state. The archived record itself is still delivered, as its lifecycle
    // tells the page what happened.
    if (conversation.lifecycle === 'archived') rows.splice(index, 1)
    else rows[index] = conversation
    const { schema_version } = conversation
    deliver({ change: { schema_version, kind: 'upsert', latest_position: String(++position), conversation } })
  }
}
