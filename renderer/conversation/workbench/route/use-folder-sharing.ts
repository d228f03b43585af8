import { computed, ref, shallowRef, type Ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import type { WorkbenchWorkspace } from '../../../agent-runtime/open-conversation/workbench-workspaces.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { readSharingStatus, type SharingStatus, useLocalOwnerProjectNavigation } from '../neighbours.ts'

/** While the folder of a conversation is shared, its agent works in the project alone. */
export function useFolderSharing(workspace: Readonly<Ref<WorkbenchWorkspace | undefined>>) {
  const router = useRouter()
  const projects = useLocalOwnerProjectNavigation()
  const status = shallowRef<SharingStatus>()
  /** In which the user shares the folder, ends that, and finds what was kept. */
  const isDialogOpen = ref(false)
  /** Folders that the user has added, and which the agent knows. */
  const canShare = computed(() => workspace.value?.removable === true && workspace.value.runtimeScopeId !== '')
  watch(canShare, (can) => can || (isDialogOpen.value = false))

  watch(
    [() => (canShare.value ? workspace.value?.runtimeScopeId : undefined), projects.sharedSelectionIds, isDialogOpen],
    async ([id], [formerId], onCleanup) => {
      let isOver = false
      onCleanup(() => (isOver = true))
      if (id !== formerId) status.value = undefined
      if (!id) return
      try {
        const found = await readSharingStatus(id)
        if (!isOver) status.value = found
      } catch (error) {
        getLogger('ConversationWorkbenchRoute').warn('Nobody tells whether the folder is shared', { error })
      }
    },
    { immediate: true },
  )

  return {
    canShare,
    isDialogOpen,
    isShared: computed(() => status.value !== undefined && HOLDING.has(status.value.phase)),
    /** What the project had at its end lies apart from the folder. */
    hasKeptFiles: computed(() => status.value?.phase === 'closed'),

    /** Leads to where work goes on, or to the dialog while there is no project yet. */
    async goOn(): Promise<void> {
      // The sharing may have come further since the folder was looked at.
      const id = workspace.value?.runtimeScopeId
      const { phase, projectId } = (id && (await readSharingStatus(id).catch(() => undefined))) || {}
      // The dialog says what is the matter with a project that the service doesn't know any more.
      const isThere = phase === 'active' && projectId !== undefined && (await projects.hasProject(projectId))
      if (!isThere) isDialogOpen.value = true
      else await router.push({ path: '/shared-projects', query: { project: projectId } })
    },
  }
}

const HOLDING: ReadonlySet<SharingStatus['phase']> = new Set(['fenced', 'reviewed', 'ready', 'active', 'stopping'])
