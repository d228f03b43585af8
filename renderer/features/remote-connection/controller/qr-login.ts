import type { RemoteQrFlowItem } from '../runtime/page-runtime-types.ts'
import { failureText, type PageServices, propertiesOf } from './page-services.ts'
import { Newest } from './page-state.ts'

const DEFAULT_POLL_SECONDS = 3

/** A code that somebody scans to make an account: it is shown, and asked about until it has an end. */
export class QrLogin {
  readonly #services: PageServices
  readonly #loadAll: () => Promise<void>
  readonly #requests = new Newest()
  #cancelPoll = () => {}
  /** Answers whether the poll that is under way still counts. */
  #poll: (() => boolean) | undefined

  constructor(services: PageServices, loadAll: () => Promise<void>) {
    this.#services = services
    this.#loadAll = loadAll
  }

  stop(): void {
    this.#cancelPoll()
  }

  /** The code belongs to another platform, or to nobody any more. */
  reset(): void {
    this.#requests.begin()
    this.stop()
  }

  setDomain(domain: string): void {
    const { page, runtime } = this.#services
    const { qrBusy, qrFlow } = page.current
    if (qrBusy || isOpen(qrFlow) || !runtime.qrDomains?.includes(domain)) return
    page.patch({ qrDomain: domain })
  }

  async start(): Promise<void> {
    const { page, runtime, client } = this.#services
    const { selectedPlatform: platform } = page
    const { qrBusy, placementAvailable, qrDomain } = page.current
    if (!page.isActive() || !platform || qrBusy || !placementAvailable) return
    const mayWrite = this.#begin()
    page.patch({ qrBusy: true, qrError: '', qrFlow: null, qrImageUrl: '' })
    client.event('client.remote_connection.qr_started', propertiesOf(platform))
    try {
      const flow = await (runtime.qrDomains?.length
        ? runtime.startQrLogin(platform.id, qrDomain)
        : runtime.startQrLogin(platform.id))
      if (!mayWrite()) return
      page.patch({ qrFlow: flow })
      if (flow.status === 'confirmed') {
        client.notify('success', client.translate('desktop.remote.qrSuccess', { platform: platform.label }))
        await this.#loadAll()
      } else if (isOpen(flow)) {
        const qrImageUrl = await runtime.encodeQrCode(flow.qrData || flow.qrUrl)
        if (!mayWrite()) return
        page.patch({ qrImageUrl })
        this.schedulePoll()
      }
    } catch (error) {
      if (mayWrite()) page.patch({ qrError: failureText(this.#services, error, 'desktop.remote.qrFetchFailed') })
    } finally {
      if (mayWrite()) page.patch({ qrBusy: false })
    }
  }

  /** Nobody is asked while nobody looks. */
  schedulePoll(): void {
    const { page, clock } = this.#services
    this.stop()
    const { qrFlow: flow } = page.current
    if (!page.isActive() || !page.isVisible || !isOpen(flow) || this.#expire(flow)) return
    const pause = Math.max(flow.intervalSeconds || DEFAULT_POLL_SECONDS, 1) * 1000
    const left = flow.expiresAt > 0 ? flow.expiresAt - clock.now() : Infinity
    this.#cancelPoll = clock.schedule(() => void this.poll(), Math.min(pause, left))
  }

  /** After a failure it isn't asked again by itself: the page offers to. */
  async poll(): Promise<void> {
    const { page, runtime, client } = this.#services
    const { selectedPlatform: platform, generation } = page
    const { qrFlow: flow } = page.current
    if (!page.isActive() || !page.isVisible || !platform || !isOpen(flow)) return
    if (this.#expire(flow) || this.#poll?.()) return
    const isNewest = this.#requests.watch()
    const mayWrite = () => page.isActive(generation) && isNewest()
    this.#poll = mayWrite
    this.stop()
    page.patch({ qrError: '' })
    try {
      const answer = await runtime.pollQrLogin(platform.id, flow.flowId)
      if (!mayWrite()) return
      if (answer.flowId !== flow.flowId || answer.platform !== flow.platform) {
        throw new Error('Channel QR flow target changed')
      }
      page.patch({ qrFlow: { ...flow, ...answer } })
      if (answer.status === 'confirmed') {
        client.notify('success', client.translate('desktop.remote.qrSuccess', { platform: platform.label }))
        client.event('client.remote_connection.connected', { ...propertiesOf(platform), method: 'qr' })
        await this.#loadAll()
      } else if (answer.status === 'expired' || answer.status === 'failed') {
        page.patch({ qrError: answer.message || client.translate(RETRY_TEXTS[answer.status]) })
      } else this.schedulePoll()
    } catch (error) {
      if (mayWrite()) page.patch({ qrError: failureText(this.#services, error, 'desktop.remote.qrStatusFailed') })
    } finally {
      if (this.#poll === mayWrite) this.#poll = undefined
    }
  }

  async cancel(): Promise<void> {
    const { page, runtime } = this.#services
    const { selectedPlatform: platform, generation } = page
    const { qrFlow: flow } = page.current
    if (!page.isActive() || !flow || !platform || !runtime.cancelQrLogin) return
    const mayWrite = this.#begin()
    page.patch({ qrBusy: true })
    try {
      const answer = await runtime.cancelQrLogin(platform.id, flow.flowId)
      if (mayWrite()) page.patch({ qrFlow: { ...flow, ...answer } })
    } catch (error) {
      if (!mayWrite()) return
      page.patch({ qrError: failureText(this.#services, error, 'desktop.remote.qrStatusFailed') })
      await this.#loadAll()
      // Shows how it really is.
      if (page.isActive(generation)) await this.poll()
    } finally {
      if (mayWrite()) page.patch({ qrBusy: false })
    }
  }

  /** Begins a request after which no earlier one counts. Answers whether it still does. */
  #begin(): () => boolean {
    const { page } = this.#services
    const { generation } = page
    const isNewest = this.#requests.begin()
    this.stop()
    return () => page.isActive(generation) && isNewest()
  }

  /** Whether the code's time is over, which the page then says. */
  #expire(flow: RemoteQrFlowItem): boolean {
    const { page, clock, client } = this.#services
    if (flow.expiresAt <= 0 || flow.expiresAt > clock.now()) return false
    page.patch({ qrFlow: { ...flow, status: 'expired' }, qrError: client.translate(RETRY_TEXTS.expired) })
    return true
  }
}

const RETRY_TEXTS = {
  expired: 'desktop.remote.qrExpiredRetry',
  failed: 'desktop.remote.qrFailedRetry',
} as const

/** It waits to be scanned or confirmed. */
export function isOpen(flow: RemoteQrFlowItem | null): flow is RemoteQrFlowItem {
  return flow?.status === 'pending' || flow?.status === 'scanned'
}
