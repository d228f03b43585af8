/*
 * Keeps the list of local workspace addresses in step with the sign-in, the window and the
 * runtime. Sign-in changes, focus, catalog events and a runtime that becomes ready all lead to
 * `refresh`, which reads every page before it replaces the list. A newer refresh aborts the one
 * before it, and an aborted one no longer writes to `entries`.
 */
import { defineStore } from 'pinia'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { desktopRuntimeReadiness } from '../../../agent-runtime/readiness/published-state.ts'
import { desktopSessionRuntime } from '../../../agent-runtime/runtime.ts'
import { invokeDesktopCommand } from '../../../shell/bridge/desktop-bridge.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { subscribeWorkspaceCatalog } from '../../../workspace-files/desktop-workspace-client.ts'
import { createProjectAddressReader, type ProjectAddress } from './project-addresses.ts'

/** The addresses of all workspaces on this device. Empty as long as they can't be read. */
export const useLocalProjectAddresses = defineStore('desktop-local-project-addresses', () => {
  const auth = useAuthStore()
  const entries = shallowRef<readonly ProjectAddress[]>([])
  const currentLogin = () => (auth.token && auth.loginSessionId) || undefined
  // User and login are compared as one text, so a change of either counts as a new sign-in.
  const signIn = () => JSON.stringify([currentLogin(), auth.user?.id])
  let listedFor = signIn()
  let refreshing: AbortController | undefined

  /** What is listed stays until the new list has come, unless somebody else has signed in. */
  async function refresh(): Promise<void> {
    refreshing?.abort()
    // This runs before the first await, so the list of the former user is gone at once and not
    // only when the new one arrives.
    if (signIn() !== listedFor) entries.value = []
    listedFor = signIn()
    // `listening` is declared further down. That works because the first refresh comes from the
    // immediate watcher below it.
    if (!currentLogin() || listening.signal.aborted) return
    const current = new AbortController()
    refreshing = current
    try {
      const found = await readAll(current.signal)
      if (!current.signal.aborted) entries.value = found
    } catch {
      if (!current.signal.aborted) entries.value = []
    } finally {
      // A later refresh may have put its own controller here, which this one must not clear.
      if (refreshing === current) refreshing = undefined
    }
  }

  async function readAll(signal: AbortSignal): Promise<ProjectAddress[]> {
    const reader = createProjectAddressReader({
      kind: 'local',
      currentLogin,
      read: readLocalAddresses,
      // The reader demands a way to open entries, but this store only lists.
      open: () => Promise.reject(new Error('Address projection cannot open a project')),
    })
    const found: ProjectAddress[] = []
    let after: string | null | undefined
    // Undefined asks for the first page and null marks the end, so the two must not be treated
    // alike here.
    while (after !== null) {
      const page = await reader.list(after, signal)
      found.push(...page.items)
      after = page.nextAfter
    }
    return found
  }

  const listening = new AbortController()
  window.addEventListener('focus', () => void refresh(), { signal: listening.signal })
  const watching = subscribeWorkspaceCatalog(() => void refresh())
  watching.catch((error: unknown) => {
    const consequence = 'focus and runtime recovery still refresh the directory'
    getLogger('ProjectAddresses').warn(`Project address catalog subscription unavailable; ${consequence}`, { error })
  })
  // With `sync`, the list is emptied in the same step in which the sign-in changes. The default
  // flush would leave a moment with the wrong user's folders.
  watch(signIn, () => void refresh(), { immediate: true, flush: 'sync' })
  watch(
    () => desktopRuntimeReadiness.value.state,
    (state) => {
      // A refresh that is under way is left to finish instead of being aborted and begun again.
      if (state === 'ready' && !refreshing) void refresh()
    },
  )
  onScopeDispose(() => {
    listening.abort()
    refreshing?.abort()
    // The subscription may still be pending at this point, so it is stopped once it exists. A
    // failed one was logged above and has nothing to stop.
    watching.then(
      (stop) => stop(),
      () => {},
    )
  })

  return { entries, refresh }
})

/** Asks the device, as soon as it runs. */
export async function readLocalAddresses(request: { after?: string } | { workspaceId: string }): Promise<unknown> {
  await desktopSessionRuntime.ensureControlPlaneReadyForRead('project_directory:list')
  return invokeDesktopCommand('agent_runtime_product_project_directory', request)
}
