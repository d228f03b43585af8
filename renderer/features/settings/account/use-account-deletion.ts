import { computed, type ComputedRef } from 'vue'
import { useRouter } from 'vue-router'
import { invokeDesktopCommand, isDesktopClient } from '../../../shell/bridge/desktop-bridge.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { translate } from '../../../shell/text/translate.ts'
import { createAccountDeletionFlow, type AccountDeletionFlow } from './account-deletion-flow.ts'
import { PersonalDataService } from './personal-data-service.ts'

/** How the account that is signed in can be deleted. Each sign-in keeps its flow, so nothing is asked for twice. */
export function useAccountDeletion(): { flow: ComputedRef<AccountDeletionFlow>; signOut(): Promise<boolean> } {
  const auth = useAuthStore()
  const router = useRouter()
  const service = new PersonalDataService()
  const flows = new Map<string, AccountDeletionFlow>()

  /** False: the user is still signed in. */
  function signOut(): Promise<boolean> {
    return auth.whileLeaving(async () => {
      if (!(await auth.logout())) return false
      await router.replace('/auth')
      return true
    })
  }

  function createFlow(): AccountDeletionFlow {
    const userId = auth.user?.id
    const { loginSessionId } = auth
    const isCurrent = () =>
      Boolean(userId) && auth.isSessionVerified && auth.user?.id === userId && auth.loginSessionId === loginSessionId
    const { request } = createAccountDeletionFlow({
      isCurrent,
      async request() {
        // In a window that has been open for long the token is too old, and a refused request can't be repeated.
        const isRenewed = await auth.refreshAccessToken()
        if (!isRenewed || !isCurrent()) throw new Error('Account changed')
        return service.requestAccountDeletion(auth.token)
      },
      async accepted() {
        clientFeedback.success(translate('accountDeletion.acceptedTitle'), { source: 'AccountDeletion' })
        if (isDesktopClient()) await invokeDesktopCommand('agent_runtime_device_retire')
      },
      signOut,
    })
    return { request: () => auth.whileLeaving(request) }
  }

  const flow = computed(() => {
    const key = `${auth.user?.id ?? ''}:${auth.loginSessionId ?? ''}`
    const known = flows.get(key) ?? createFlow()
    flows.set(key, known)
    return known
  })
  return { flow, signOut }
}
