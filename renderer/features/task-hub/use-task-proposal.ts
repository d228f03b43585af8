/*
 * Takes a proposal from the agent's tool result to the tasks that the user confirms. The ids
 * offered with full access are narrowed by those already saved and then by those refused, and
 * `confirm` sends the rest. What is saved is read when a proposal appears and again after a
 * confirmation.
 */
import { computed, ref, shallowRef, watch } from 'vue'
import { ApiError } from '../../shell/http/api-error.ts'
import { useConversationUiContext } from '../../shell/state/conversation-ui-context.ts'
import { translate } from '../../shell/text/translate.ts'
import type { TaskHubToolResult } from '../../workbench-surfaces/tool-results/types/results.ts'

/** Tasks that the agent proposes to keep: the user chooses among them, and nothing is kept without a yes. */
export function useTaskProposal(result: () => TaskHubToolResult | undefined) {
  const { taskHub } = useConversationUiContext()
  const savedIds = shallowRef<ReadonlySet<string>>(new Set())
  // Refusals are stored rather than choices, so an open task counts as chosen until the user says
  // otherwise.
  const refusedIds = shallowRef<ReadonlySet<string>>(new Set())
  const isAdding = ref(false)
  const failure = ref('')

  const proposalId = computed(() => {
    const { requiresConfirmation = false, proposalId: id } = result() ?? {}
    return requiresConfirmation && taskHub ? id : undefined
  })
  const offeredIds = computed(() =>
    (result()?.items ?? []).filter(({ access }) => access.outcome === 'full').map(({ id }) => id),
  )
  // With a, b and c offered, a saved and b refused, b and c are open and c alone is chosen.
  const openIds = computed(() => offeredIds.value.filter((id) => !savedIds.value.has(id)))
  const chosenIds = computed(() => openIds.value.filter((id) => !refusedIds.value.has(id)))

  async function readSaved(): Promise<void> {
    try {
      savedIds.value = new Set(await taskHub?.hydrate(offeredIds.value))
    } catch {
      failure.value = translate('desktop.taskHub.assistant.statusSyncFailed')
    }
  }

  function choose(id: string, isChosen: boolean): void {
    // A copy, since a shallow ref reacts to another set and not to a change within the same one.
    const refused = new Set(refusedIds.value)
    if (isChosen) refused.delete(id)
    else refused.add(id)
    refusedIds.value = refused
  }

  async function confirm(): Promise<void> {
    if (!taskHub || !proposalId.value || isAdding.value) return
    isAdding.value = true
    failure.value = ''
    try {
      await taskHub.confirmProposal(proposalId.value, chosenIds.value)
      // Handles its own failure, so tasks that were added aren't reported as failed when only
      // reading them back goes wrong.
      await readSaved()
    } catch (error) {
      const hasExpired = error instanceof ApiError && (error.status === 404 || error.status === 410)
      failure.value = translate(`desktop.taskHub.assistant.${hasExpired ? 'proposalExpired' : 'addFailed'}`)
    } finally {
      isAdding.value = false
    }
  }

  watch(proposalId, (id) => (id ? readSaved() : undefined), { immediate: true })

  return { proposalId, savedIds, openIds, chosenIds, isAdding, failure, choose, confirm }
}
