import type { MessageKey } from '../../../shell/text/translate.ts'
import type { RemoteConnectionSnapshot, RemotePlatformItem } from '../runtime/page-runtime-types.ts'
import { failureText, type PageServices } from './page-services.ts'
import { Newest } from './page-state.ts'
import type { RemoteConnectionState } from './remote-connection-state.ts'

/** Reads into the page's state. What was there stays when a read fails. */
export class ChannelReads {
  readonly #services: PageServices
  readonly #loads = new Newest()
  readonly #snapshots = new Newest()
  readonly #accounts: ListRead
  readonly #pairings: ListRead

  constructor(services: PageServices) {
    const { runtime } = services
    this.#services = services
    this.#accounts = {
      newest: new Newest(),
      read: async (platformId) => ({ accounts: await runtime.loadAccounts(platformId) }),
      loading: (accountsLoading) => ({ accountsLoading }),
      failed: (accountsError) => ({ accountsError }),
      fallback: 'desktop.remote.loadFailed',
    }
    this.#pairings = {
      newest: new Newest(),
      read: async (platformId) => ({ pendingPairings: (await runtime.loadPairings(platformId)).pending }),
      loading: (pairingLoading) => ({ pairingLoading }),
      failed: (pairingError) => ({ pairingError }),
      fallback: 'desktop.remote.pairingsFailed',
    }
  }

  /** Reads the platforms, and then whatever `proceed` reads of the one that is selected. */
  async loadPlatforms(proceed: () => Promise<void>): Promise<void> {
    const { page, runtime } = this.#services
    if (!page.isActive()) return
    const isNewestLoad = this.#loads.begin()
    const isNewestSnapshot = this.#snapshots.begin()
    const mayWrite = () => page.isActive() && isNewestLoad()
    page.patch({ loading: true, loadError: '' })
    try {
      const snapshot = await runtime.loadSnapshot()
      if (!mayWrite() || !isNewestSnapshot()) return
      page.patch(fieldsOf(snapshot))
      await proceed()
    } catch (error) {
      if (mayWrite()) page.patch({ loadError: failureText(this.#services, error, 'desktop.remote.loadFailed') })
    } finally {
      if (mayWrite()) page.patch({ loading: false })
    }
  }

  async refreshSnapshot(): Promise<void> {
    const { page, runtime } = this.#services
    const { generation } = page
    const isNewest = this.#snapshots.begin()
    const mayWrite = () => page.isActive(generation) && isNewest()
    try {
      const snapshot = await runtime.loadSnapshot()
      if (mayWrite()) page.patch({ loadError: '', ...fieldsOf(snapshot) })
    } catch (error) {
      if (mayWrite()) page.patch({ loadError: failureText(this.#services, error, 'desktop.remote.loadFailed') })
    }
  }

  /** Quiet reads don't say that they are under way, so that nothing flickers. */
  loadAccounts(quiet = false): Promise<void> {
    return this.#loadList(this.#accounts, quiet)
  }

  loadPairings(quiet = false): Promise<void> {
    return this.#loadList(this.#pairings, quiet)
  }

  /** What the selected platform has: its accounts, and people who wait. */
  async loadInventory(quiet = false): Promise<void> {
    const { selectedPlatform: platform } = this.#services.page
    await Promise.all([
      hasAccountInventory(platform) && this.loadAccounts(quiet),
      hasPairingInventory(platform) && this.loadPairings(quiet),
    ])
  }

  async #loadList({ newest, read, loading, failed, fallback }: ListRead, quiet: boolean): Promise<void> {
    const { page } = this.#services
    if (!page.isActive()) return
    const { generation } = page
    const isNewest = newest.begin()
    const mayWrite = () => page.isActive(generation) && isNewest()
    page.patch({ ...(!quiet && loading(true)), ...failed('') })
    try {
      const fields = await read(page.current.selectedPlatformId)
      if (mayWrite()) page.patch(fields)
    } catch (error) {
      if (mayWrite()) page.patch(failed(failureText(this.#services, error, fallback)))
    } finally {
      if (mayWrite()) page.patch(loading(false))
    }
  }
}

/** Accounts that are gone are shown too. */
export function hasAccountInventory(platform: RemotePlatformItem | undefined): boolean {
  return platform !== undefined && (platform.accountCount > 0 || platform.capabilities.accounts)
}

export function hasPairingInventory(platform: RemotePlatformItem | undefined): boolean {
  return platform !== undefined && (platform.accountCount > 0 || platform.capabilities.pairing)
}

type Fields = Partial<RemoteConnectionState>

interface ListRead {
  newest: Newest
  read(platformId: string): Promise<Fields>
  loading(isLoading: boolean): Fields
  failed(message: string): Fields
  fallback: MessageKey
}

function fieldsOf(snapshot: RemoteConnectionSnapshot): Fields {
  const { platforms, gateway, placementAvailable, placementError, deliveryHealth } = snapshot
  return {
    platforms,
    gatewayState: gateway.state,
    placementAvailable,
    placementError: placementError ?? '',
    deliveryHealth,
  }
}
