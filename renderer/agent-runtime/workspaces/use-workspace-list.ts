import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { accountRecord } from '../../workspace-files/account-record.ts'
import { loadDesktopWorkspaces, subscribeWorkspaceCatalog } from '../../workspace-files/desktop-workspace-client.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'
import { ownWorkspaces } from './own-workspaces.ts'

export interface WorkspaceList {
  /** Those that the user is offered. */
  workspaces: Readonly<Ref<readonly WorkspaceRecord[]>>
  /** Those of all accounts. Conversations may work in any. */
  registered: Readonly<Ref<readonly WorkspaceRecord[]>>
  hiddenPaths: Readonly<Ref<readonly string[]>>
  /** The first list is on its way. */
  isLoading: Readonly<Ref<boolean>>
  /** There is no list to show. */
  hasFailed: Readonly<Ref<boolean>>
  /** Never rejects. */
  reload(): Promise<void>
}

/** The user's workspaces and which of them they have hidden, as long as the calling scope lives. */
export function useWorkspaceList(): WorkspaceList {
  const auth = useAuthStore()
  const workspaces = shallowRef<readonly WorkspaceRecord[]>([])
  const registered = shallowRef<readonly WorkspaceRecord[]>([])
  const hiddenPaths = shallowRef<readonly string[]>(hiddenWorkspacePaths.read())
  const isLoading = ref(true)
  const hasFailed = ref(false)
  /** Grows with every list: one that was asked for before is older. */
  let lists = 0
  /** Grows with every choice of the user's own ones. */
  let choices = 0

  function show(list: readonly WorkspaceRecord[]): Promise<void> {
    lists++
    registered.value = list
    return choose()
  }

  async function choose(): Promise<void> {
    if (registered.value.length === 0) return
    const choice = ++choices
    const own = await ownWorkspaces.of(registered.value)
    if (choice !== choices) return
    workspaces.value = own
    isLoading.value = false
    hasFailed.value = false
  }

  async function reload(): Promise<void> {
    const known = lists
    isLoading.value = workspaces.value.length === 0
    hasFailed.value = false
    try {
      const list = await loadDesktopWorkspaces()
      if (known === lists) await show(list)
    } catch (error) {
      getLogger('ConversationCatalog').warn('[Quillstead] workspace catalog refresh failed', { error })
      hasFailed.value = workspaces.value.length === 0
    }
    isLoading.value = false
  }

  const following = subscribeWorkspaceCatalog((change) => void show(change.workspaces))
  following.catch((error: unknown) =>
    getLogger('ConversationCatalog').warn('[Quillstead] workspace catalog subscription failed', { error }),
  )
  const stopFollowing = [
    hiddenWorkspacePaths.subscribe((change) => (hiddenPaths.value = change.hiddenPaths)),
    accountRecord.subscribe(() => void choose()),
  ]
  watch(
    () => auth.user?.id,
    () => {
      // Nobody sees another's folders, not even until their own are known.
      workspaces.value = []
      isLoading.value = true
      hiddenPaths.value = hiddenWorkspacePaths.read()
      void choose()
    },
  )
  // Whoever comes back may have moved a folder meanwhile.
  const comeBack = () => void reload()
  window.addEventListener('focus', comeBack)
  onScopeDispose(() => {
    window.removeEventListener('focus', comeBack)
    for (const stop of stopFollowing) stop()
    following.then(
      (stop) => stop(),
      () => {},
    )
  })
  void reload()

  return { workspaces, registered, hiddenPaths, isLoading, hasFailed, reload }
}
