import { onScopeDispose, watch } from 'vue'
import type { HttpClient } from '../../../shell/http/http-client.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { CancellationToken } from '../../../shell/support/cancellation-token.ts'
import type { ChannelTransport } from '../records/channel-control-client.ts'

/** Ties requests to the sign-in under which the page was opened. Once that has ended, none goes out or is answered. */
export class RemoteConnectionSessionGuard {
  /** Cancelled when the sign-in ends or the page is left. */
  readonly owner = new CancellationToken()
  readonly transport: ChannelTransport
  readonly #isCurrent: () => boolean

  constructor(http: Pick<HttpClient, 'get' | 'post'>, isCurrent: () => boolean) {
    this.#isCurrent = isCurrent
    const requests = new AbortController()
    this.owner.subscribe(() => requests.abort())
    const { signal } = requests
    this.transport = {
      get: (path) => this.during(() => http.get(path, { signal })),
      post: (path, body, options) => this.during(() => http.post(path, body, { ...options, signal })),
    }
  }

  assertCurrent(): void {
    if (!this.owner.cancelled && this.#isCurrent()) return
    this.close()
    throw new Error('Remote connection session has ended')
  }

  /** What comes back after the end counts as little as what fails by it. */
  async during<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    this.assertCurrent()
    try {
      return await work()
    } finally {
      this.assertCurrent()
    }
  }

  close(): void {
    this.owner.cancel()
  }
}

/** A guard for whoever is signed in now. It ends with them, or with the component that opened it. */
export function useSignInGuard(http: Pick<HttpClient, 'get' | 'post'>): RemoteConnectionSessionGuard {
  const auth = useAuthStore()
  const userId = auth.user?.id
  const { loginSessionId } = auth
  const isCurrent = () =>
    Boolean(userId) && auth.isAuthenticated && auth.user?.id === userId && auth.loginSessionId === loginSessionId
  const guard = new RemoteConnectionSessionGuard(http, isCurrent)
  // At once, so that not even a request of the same moment goes out.
  watch(isCurrent, () => guard.close(), { flush: 'sync' })
  onScopeDispose(() => guard.close())
  return guard
}
