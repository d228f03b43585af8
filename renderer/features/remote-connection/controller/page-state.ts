import { type Cancellation, CancellationToken } from '../../../shell/support/cancellation-token.ts'
import { EMPTY_SCHEMA, INITIAL_STATE, NOTHING_SELECTED, type RemoteConnectionState } from './remote-connection-state.ts'

type Listener = (state: RemoteConnectionState) => void

/** The page's state, and who may still write to it. */
export class PageState {
  /** Whether anybody can see the page. */
  isVisible = true
  readonly #owner: Cancellation
  readonly #lifetime = new CancellationToken()
  readonly #listeners = new Set<Listener>()
  #current = INITIAL_STATE
  #generation = 0

  constructor(owner: Cancellation) {
    this.#owner = owner
  }

  get current(): RemoteConnectionState {
    return this.#current
  }

  get selectedPlatform() {
    const { platforms, selectedPlatformId } = this.#current
    return platforms.find(({ id }) => id === selectedPlatformId)
  }

  /** The listener has the state at once, and then each new one. */
  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener)
    listener(this.#current)
    return () => void this.#listeners.delete(listener)
  }

  /** Changes nothing after the page's end. */
  patch(fields: Partial<RemoteConnectionState>): void {
    if (this.#lifetime.cancelled) return
    this.#publish(fields)
  }

  /** Each platform that is selected begins a generation. */
  get generation(): number {
    return this.#generation
  }

  /** Whatever was begun in an older generation writes nothing any more. */
  isActive(generation = this.#generation): boolean {
    return !this.#lifetime.cancelled && !this.#owner.cancelled && generation === this.#generation
  }

  select(platformId: string): void {
    this.#generation++
    this.patch({ ...NOTHING_SELECTED, selectedPlatformId: platformId })
  }

  /** Everybody hears once more, and then never again. */
  retire(): void {
    if (this.#lifetime.cancelled) return
    this.#lifetime.cancel()
    this.#publish({
      retired: true,
      loading: false,
      accounts: [],
      pendingPairings: [],
      formDraft: {},
      schema: EMPTY_SCHEMA,
      qrFlow: null,
      qrImageUrl: '',
      deliveryHealth: null,
    })
    this.#listeners.clear()
  }

  #publish(fields: Partial<RemoteConnectionState>): void {
    this.#current = { ...this.#current, ...fields }
    for (const listener of this.#listeners) listener(this.#current)
  }
}

/** Of several requests of one kind only the newest may write. */
export class Newest {
  #last = 0

  /** Answers whether the request is still the newest. */
  begin(): () => boolean {
    this.#last++
    return this.watch()
  }

  /** Whether none begins from now on. */
  watch(): () => boolean {
    const mine = this.#last
    return () => mine === this.#last
  }
}
