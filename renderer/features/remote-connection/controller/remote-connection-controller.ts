import type { Cancellation } from '../../../shell/support/cancellation-token.ts'
import type { RemoteConnectionClient, RemoteConnectionRuntime } from '../runtime/page-runtime-types.ts'
import { AccountActions } from './account-actions.ts'
import { ChannelReads } from './channel-reads.ts'
import { ConnectionObservation } from './connection-observation.ts'
import type { PageClock, PageServices } from './page-services.ts'
import { PageState } from './page-state.ts'
import { QrLogin } from './qr-login.ts'
import type { RemoteConnectionState } from './remote-connection-state.ts'
import { SetupForm } from './setup-form.ts'

export interface RemoteConnectionControllerOptions {
  runtime: RemoteConnectionRuntime
  /** Its end is the page's too. */
  owner: Cancellation
  client: RemoteConnectionClient
  /** The platform to select first. */
  initialProviderId: string
  clock: PageClock
}

/** The page of remote connections without its looks. No operation rejects: what fails is told in the state or a toast. */
export class RemoteConnectionController {
  readonly form: SetupForm
  readonly qrLogin: QrLogin
  readonly accounts: AccountActions
  readonly #page: PageState
  readonly #initialProviderId: string
  readonly #reads: ChannelReads
  readonly #observation: ConnectionObservation
  #stopListening: (() => void)[] = []

  constructor({ runtime, owner, client, initialProviderId, clock }: RemoteConnectionControllerOptions) {
    this.#initialProviderId = initialProviderId
    this.#page = new PageState(owner)
    const services: PageServices = { page: this.#page, runtime, client, clock }
    const loadAll = () => this.loadAll()
    this.#reads = new ChannelReads(services)
    this.form = new SetupForm(services, loadAll)
    this.#observation = new ConnectionObservation(services, this.#reads, loadAll)
    this.qrLogin = new QrLogin(services, loadAll)
    this.accounts = new AccountActions(services, {
      loadAll,
      loadAccounts: () => this.#reads.loadAccounts(),
      refresh: () => this.refreshObservations(),
    })
    const stopChanges = runtime.onChange?.(() => this.#observation.noteChange())
    if (stopChanges) this.#stopListening.push(stopChanges)
    // Calls back at once when the user has already signed out.
    this.#stopListening.push(owner.subscribe(() => this.dispose()))
  }

  get state(): RemoteConnectionState {
    return this.#page.current
  }

  get selectedPlatform() {
    return this.#page.selectedPlatform
  }

  subscribe(listener: (state: RemoteConnectionState) => void): () => void {
    return this.#page.subscribe(listener)
  }

  /** Reads the platforms, and what belongs to the one that is or will be selected. */
  loadAll(): Promise<void> {
    return this.#reads.loadPlatforms(async () => {
      const { platforms, selectedPlatformId } = this.state
      const wanted = selectedPlatformId || this.#initialProviderId
      const choice = (platforms.find(({ id }) => id === wanted) ?? platforms[0])?.id ?? ''
      if (choice === selectedPlatformId) await this.#loadSelected()
      else await this.#select(choice)
    })
  }

  async selectPlatform(id: string): Promise<void> {
    const { platforms, selectedPlatformId } = this.state
    if (!this.#page.isActive() || id === selectedPlatformId || !platforms.some((platform) => platform.id === id)) return
    await this.#select(id)
  }

  /** Timers run only while somebody sees the page. */
  setVisible(isVisible: boolean): void {
    if (isVisible === this.#page.isVisible || !this.#page.isActive()) return
    this.#page.isVisible = isVisible
    if (isVisible) {
      void this.refreshObservations()
      this.qrLogin.schedulePoll()
    } else {
      this.#observation.stop()
      this.qrLogin.stop()
    }
  }

  /** Brings accounts, people who wait and the platforms up to date without a word. */
  refreshObservations(): Promise<void> {
    return this.#observation.refresh()
  }

  /** For good. */
  dispose(): void {
    for (const stop of this.#stopListening.splice(0)) stop()
    this.#observation.end()
    this.qrLogin.reset()
    this.#page.retire()
  }

  async #select(platformId: string): Promise<void> {
    this.#observation.reset()
    this.qrLogin.reset()
    this.form.reset()
    this.#page.select(platformId)
    await this.#loadSelected()
  }

  async #loadSelected(): Promise<void> {
    const { generation, selectedPlatform: platform } = this.#page
    if (!platform) return
    this.#observation.stop()
    await Promise.all([this.#reads.loadInventory(), platform.capabilities.config && this.form.load()])
    if (this.#page.isActive(generation)) this.#observation.start()
  }
}
