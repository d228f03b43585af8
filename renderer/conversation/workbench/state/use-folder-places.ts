import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { onScopeDispose, shallowRef } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { subscribeWorkspaceCatalog } from '../../../workspace-files/desktop-workspace-client.ts'

/** A conversation knows its folder as it was at its opening. Answers it with the place to which it has moved since. */
export function useFolderPlaces() {
  const moved = shallowRef<ReadonlyMap<string, WorkspaceRecord>>(new Map())
  let isOver = false
  const following = subscribeWorkspaceCatalog(({ workspaces }) => {
    if (!isOver) moved.value = new Map(workspaces.map((workspace) => [workspace.id, workspace]))
  })
  following.catch((error: unknown) =>
    getLogger('ConversationWorkbenchRoute').warn('Nobody tells when folders move', { error }),
  )
  onScopeDispose(() => {
    isOver = true
    following.then(
      (stop) => stop(),
      () => {},
    )
  })

  return <Folder extends { readonly id: string; readonly path: string }>(folder: Folder | undefined) => {
    const path = folder && moved.value.get(folder.id)?.path
    return path && path !== folder.path ? { ...folder, path } : folder
  }
}
