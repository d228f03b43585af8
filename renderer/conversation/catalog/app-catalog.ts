import { effectScope, watch } from 'vue'
import { desktopRuntimeReadiness } from '../../agent-runtime/readiness/published-state.ts'
import { desktopAgentRuntimeClient, desktopSessionRuntime } from '../../agent-runtime/runtime.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { ConversationCatalogStore } from './catalog-store.ts'
import { createGatedCatalogPort } from './gated-port.ts'

/** Shows the conversations of whoever is signed in, from its first listener on for as long as the page lives. */
class AccountCatalog extends ConversationCatalogStore {
  #isFollowing = false
  #deviceId: string | undefined

  override subscribe(...listener: Parameters<ConversationCatalogStore['subscribe']>): () => void {
    if (!this.#isFollowing) effectScope(true).run(() => this.#followAccount())
    return super.subscribe(...listener)
  }

  #followAccount(): void {
    this.#isFollowing = true
    watch(
      currentLogin,
      (login) => {
        this.#deviceId = undefined
        this.reset(login !== undefined)
      },
      { immediate: true, flush: 'sync' },
    )
    watch(
      () => desktopRuntimeReadiness.value.state,
      (state) => {
        if (state === 'fatal') this.setOffline()
        if (state === 'ready') void this.#followDevice()
      },
      { immediate: true, flush: 'sync' },
    )
  }

  async #followDevice(): Promise<void> {
    // Whoever lists next hears why it can't be asked.
    const readiness = await desktopAgentRuntimeClient.productReadiness().catch(() => undefined)
    const found = readiness?.identity?.deviceId
    // Another device counts its changes anew.
    if (found && this.#deviceId && found !== this.#deviceId) this.reset()
    this.#deviceId = found ?? this.#deviceId
  }
}

/** The active conversations. */
export const desktopConversationCatalog: ConversationCatalogStore = new AccountCatalog({
  port: createGatedCatalogPort(desktopAgentRuntimeClient, desktopSessionRuntime),
  scheduler: { delay: untilAgentIsBack },
})

/** Another text for each sign-in. Renewing one doesn't change it. */
function currentLogin(): string | undefined {
  const { token, user, loginSessionId } = useAuthStore()
  return token && user ? JSON.stringify([user.id, loginSessionId]) : undefined
}

/** Waits that long, but no longer than until the agent is ready. */
function untilAgentIsBack(milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      stopWatching()
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, milliseconds)
    const stopWatching = watch(
      () => desktopRuntimeReadiness.value.state,
      (state) => {
        if (state === 'ready') end()
      },
      { flush: 'sync' },
    )
    signal.addEventListener('abort', end)
    if (signal.aborted) end()
  })
}
