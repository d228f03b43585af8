/*
 * Stands in for the control of a device process where none can be started, and keeps a phase and
 * the last startup failure. Both starts go through one private method that records the failure
 * before the error is thrown, so `status` can explain it afterwards. Stopping and detaching set
 * the phase and answer a new status, whatever came before. Accessors that need a running device
 * throw at once, while presentation previews go to the office runtime that was passed in.
 */
import type { DeviceProductControlPlane } from '../control-plane/product-control-plane.ts'
import { capabilityUnavailable, DeviceHostError, unavailable } from '../errors.ts'
import type { DesktopBridgeBinding } from '../surfaces/backend-bridge.ts'
import type { DeviceToolDescriptor } from '../device-tools/provider-runtime.ts'
import type { OfficeRuntime, PresentationPreviewRequest } from './office-runtime.ts'
import type { ProcessBootstrapProvider } from './process-bootstrap.ts'
import type { RuntimeServiceClient } from './runtime-service-client.ts'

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
  controlPlane: DeviceProductControlPlane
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

/** `ready` speaks of the product; once only the local core runs, `process.ready` alone is true. */
export interface DeviceRuntimeStatus {
  phase: 'ready' | 'stopped' | 'detached'
  ready: boolean
  startupTimingsMs: Record<string, number>
  startupProgress: { phase: string } | null
  lastFailure: DeviceStartupFailure | null
  vaultAuthorization: object | null
  process: {
    ready: boolean
    pid: number | null
    restartCount: number
    localCoreDurationMs: number | null
    productBootstrapSchema: string | null
    runtimeInstanceId: string | null
    channelConfigurationApplied: boolean
    channelRuntimeState: string
  }
}

/**
 * Holds the bare code instead of the error, so the status remains plain data.
 */
export interface DeviceStartupFailure {
  startupCause: { code: string }
}

export interface ProductContext {
  deviceId: string
  actor: { tenantId: string; principalId: string; principalKind: string }
  executionGrantTrustRoot: { verified: boolean; keyringId: string }
  osVaultModelCredentialBinding: { verified: boolean; fingerprint: string; expiresAtUnixMs: number }
}

/** Owns the device process of the active slot. This version ships no device, so every start is refused. */
export class BackgroundDeviceRuntime {
  readonly #options: BackgroundDeviceRuntimeOptions
  /**
   * Narrower than the phase in the status type: 'ready' can't be assigned here, which keeps the
   * phase in step with the fixed `ready: false`.
   */
  #phase: 'stopped' | 'detached' = 'stopped'
  /**
   * Null until a start is refused. Neither `stop` nor `detach` clears it, so the reason can still
   * be read after them.
   */
  #lastFailure: DeviceStartupFailure | null = null

  constructor(options: BackgroundDeviceRuntimeOptions) {
    this.#options = options
  }

  /**
   * Being async, it turns the throw into a rejection, so callers needn't guard against a
   * synchronous error.
   */
  async startLocalCore(): Promise<DeviceRuntimeStatus> {
    throw this.#refuseStart()
  }

  /**
   * Refused exactly as the local core is. The phase stays as it was: after `detach`, a refused
   * start still leaves 'detached'.
   */
  async start(): Promise<DeviceRuntimeStatus> {
    throw this.#refuseStart()
  }

  async stop(): Promise<DeviceRuntimeStatus> {
    // Also leads back from 'detached'. There is no process to wait for, so calling it twice does
    // no harm.
    this.#phase = 'stopped'
    return this.status()
  }

  /** Lets go of the device process, which runs on with its terminals. */
  async detach(): Promise<DeviceRuntimeStatus> {
    // Must precede the status call, which reads the phase at that moment.
    this.#phase = 'detached'
    return this.status()
  }

  /**
   * Builds a new object at each call from the phase and the last failure; the remaining values are
   * fixed. An answer kept by a caller therefore doesn't follow later changes and has to be asked
   * for again.
   */
  status(): DeviceRuntimeStatus {
    return {
      phase: this.#phase,
      ready: false,
      startupTimingsMs: {},
      startupProgress: null,
      lastFailure: this.#lastFailure,
      vaultAuthorization: null,
      process: {
        ready: false,
        pid: null,
        restartCount: 0,
        localCoreDurationMs: null,
        productBootstrapSchema: null,
        runtimeInstanceId: null,
        channelConfigurationApplied: false,
        channelRuntimeState: 'disabled',
      },
    }
  }

  /** Answers how to stop listening. Without a device "ready" never comes. */
  on(_event: 'ready', _listener: (status: DeviceRuntimeStatus) => void): () => void {
    // The listener isn't stored, so the returned function has nothing to undo and may be called
    // any number of times.
    return () => {}
  }

  /**
   * Throws synchronously although it is typed to return a client. Unlike a refused start it is
   * marked retryable, and its own code lets callers tell a runtime that isn't running from a
   * missing account.
   */
  runtimeServiceClient(): RuntimeServiceClient {
    throw new DeviceHostError('RUNTIME_NOT_READY', 'The agent runtime is not running', { retryable: true })
  }

  /**
   * Also throws at once and is retryable; the code differs from the one above because the account
   * is what is lacking.
   */
  productContext(): ProductContext {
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

  /**
   * Both are fields holding functions, made once per instance. They don't use `this`, so they can
   * be passed on detached from the object, and their rejections leave `lastFailure` untouched.
   */
  readonly authorizeVaultAccess: () => Promise<object> = unavailable('The key vault')
  readonly cancelVaultAccess: () => Promise<object> = unavailable('The key vault')

  /**
   * An empty list asks for no tools and resolves without effect. With one descriptor or more it
   * rejects, so a caller can't take tools for active that aren't.
   */
  async activateDeviceProviderGeneration(descriptors: readonly DeviceToolDescriptor[]): Promise<void> {
    if (descriptors.length > 0) throw capabilityUnavailable('Switching device tools')
  }

  /**
   * Doesn't look at the phase, so a stopped or detached device is no reason by itself to refuse a
   * preview. A failure of the office runtime reaches the caller unchanged and isn't recorded as a
   * startup failure.
   */
  previewPresentation(request: PresentationPreviewRequest): Promise<object> {
    return this.#options.officeRuntime.previewPresentation(request)
  }

  /**
   * Returns the error for the caller to throw, after noting it. A new start method should go
   * through here too, or its refusal would be missing from the status.
   */
  #refuseStart(): DeviceHostError {
    const refusal = capabilityUnavailable('The agent runtime device')
    // Takes the code from the refusal itself, so what the caller catches and what the status shows
    // can't drift apart.
    this.#lastFailure = { startupCause: { code: refusal.code } }
    return refusal
  }
}
