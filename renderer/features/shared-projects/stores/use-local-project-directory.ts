import { useRouter } from 'vue-router'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { readLocalAddresses } from './project-address-store.ts'
import { createProjectAddressReader, type ProjectAddressReader } from './project-addresses.ts'
import { useLocalOwnerProjectNavigation } from './use-local-owner-project-navigation.ts'

/** The folders of this device, for whoever is signed in now. One that is shared leads to its project. */
export function useLocalProjectDirectory(): ProjectAddressReader {
  const auth = useAuthStore()
  const router = useRouter()
  const { openIfShared } = useLocalOwnerProjectNavigation()
  return createProjectAddressReader({
    kind: 'local',
    currentLogin: () => (auth.token && auth.loginSessionId) || undefined,
    read: readLocalAddresses,
    async open({ selectionId }) {
      if (await openIfShared(selectionId)) return
      await router.push({ path: '/workbench/new', query: { workspace_id: selectionId } })
    },
  })
}
