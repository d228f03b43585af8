import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { onScopeDispose, ref, shallowRef, type Ref } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { loadDesktopWorkspaces, subscribeWorkspaceCatalog } from '../../workspace-files/desktop-workspace-client.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'

export interface WorkspaceList {
  workspaces: Readonly<Ref<readonly WorkspaceRecord[]>>
  hiddenPaths: Readonly<Ref<readonly string[]>>
  /** The first list is on its way. */
  isLoading: Readonly<Ref<boolean>>
  /** There is no list to show. */
  hasFailed: Readonly<Ref<boolean>>
  /** Never rejects. */
  reload(): Promise<void>
}

/** The registered workspaces and which of them the user has hidden, as long as the calling scope lives. */
export function useWorkspaceList(): WorkspaceList {
  const workspaces = shallowRef<readonly WorkspaceRecord[]>([])
  const hiddenPaths = shallowRef<readonly string[]>(hiddenWorkspacePaths.read())
  const isLoading = ref(true)
  const hasFailed = ref(false)
  /** Grows with every list: one that was asked for before is older. */
  let lists = 0

  function show(list: readonly WorkspaceRecord[]) {
    lists++
    workspaces.value = list
    isLoading.value = false
    hasFailed.value = false
  }

  async function reload(): Promise<void> {
    const known = lists
    isLoading.value = workspaces.value.length === 0
    hasFailed.value = false
    try {
      const list = await loadDesktopWorkspaces()
      if (known === lists) show(list)
    } catch (error) {
      getLogger('ConversationCatalog').warn('[Quillstead] workspace catalog refresh failed', { error })
      hasFailed.value = workspaces.value.length === 0
    }
    isLoading.value = false
  }

  const following = subscribeWorkspaceCatalog((change) => show(change.workspaces))
  following.catch((error: unknown) =>
    getLogger('ConversationCatalog').warn('[Quillstead] workspace catalog subscription failed', { error }),
  )
  const stopFollowingPaths = hiddenWorkspacePaths.subscribe((change) => (hiddenPaths.value = change.hiddenPaths))
  onScopeDispose(() => {
    stopFollowingPaths()
    following.then(
      (stop) => stop(),
      () => {},
    )
  })
  void reload()

  return { workspaces, hiddenPaths, isLoading, hasFailed, reload }
}
