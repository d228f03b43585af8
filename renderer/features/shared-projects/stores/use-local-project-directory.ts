import { useRouter } from 'vue-router'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { loadDesktopWorkspaces } from '../../../workspace-files/desktop-workspace-client.ts'
import { ownWorkspaces } from '../../../agent-runtime/workspaces/own-workspaces.ts'
import { readLocalAddresses } from './project-address-store.ts'
import { createProjectAddressReader, type ProjectAddressReader } from './project-addresses.ts'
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
      await router.push({ path: '/workbench/new', query: { workspace_id: selectionId } })
    },
  })
  return {
    ...reader,
    async list(after, signal) {
      const [page, workspaces] = await Promise.all([reader.list(after, signal), loadDesktopWorkspaces()])
      const own = new Set((await ownWorkspaces.of(workspaces)).map(({ id }) => id))
      return { ...page, items: page.items.filter(({ selectionId }) => own.has(selectionId)) }
    },
  }
}
