import type { RemoteAccountItem } from '../runtime/page-runtime-types.ts'
import type { ChannelReads } from './channel-reads.ts'
import type { PageServices } from './page-services.ts'
import { Newest } from './page-state.ts'

/** After a connection was begun the page looks again, ever later, until it has settled. */
const LOOK_DELAYS_MS = [1000, 2000, 5000, 10_000, 15_000, 30_000]
const MIN_CHANGE_PAUSE_MS = 1000

/** Keeps accounts, and whoever waits to be let in, up to date for as long as the page is seen. */
export class ConnectionObservation {
  readonly #services: PageServices
  readonly #reads: ChannelReads
  readonly #loadAll: () => Promise<void>
  readonly #chains = new Newest()
  #cancelLook = () => {}
  #cancelChange: (() => void) | undefined
  #lastChangeAt = -Infinity
  #refresh: Promise<void> | undefined

  constructor(services: PageServices, reads: ChannelReads, loadAll: () => Promise<void>) {
    this.#services = services
    this.#reads = reads
    this.#loadAll = loadAll
  }

  start(): void {
    this.stop()
    this.#scheduleLook(0, this.#chains.begin())
  }

  stop(): void {
    this.#chains.begin()
    this.#cancelLook()
  }

  /** Another platform is selected: what is being read is of no use any more. */
  reset(): void {
    this.stop()
    this.#refresh = undefined
  }

  end(): void {
    this.reset()
    this.#cancelChange?.()
  }

  /** Whoever asks while one is under way shares it. */
  refresh(): Promise<void> {
    const { page } = this.#services
    if (!page.isActive() || !page.isVisible || !page.selectedPlatform) return Promise.resolve()
    if (this.#refresh) return this.#refresh
    const refresh = this.#readAll().finally(() => {
      if (this.#refresh === refresh) this.#refresh = undefined
    })
    return (this.#refresh = refresh)
  }

  /** Somebody has written, or a connection has changed. */
  noteChange(): void {
    const { page, clock } = this.#services
    if (this.#cancelChange || !page.isVisible) return
    const pause = Math.max(0, this.#lastChangeAt + MIN_CHANGE_PAUSE_MS - clock.now())
    this.#cancelChange = clock.schedule(() => {
      this.#cancelChange = undefined
      this.#lastChangeAt = clock.now()
      // What is being read may not know of it yet.
      if (page.current.loading || this.#refresh) this.noteChange()
      else void this.refresh()
    }, pause)
  }

  async #readAll(): Promise<void> {
    const { page } = this.#services
    const { generation } = page
    const { placementAvailable: hadDevice } = page.current
    await Promise.all([this.#reads.loadInventory(true), this.#reads.refreshSnapshot()])
    if (!page.isActive(generation)) return
    // Only now there is a form, and whatever else the device keeps.
    if (!hadDevice && page.current.placementAvailable) await this.#loadAll()
    else this.start()
  }

  #scheduleLook(step: number, isCurrent: () => boolean): void {
    const { page, clock } = this.#services
    const delay = LOOK_DELAYS_MS[step]
    if (delay === undefined || !isCurrent() || !page.isActive() || !page.isVisible) return
    if (!page.current.accounts.some(isSettling)) return
    this.#cancelLook = clock.schedule(() => void this.#look(step, isCurrent), delay)
  }

  async #look(step: number, isCurrent: () => boolean): Promise<void> {
    await Promise.all([this.#reads.loadAccounts(true), this.#reads.refreshSnapshot()])
    this.#scheduleLook(step + 1, isCurrent)
  }
}

/** Its connection is about to change by itself. */
function isSettling({ status, runtimeIssue, placement }: RemoteAccountItem): boolean {
  const state = placement?.connectionState
  return (
    status === 'active' && !runtimeIssue && (state === 'configured' || state === 'connecting' || state === 'releasing')
  )
}
