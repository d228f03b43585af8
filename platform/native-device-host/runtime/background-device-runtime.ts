import { setTimeout as delay } from 'node:timers/promises'
import type { DeviceToolDescriptor } from '../device-tools/provider-runtime.ts'
import { DeviceHostError, deviceUnavailable } from '../errors.ts'
import type { DesktopBridgeBinding } from '../surfaces/backend-bridge.ts'
import { buildOf, type DeviceProcess, reachDeviceProcess } from './device-process.ts'
import {
  createStartStages,
  type DeviceRuntimeStatus,
  type DeviceStartupFailure,
  type ProductContext,
  productContextOf,
} from './device-status.ts'
import type { OfficeRuntime, PresentationPreviewRequest } from './office-runtime.ts'
import {
  PROCESS_BOOTSTRAP_SCHEMA,
  type ProcessBootstrap,
  type ProcessBootstrapProvider,
  type ProcessBootstrapRequest,
} from './process-bootstrap.ts'
import type { RuntimeServiceClient } from './runtime-service-client.ts'

export type { DeviceRuntimeStatus, DeviceStartupFailure, ProductContext } from './device-status.ts'

export interface BackgroundDeviceRuntimeOptions {
  deviceSlots: {
    select(account: DeviceAccount): Promise<DeviceSlot>
    adopted(adoption: DeviceAccount & { deviceId: string }): Promise<unknown>
    released(release: DeviceAccount & { deviceId: string; reason: string }): Promise<unknown>
  }
  officeRuntime: OfficeRuntime
  binaryPath: string
  runtimeRoot: string
  deviceId: string
  controlPlane: {
    /** Whose session is configured. */
    account(signal: AbortSignal): Promise<DeviceAccount>
    enrolDevice(deviceId: string, signal: AbortSignal): Promise<'enrolled' | 'actor_changed'>
  }
  desktopBridgeProvider: () => Promise<DesktopBridgeBinding>
  processBootstrapProvider: ProcessBootstrapProvider
}

export interface DeviceAccount {
  apiOrigin: string
  accountId: string
}

export interface DeviceSlot {
  deviceId: string
  runtimeRoot: string
}

const CHANNEL_RETRY_MS = 1000

/**
 * Owns the device process of the account in use. A process that has died is not started again by itself: whoever uses
 * the device starts it, and so learns that it is another one.
 */
export class BackgroundDeviceRuntime {
  readonly #options: BackgroundDeviceRuntimeOptions
  readonly #listeners = { ready: new Set<StatusListener>(), channels: new Set<StatusListener>() }
  readonly #stages = createStartStages()
  #slot: DeviceSlot
  /** A new version may be installed meanwhile: a device at work must not end for that. */
  #build: string | null = null
  #process: DeviceProcess | null = null
  #processCount = 0
  #localCoreDurationMs: number | null = null
  #product: { account: DeviceAccount; context: ProductContext; client: RuntimeServiceClient } | null = null
  /** How the device reaches messengers. */
  #channelRuntimeState = 'unknown'
  #isDetached = false
  #lastFailure: DeviceStartupFailure | null = null
  /** Whatever changes the process happens in the order of the calls. */
  #lastChange: Promise<unknown> = Promise.resolve()
  /** Aborted by whatever ends the process, so that starts under way and waiting ones give up. */
  #starts = new AbortController()

  constructor(options: BackgroundDeviceRuntimeOptions) {
    const { deviceId, runtimeRoot } = options
    this.#options = options
    this.#slot = { deviceId, runtimeRoot }
  }

  /** Starts the process, or finds the one that an earlier application has left. Needs nobody to be signed in. */
  startLocalCore(): Promise<DeviceRuntimeStatus> {
    return this.#start(async (signal) => void (await this.#reachProcess(signal)))
  }

  /** Makes the device work for the account of the configured session. Does nothing when it does already. */
  start(): Promise<DeviceRuntimeStatus> {
    return this.#start((signal) => this.#startProduct(signal))
  }

  stop(): Promise<DeviceRuntimeStatus> {
    return this.#end(async () => {
      await this.#takeProcess()?.end()
      this.#isDetached = false
    })
  }

  /** Its account is being deleted: another one with the same address must not find its conversations. */
  retire(): Promise<DeviceRuntimeStatus> {
    const account = this.#product?.account
    return this.#end(async () => {
      await this.#takeProcess()?.end()
      this.#isDetached = false
      const { deviceId } = this.#slot
      if (account) await this.#options.deviceSlots.released({ ...account, deviceId, reason: 'retired' })
    })
  }

  /** Lets go of the device process, which runs on with its terminals. After the last time nothing starts one again. */
  detach({ isLast = false }: { isLast?: boolean } = {}): Promise<DeviceRuntimeStatus> {
    const detached = this.#end(async () => {
      this.#takeProcess()?.close()
      this.#isDetached = true
    })
    if (isLast) this.#starts.abort(deviceUnavailable('The application is ending'))
    return detached
  }

  status(): DeviceRuntimeStatus {
    const isReady = this.#product !== null
    return {
      phase: isReady ? 'ready' : this.#isDetached ? 'detached' : 'stopped',
      ready: isReady,
      startupTimingsMs: this.#stages.durationsMs,
      startupProgress: this.#stages.current === null ? null : { phase: this.#stages.current },
      lastFailure: this.#lastFailure,
      // Nobody has to unlock the vault of model keys.
      vaultAuthorization: null,
      process: {
        ready: this.#process !== null,
        pid: this.#process?.pid ?? null,
        restartCount: Math.max(0, this.#processCount - 1),
        localCoreDurationMs: this.#localCoreDurationMs,
        productBootstrapSchema: isReady ? PROCESS_BOOTSTRAP_SCHEMA : null,
        runtimeInstanceId: this.#process?.runtimeInstanceId ?? null,
        channelConfigurationApplied: isReady,
        channelRuntimeState: this.#channelRuntimeState,
      },
    }
  }

  /**
   * "ready" when the device works for an account, "channels" when anything of its messaging channels has changed.
   * Answers how to stop listening.
   */
  on(event: 'ready' | 'channels', listener: StatusListener): () => void {
    this.#listeners[event].add(listener)
    return () => void this.#listeners[event].delete(listener)
  }

  /** The client of the process that runs now. */
  runtimeServiceClient(): RuntimeServiceClient {
    if (this.#product) return this.#product.client
    throw new DeviceHostError('RUNTIME_NOT_READY', 'The agent runtime is not running', { retryable: true })
  }

  productContext(): ProductContext {
    if (this.#product) return this.#product.context
    throw new DeviceHostError('PRODUCT_AUTHORITY_NOT_READY', 'The agent runtime has no signed-in account yet', {
      retryable: true,
    })
  }

  lastFailure(): DeviceStartupFailure | null {
    return this.#lastFailure
  }

  async diagnosticsBundle(): Promise<object> {
    return { status: this.status() }
  }

  async authorizeVaultAccess(): Promise<object> {
    return { authorized: true }
  }

  async cancelVaultAccess(): Promise<object> {
    return { cancelled: false }
  }

  /**
   * Tells the running process anew who and what it works for, such as a folder that was just added. Whatever it does
   * goes on. Answers whether there is one.
   */
  renewBootstrap(): Promise<boolean> {
    return this.#renew({})
  }

  /** Exchanges the device tools in what the running process has been told. */
  async activateDeviceProviderGeneration(deviceProviders: readonly DeviceToolDescriptor[]): Promise<void> {
    await this.#renew({ deviceProviders })
  }

  previewPresentation(request: PresentationPreviewRequest): Promise<object> {
    return this.#options.officeRuntime.previewPresentation(request)
  }

  async #startProduct(signal: AbortSignal): Promise<void> {
    const { deviceSlots, controlPlane, processBootstrapProvider } = this.#options
    if (!this.#product) this.#stages.enter('authorizing')
    const account = await this.#currentAccount(signal)
    if (this.#product && accountKey(this.#product.account) === accountKey(account)) return
    this.#product = null

    let slot = await deviceSlots.select(account)
    if ((await controlPlane.enrolDevice(wireId(slot), signal)) === 'actor_changed') {
      await deviceSlots.released({ ...account, deviceId: slot.deviceId, reason: 'actor_changed' })
      slot = await deviceSlots.select(account)
      if ((await controlPlane.enrolDevice(wireId(slot), signal)) === 'actor_changed') {
        throw new DeviceHostError('DEVICE_ACTOR_CHANGED', 'This device belongs to another account')
      }
    }
    if (slot.deviceId !== this.#slot.deviceId) {
      await this.#takeProcess()?.end()
      this.#slot = slot
    }
    const process = await this.#reachProcess(signal)
    await deviceSlots.adopted({ ...account, deviceId: slot.deviceId })

    this.#stages.enter('restoring')
    const bootstrap = await processBootstrapProvider(bootstrapRequest(slot))
    const [client, { vaultFingerprint }] = await Promise.all([
      process.openClient(),
      process.activate(bootstrap, signal),
    ])
    signal.throwIfAborted()
    if (this.#process !== process) throw deviceUnavailable('The agent runtime ended as it started')
    this.#product = { account, context: productContextOf(bootstrap, vaultFingerprint), client }
    this.#stages.finish()
    this.#tell('ready')
    void this.#followChannels(client)
  }

  /** For as long as the device works for this account. */
  async #followChannels(client: RuntimeServiceClient): Promise<void> {
    const isCurrent = () => this.#product?.client === client
    while (isCurrent()) {
      try {
        for await (const { connector } of client.watchChannels({})) {
          if (!isCurrent()) return
          this.#channelRuntimeState = connector
          this.#tell('channels')
        }
      } catch {
        // Mostly the device has ended, which its process tells.
      }
      await delay(CHANNEL_RETRY_MS, undefined, { ref: false })
    }
  }

  #tell(event: 'ready' | 'channels'): void {
    for (const listener of this.#listeners[event]) listener(this.status())
  }

  async #renew(change: Partial<ProcessBootstrap>): Promise<boolean> {
    const { signal } = this.#starts
    let isRenewed = false
    await this.#inOrder(async () => {
      const [process, product] = [this.#process, this.#product]
      if (!process || !product) return
      const latest = await this.#options.processBootstrapProvider(bootstrapRequest(this.#slot))
      const bootstrap = { ...latest, ...change }
      const { vaultFingerprint } = await process.activate(bootstrap, signal)
      if (this.#product !== product) return
      // The keys that vouch for commands may be others.
      this.#product = { ...product, context: productContextOf(bootstrap, vaultFingerprint) }
      isRenewed = true
    })
    return isRenewed
  }

  /** A device that works goes on while the cloud can't be asked. */
  async #currentAccount(signal: AbortSignal): Promise<DeviceAccount> {
    try {
      return await this.#options.controlPlane.account(signal)
    } catch (error) {
      if (this.#product && error instanceof DeviceHostError && error.retryable) return this.#product.account
      throw error
    }
  }

  async #reachProcess(signal: AbortSignal): Promise<DeviceProcess> {
    if (this.#process) return this.#process
    const startedAt = performance.now()
    const { binaryPath } = this.#options
    const { runtimeRoot } = this.#slot
    const onStage = (stage: string) => this.#stages.enter(stage)
    this.#build ??= await buildOf(binaryPath)
    const process = await reachDeviceProcess({
      binaryPath,
      build: this.#build,
      runtimeRoot,
      deviceId: wireId(this.#slot),
      signal,
      onStage,
    })
    this.#process = process
    this.#processCount += 1
    this.#localCoreDurationMs = Math.round(performance.now() - startedAt)
    this.#isDetached = false
    void process.lost.then(() => {
      if (this.#process !== process) return
      this.#takeProcess()
      this.#noteFailure(deviceUnavailable('The agent runtime has ended'))
    })
    signal.throwIfAborted()
    return process
  }

  #takeProcess(): DeviceProcess | null {
    const process = this.#process
    this.#process = null
    this.#product = null
    this.#channelRuntimeState = 'unknown'
    return process
  }

  #noteFailure(error: unknown): void {
    const code = error instanceof Error && 'code' in error ? String(error.code) : 'AGENT_RUNTIME_DEVICE_START_FAILED'
    this.#lastFailure = { startupCause: { code } }
  }

  #start(work: (signal: AbortSignal) => Promise<void>): Promise<DeviceRuntimeStatus> {
    const { signal } = this.#starts
    return this.#inOrder(async () => {
      try {
        signal.throwIfAborted()
        await work(signal)
        this.#lastFailure = null
      } catch (error) {
        if (signal.aborted) throw signal.reason
        this.#noteFailure(error)
        throw error
      } finally {
        this.#stages.finish()
      }
    })
  }

  #end(work: () => Promise<void>): Promise<DeviceRuntimeStatus> {
    this.#starts.abort(deviceUnavailable('The agent runtime was stopped meanwhile'))
    this.#starts = new AbortController()
    return this.#inOrder(async () => {
      await work()
      this.#lastFailure = null
    })
  }

  #inOrder(change: () => Promise<void>): Promise<DeviceRuntimeStatus> {
    const changed = this.#lastChange.then(change)
    this.#lastChange = changed.catch(() => {})
    return changed.then(() => this.status())
  }
}

type StatusListener = (status: DeviceRuntimeStatus) => void

function bootstrapRequest(slot: DeviceSlot): ProcessBootstrapRequest {
  return { deviceId: wireId(slot), acceptedProcessBootstrapSchema: PROCESS_BOOTSTRAP_SCHEMA }
}

/** Stored device ids may be written in capitals. */
function wireId({ deviceId }: DeviceSlot): string {
  return deviceId.toLowerCase()
}

function accountKey({ apiOrigin, accountId }: DeviceAccount): string {
  return `${apiOrigin}\n${accountId.toLowerCase()}`
}
