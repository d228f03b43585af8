import { computed, onScopeDispose, reactive, watch, type Directive, type Ref } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { createViewObserver } from '../../workspace-files/in-view.ts'
import { desktopConversationCatalog } from './app-catalog.ts'
import type { ConversationCatalogSnapshot } from './catalog-records.ts'
import { MAX_FIRST_CONVERSATIONS, type WorkspaceGroup, type WorkspaceGroups } from './workspace-groups.ts'

export interface WorkspacePages {
  /** Marks the element of the group with that id, or the end of the list. */
  vSight: Directive<HTMLElement, string>
  /** Whoever comes to the end of the list doesn't have to ask for what is left. */
  readsToEnd: Readonly<Ref<boolean>>
  /** More of its own conversations can be read. */
  hasMore(group: WorkspaceGroup): boolean
  /** How many lines the group has. Ends in "+" as long as there may be others. */
  countOf(group: WorkspaceGroup): string
  /** Reads until a few more lines stand there, or behind that line a few more runs. */
  readOn(group: WorkspaceGroup, lineId?: string): Promise<void>
  /** Reads among all conversations until one shows that no workspace could ask for. */
  readOnAmongAll(): Promise<void>
}

/** Each workspace that the user sees asks for its own conversations: among all others they may lie far back. */
export function useWorkspacePages(
  catalog: Readonly<Ref<ConversationCatalogSnapshot>>,
  { workspaceGroups, workspaceCollapsed }: WorkspaceGroups,
): WorkspacePages {
  const seen = reactive(new Set<string>())
  const isAllKnown = () => catalog.value.snapshotPosition !== undefined && !catalog.value.nextCursor
  const stateOf = (scopeId: string) => (isAllKnown() ? 'whole' : (catalog.value.workspaces.get(scopeId) ?? 'unread'))
  const scopesToRead = ({ scopeIds }: WorkspaceGroup) => scopeIds.filter((id) => stateOf(id) !== 'whole')

  const readsToEnd = computed(() => catalog.value.connection === 'fresh' && catalog.value.rows.length < MAX_SHORT_LIST)

  /** Each is asked for once, and further as long as its first lines aren't there. */
  const wanted = computed(() => {
    if (catalog.value.connection !== 'fresh') return []
    const isEndWanted = seen.has(END_OF_LIST) && readsToEnd.value && !isAllKnown()
    const scopeIds = workspaceGroups.value.flatMap((group) => {
      if (!seen.has(group.id)) return []
      const isShort =
        !workspaceCollapsed(group.id) &&
        group.lines.length < MAX_FIRST_CONVERSATIONS &&
        group.conversations.length < MAX_FOR_FIRST_LINES
      return scopesToRead(group).filter((id) => isShort || stateOf(id) === 'unread')
    })
    return isEndWanted ? [...scopeIds, undefined] : scopeIds
  })
  // A page that arrives changes the catalog, which leads to the next one.
  watch(wanted, (scopeIds) => {
    for (const scopeId of scopeIds) void loadMore(scopeId)
  })

  return {
    vSight: useSight((id) => seen.add(id)),
    readsToEnd,
    hasMore: (group) => scopesToRead(group).length > 0,

    countOf(group) {
      // The default one also has all that lie in no folder, which can't be asked for.
      const isKnown = isAllKnown() || (group.kind !== 'default' && scopesToRead(group).length === 0)
      return group.lines.length === 0 ? '' : `${group.lines.length}${isKnown ? '' : '+'}`
    },

    async readOn({ id }, lineId) {
      const group = () => workspaceGroups.value.find((each) => each.id === id)
      const count = () => {
        const lines = group()?.lines ?? []
        return lineId ? (lines.find((line) => line.id === lineId)?.earlierRuns.length ?? 0) : lines.length
      }
      const enough = count() + MAX_FIRST_CONVERSATIONS
      const next = () => group() && scopesToRead(group()!)[0]
      for (let scopeId = next(); scopeId && count() < enough; scopeId = next()) {
        if (!(await loadMore(scopeId))) return
      }
    },

    async readOnAmongAll() {
      const count = () =>
        workspaceGroups.value.reduce((sum, { kind, lines }) => sum + (kind === 'default' ? lines.length : 1), 0)
      const before = count()
      while (count() === before && (await loadMore()));
    },
  }
}

export const END_OF_LIST = ''

/** So many conversations cost hardly anything. */
const MAX_SHORT_LIST = 500
/** All runs of an automation take one line, and there may be nothing else behind a hundred thousand of them. */
const MAX_FOR_FIRST_LINES = 2000

/** They are there before the user is. */
const AHEAD = '300px'

/** Tells the directive's value once its element nearly comes into view. */
function useSight(onSight: (value: string) => void): Directive<HTMLElement, string> {
  const observer = createViewObserver(AHEAD)
  onScopeDispose(() => observer?.end())
  const ends = new WeakMap<HTMLElement, () => void>()
  return {
    mounted(element, { value }) {
      if (!observer) return onSight(value)
      const end = observer.observe(element, (isInView) => {
        if (!isInView) return
        end()
        onSight(value)
      })
      ends.set(element, end)
    },
    beforeUnmount: (element) => ends.get(element)?.(),
  }
}

/** Answers whether there was more. The list itself shows what has failed. */
async function loadMore(scopeId?: string): Promise<boolean> {
  try {
    return await desktopConversationCatalog.loadMore(scopeId)
  } catch (error) {
    getLogger('ConversationCatalog').warn('[Quillstead] conversation catalog pagination failed', { error })
    return false
  }
}
