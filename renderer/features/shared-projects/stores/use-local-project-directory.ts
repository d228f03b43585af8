/*
 * Wraps the address reader for local folders: it lists those that count as the user's own under
 * their workspace names, and opens them. Listing joins each page with the workspaces of the device
 * and hands out new objects for display. As the inner reader accepts nothing but the objects it
 * listed itself, a weak map leads from each shown entry back to its source. Opening goes to the
 * shared project if there is one, otherwise to a new task in the folder.
 */
import { useRouter } from 'vue-router'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { loadDesktopWorkspaces } from '../../../workspace-files/desktop-workspace-client.ts'
import { ownWorkspaces } from '../../../agent-runtime/workspaces/own-workspaces.ts'
import { hiddenWorkspacePaths } from '../../../workspace-files/hidden-workspace-paths.ts'
import { workspaceName } from '../../../workspace-files/workspace-name.ts'
import { readLocalAddresses } from './project-address-store.ts'
import {
  createProjectAddressReader,
  type ProjectAddress,
  type ProjectAddressReader,
  ProjectFolderGone,
} from './project-addresses.ts'
import { useLocalOwnerProjectNavigation } from './use-local-owner-project-navigation.ts'

/** The folders of whoever is signed in now. One that is shared leads to its project. */
export function useLocalProjectDirectory(): ProjectAddressReader {
  const auth = useAuthStore()
  const router = useRouter()
  const { openIfShared } = useLocalOwnerProjectNavigation()
  const reader = createProjectAddressReader({
    kind: 'local',
    currentLogin: () => (auth.token && auth.loginSessionId) || undefined,
    read: readLocalAddresses,
    async open({ selectionId }) {
      if (await openIfShared(selectionId)) return
      // Loaded again, since the folder may have gone from the disk after it was listed.
      const workspace = (await loadDesktopWorkspaces()).find(({ id }) => id === selectionId)
      if (!workspace || workspace.isMissing) throw new ProjectFolderGone()
      // Where a task begins is on the page again, or it would begin elsewhere.
      hiddenWorkspacePaths.unhide(workspace.path)
      await router.push({ path: '/workbench/new', query: { workspace_id: selectionId } })
    },
  })
  /** The reader knows its own entries alone. */
  const entries = new WeakMap<ProjectAddress, ProjectAddress>()
  return {
    ...reader,
    // An object that wasn't handed out here is passed on as it is, and the reader refuses it.
    open: (shown, signal) => reader.open(entries.get(shown) ?? shown, signal),
    async list(after, signal) {
      const [page, workspaces] = await Promise.all([reader.list(after, signal), loadDesktopWorkspaces()])
      const own = new Map((await ownWorkspaces.of(workspaces)).map((workspace) => [workspace.id, workspace]))
      const items = page.items.flatMap((entry) => {
        const workspace = own.get(entry.selectionId)
        // Folders left out here make the page shorter, even empty, while `nextAfter` still leads
        // on. An empty page therefore isn't the end of the list.
        if (!workspace) return []
        const name = workspaceName(workspace)
        const { kind, runtimeScopeId } = workspace
        // Without a runtime scope the folder is still listed and can be opened, but carries no
        // `folder` to share.
        const canShare = kind === 'local' && runtimeScopeId !== ''
        const shown = { ...entry, name, ...(canShare && { folder: { name, runtimeScopeId } }) }
        // Has to happen for each shown entry, or opening it would fail as unknown.
        entries.set(shown, entry)
        return [shown]
      })
      return { ...page, items }
    },
  }
}
