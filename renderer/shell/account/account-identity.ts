import { computed, type ComputedRef } from 'vue'
import { useAuthStore } from '../session/auth-store.ts'
import type { AuthUser } from '../session/auth-replies.ts'
import { translate } from '../text/translate.ts'

export interface DesktopAccountIdentity {
  authStore: ReturnType<typeof useAuthStore>
  user: ComputedRef<AuthUser | null>
  /** The best name that we have. */
  displayName: ComputedRef<string>
  /** A line that tells accounts apart. */
  contact: ComputedRef<string>
  /** Stands for the picture. */
  initial: ComputedRef<string>
}

/** How the signed-in user is shown. */
export function useDesktopAccountIdentity(): DesktopAccountIdentity {
  const authStore = useAuthStore()
  const user = computed(() => authStore.user)
  const email = computed(() => user.value?.email?.trim())
  const displayName = computed(
    () =>
      user.value?.full_name?.trim() ||
      user.value?.username?.trim() ||
      email.value?.split('@')[0] ||
      translate('desktop.vnext.shell.defaultUserName'),
  )
  return {
    authStore,
    user,
    displayName,
    contact: computed(() => email.value || translate('desktop.vnext.shell.accountUnavailable')),
    initial: computed(() => firstLetter(displayName.value)),
  }
}

/** What people see as one letter may be several code points. */
function firstLetter(name: string): string {
  const [first] = new Intl.Segmenter().segment(name)
  return first?.segment.toLocaleUpperCase() ?? ''
}
