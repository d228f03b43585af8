/*
 * Works out what a tool list shows from the state and tools it is given, together with a search
 * text and a filter kept here. Both narrow the visible tools, and the bulk choices are computed
 * once over everything and once over what is visible, as names to enable and names to disable.
 * Pending rows lock the list and decide which feedback is told; the changes themselves are sent
 * elsewhere.
 */
import { computed, ref } from 'vue'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'
import { allowedTools, isPending, type McpToolAccessState } from './mcp-tool-access-controller.ts'
import type { ListedTool } from './use-mcp-tool-access.ts'

export type ToolFilter = 'all' | 'enabled' | 'disabled'

/** Which of a server's tools are listed, and what can be done with all of them at once. */
export function useToolList(props: { readonly state: McpToolAccessState; readonly tools: readonly ListedTool[] }) {
  const search = ref('')
  const filter = ref<ToolFilter>('all')
  const snapshot = computed(() => props.state.snapshot)
  const isAllowed = computed(() => allowedTools(snapshot.value))

  // A server that can't be found is read-only even if an older snapshot of it is still there.
  const isReadOnly = computed(
    () => snapshot.value?.server.origin === 'quillstead_plugin' || codeOf(props.state.error) === 'RESOURCE_NOT_FOUND',
  )
  const pending = computed(() => [...props.state.rows.values()].filter(isPending))

  const wanted = computed(() => search.value.trim().toLocaleLowerCase())
  const visible = computed(() =>
    props.tools.filter(({ name, description }) => {
      if (wanted.value && !`${name} ${description}`.toLocaleLowerCase().includes(wanted.value)) return false
      // With 'disabled' the right side is false, so only tools that aren't allowed stay.
      return filter.value === 'all' || isAllowed.value(name) === (filter.value === 'enabled')
    }),
  )

  /** What is gone can only be disabled. */
  function changeable(tools: readonly ListedTool[]) {
    const enabled = tools.filter(({ name }) => isAllowed.value(name))
    // A tool that is gone and not allowed lands in neither list.
    const disabled = tools.filter(({ name, available }) => available && !isAllowed.value(name))
    return { enable: disabled.map(({ name }) => name), disable: enabled.map(({ name }) => name) }
  }

  /** What is going on, or went wrong, with several changes together. A single one tells that itself. */
  const feedback = computed(() => {
    const rows = [...props.state.rows.values()]
    const count = pending.value.length
    // Changes under way come first: with one pending and two failed rows nothing is told here, and
    // failures count only once no row is pending.
    if (count > 0) {
      const isConfirming = rows.some(({ phase }) => phase === 'confirming')
      const text = translate(isConfirming ? `${TEXTS}.confirmingCount` : `${TEXTS}.savingCount`, { count })
      return count > 1 ? { text } : undefined
    }
    const failed = rows.filter(({ phase }) => phase === 'error').length
    return failed > 1 ? { text: translate(`${TEXTS}.failedCount`, { count: failed }), isError: true } : undefined
  })

  return {
    search,
    filter,
    isAllowed,
    isReadOnly,
    isLocked: computed(() => isReadOnly.value || pending.value.length > 0),
    isFiltered: computed(() => wanted.value !== '' || filter.value !== 'all'),
    visible,
    ofAll: computed(() => changeable(props.tools)),
    ofVisible: computed(() => changeable(visible.value)),
    feedback,
  }
}

export function describeToolAccessError(error: Error | undefined): string {
  const code = codeOf(error)
  if (code === 'RUNTIME_CONFLICT' || code === 'RESOURCE_REVISION_CONFLICT') return translate(`${TEXTS}.conflict`)
  return translate(code === 'RESOURCE_NOT_FOUND' ? `${TEXTS}.removed` : `${TEXTS}.saveFailed`)
}

const TEXTS = 'desktop.skillMarket.mcp.access'
