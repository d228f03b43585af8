import { computed, onScopeDispose, shallowRef } from 'vue'
import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { desktopConversationCatalog } from '../../conversation/catalog/app-catalog.ts'
import type { ConversationCatalogRow } from '../../conversation/catalog/catalog-records.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import type { AutomationJob } from './automation-records.ts'

/** The conversations of tasks, and those that a task can write to. The sidebar's list tells at once what changes. */
export function useTaskConversations(jobs: () => readonly AutomationJob[]) {
  const listed = shallowRef(desktopConversationCatalog.getSnapshot().rows)
  onScopeDispose(desktopConversationCatalog.subscribe(({ rows }) => (listed.value = rows)))
  /** Those that the list has not come to. */
  const older = shallowRef<readonly ConversationCatalogRow[]>([])
  /** Those that no task can write to any more: they have been archived or deleted. */
  const closed = shallowRef<ReadonlySet<string>>(new Set())
  const rows = computed(() => new Map([...listed.value, ...older.value].map((row) => [row.conversation_id, row])))

  return {
    /** Changes whenever a run begins or ends. */
    listed,
    /** The latest first. */
    rows,
    isClosed: (id: string) => closed.value.has(id) && !rows.value.has(id),
    waitsForUser: (id = '') => (rows.value.get(id)?.action_required.count ?? 0) > 0,

    /** Never rejects. */
    async readOlder(): Promise<void> {
      const known = new Set(listed.value.map((row) => row.conversation_id))
      const ids = new Set(jobs().flatMap(({ conversationId = '', sessionId = '' }) => [conversationId, sessionId]))
      const unknown = [...ids].filter((id) => id && !known.has(id))
      try {
        const pages = await Promise.all(
          unknown.map((conversation_id) =>
            desktopAgentRuntimeClient.listConversationCatalogV2({ lifecycle: 'active', conversation_id, page_size: 1 }),
          ),
        )
        older.value = pages.flatMap(({ conversations }) => conversations)
        closed.value = new Set(unknown.filter((_, index) => pages[index]!.conversations.length === 0))
      } catch (error) {
        getLogger('AutomationPage').warn('The conversations of tasks could not be read', { error })
      }
    },
  }
}
