import { isNetworkError } from '../diagnostics/ui-error.ts'

export type NetworkStatus = 'online' | 'reconnecting' | 'offline'

export interface NetworkStatusSnapshot {
  readonly status: NetworkStatus
  /** Grows with every change of status. */
  readonly revision: number
}

/** What a service in front of the API answers for it while the API itself can't be reached. */
const UNAVAILABLE_STATUSES = [408, 502, 503, 504]

/**
 * Whether the product API can be reached, by what its requests tell. A computer without a network stays "online" until
 * a request fails.
 */
export class NetworkStatusMonitor {
  #browserOnline = true
  #mounts = 0
  #snapshot: NetworkStatusSnapshot = { status: 'online', revision: 0 }
  readonly #unavailable = new Set<string>()
  readonly #listeners = new Set<(snapshot: NetworkStatusSnapshot) => void>()
  readonly #recoveryListeners = new Set<() => void>()

  get current(): NetworkStatusSnapshot {
    return this.#snapshot
  }

  /** Calls the listener at once, too. Answers how to stop. */
  subscribe(listener: (snapshot: NetworkStatusSnapshot) => void): () => void {
    this.#listeners.add(listener)
    listener(this.#snapshot)
    return () => void this.#listeners.delete(listener)
  }

  /** Calls the listener whenever something answers again that didn't. Answers how to stop. */
  onRecovery(listener: () => void): () => void {
    this.#recoveryListeners.add(listener)
    return () => void this.#recoveryListeners.delete(listener)
  }

  responded(origin: string, status: number): void {
    if (UNAVAILABLE_STATUSES.includes(status)) {
      this.#unavailable.add(origin)
      this.#publish()
      return
    }
    const hasRecovered = this.#unavailable.delete(origin)
    this.#publish()
    if (hasRecovered) this.retry()
  }

  failed(origin: string, error: unknown): void {
    if (!isNetworkError(error)) return
    this.#unavailable.add(origin)
    this.#publish()
  }

  setBrowserOnline(online: boolean): void {
    const isBack = online && !this.#browserOnline
    this.#browserOnline = online
    this.#publish()
    if (isBack) this.retry()
  }

  /** Follows the browser's own notices until the last who asked for it has left. */
  mountBrowser(): () => void {
    if (typeof window === 'undefined') return () => {}
    if (this.#mounts++ === 0) {
      window.addEventListener('online', this.#followBrowser)
      window.addEventListener('offline', this.#followBrowser)
      this.#followBrowser()
    }
    let isMounted = true
    return () => {
      if (!isMounted) return
      isMounted = false
      if (--this.#mounts > 0) return
      window.removeEventListener('online', this.#followBrowser)
      window.removeEventListener('offline', this.#followBrowser)
    }
  }

  /** Has everybody try again who waits for a recovery. */
  retry(): void {
    for (const listener of new Set(this.#recoveryListeners)) listener()
  }

  readonly #followBrowser = () => this.setBrowserOnline(navigator.onLine !== false)

  #publish(): void {
    const unreachable = this.#browserOnline ? 'reconnecting' : 'offline'
    const status = this.#unavailable.size === 0 ? 'online' : unreachable
    if (status === this.#snapshot.status) return
    this.#snapshot = { status, revision: this.#snapshot.revision + 1 }
    for (const listener of new Set(this.#listeners)) listener(this.#snapshot)
  }
}

export const networkStatusMonitor = new NetworkStatusMonitor()
