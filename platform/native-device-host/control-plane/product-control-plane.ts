import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { type GrantKey, grantKeyOf } from '@quillstead/agent-device/wire/grant-key'
import { provenService } from '@quillstead/agent-device/wire/service-proof'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { diagnosticError } from '../diagnostics/diagnostic-error.ts'
import { capabilityUnavailable, DeviceHostError } from '../errors.ts'
import type { DeviceAccount } from '../runtime/background-device-runtime.ts'
import {
  type DeviceActor,
  type ExecutionKeyring,
  type ProcessBootstrap,
  type ProcessBootstrapBindings,
  type ProcessBootstrapRequest,
  PROCESS_BOOTSTRAP_SCHEMA,
} from '../runtime/process-bootstrap.ts'
import type { RuntimeServiceClient } from '../runtime/runtime-service-client.ts'
import { CloudRefusal, createCloudClient } from './cloud-client.ts'
import { createKnownSignIns, type KnownSignIns, type SignInStorage } from './known-sign-ins.ts'
import type { PreparedCommand } from './prepare-command.ts'
import { requireStoredRoute, type StoredConnection } from './stored-connection.ts'

export type { PreparedCommand } from './prepare-command.ts'

export interface DeviceProductControlPlaneOptions {
  deviceCatalogHead: string
  fetchImpl: typeof fetch
  /** Where the cloud really is when sessions name it by an address that only the application can resolve. */
  cloudOrigin?: string
  /** Remembers who has signed in here. */
  signIns?: SignInStorage
  logger?: Pick<Console, 'warn'>
  /** What the user has stored of a model connection. With it no command can send a key anywhere else. */
  storedConnection?(connectionId: string): Promise<StoredConnection | null>
}

export interface PrepareRequest {
  deviceId: string
  request: object
  idempotencyKey: string
  [field: string]: unknown
}

export interface CreationAcknowledgement {
  deviceId: string
  request: object
  receipt: object
  idempotencyKey: string
}

interface Enrolment {
  deviceId: string
  actor: DeviceActor
  keyring: ExecutionKeyring
  /** By its key. Null while the service is away. */
  service: string | null
}

/** For whoever has signed in here before, a service that takes longer is away: it may accept and never answer. */
const MAX_SILENCE_MS = 2000
const MAX_HOSTED_ACCOUNT_MS = 5000
const MAX_LATE_HOSTED_ACCOUNT_MS = 60_000
const HOSTED_RETRY_MS = 15_000
const MAX_CONNECTING_MS = 10_000
const CONNECTING_STEP_MS = 50
/** Of the protocol's `HostedResidentState`, whose schemas are loaded later. */
const HOSTED_RESIDENT_CONNECTED = 3

/**
 * Lets this user's device work: it enrols the device with the cloud and makes signed commands of requests. They are built
 * and signed here, so what they say stays on this computer, and work goes on while the cloud is away.
 */
export class DeviceProductControlPlane {
  readonly #options: DeviceProductControlPlaneOptions
  readonly #cloud
  readonly #signIns: KnownSignIns
  #key: GrantKey | null = null
  #enrolment: Enrolment | null = null
  #account: DeviceAccount | null = null
  #laterHosted: NodeJS.Timeout | undefined
  /** The latest try to tell the device. Older ones have nothing to repeat. */
  #hosting: object | null = null
  /** The service was away when this start of the device began. Nobody waits for it again before that has ended. */
  #isAway = false

  constructor(options: DeviceProductControlPlaneOptions) {
    this.#options = options
    this.#cloud = createCloudClient(options.fetchImpl)
    this.#signIns = createKnownSignIns(options.signIns ?? { read: async () => null, write: async () => {} })
  }

  /** Names the service that has enrolled this device, once it has proved who it is. */
  serviceName(): string | null {
    return this.#enrolment?.service ?? null
  }

  configureSession(session: DesktopAgentRuntimeSession): void {
    this.#cloud.configure(session)
  }

  clearSession(): void {
    clearTimeout(this.#laterHosted)
    this.#hosting = null
    this.#cloud.clear()
    this.#enrolment = null
    this.#account = null
    this.#isAway = false
  }

  /** The user signs out, or the cloud has ended the session. */
  async endSession(): Promise<void> {
    const refreshToken = this.#cloud.refreshToken()
    this.clearSession()
    if (refreshToken) await this.#signIns.forget(refreshToken)
  }

  /** Whose session it is. While the cloud is away, one counts that it has confirmed here before. */
  async account(signal?: AbortSignal): Promise<DeviceAccount> {
    const apiOrigin = this.#cloud.apiOrigin()
    const refreshToken = this.#cloud.refreshToken()
    const found = await this.#signIns.find(refreshToken)
    const known = found?.apiOrigin === apiOrigin ? found : null
    const limit = known ? AbortSignal.any([AbortSignal.timeout(MAX_SILENCE_MS), ...(signal ? [signal] : [])]) : signal
    this.#isAway = false
    try {
      const { user } = await this.#cloud.ask<{ user: { id: string } }>('GET', '/api/v1/auth/me', undefined, limit)
      this.#account = { apiOrigin, accountId: user.id }
    } catch (error) {
      if (!known || !isAway(error)) throw error
      this.#account = known
      this.#isAway = true
    }
    await this.#signIns.keep(refreshToken, this.#account)
    return this.#account
  }

  /** Makes the device this account's. It can't be when another account has it. */
  async enrolDevice(deviceId: string, signal?: AbortSignal): Promise<'enrolled' | 'actor_changed'> {
    const challenge = randomBytes(32).toString('base64url')
    const body = { device_id: deviceId, catalog_head: this.#options.deviceCatalogHead, challenge }
    const { id, publicKey } = this.#ownKey()
    try {
      if (this.#isAway) throw serviceAway()
      const reply = await this.#ask<EnrolmentReply>('devices:enrol', body, signal)
      const { actor, keyring, service_proof: proof = '' } = reply
      const { tenant_id: tenantId, principal_id: accountId } = actor
      const serviceKey = keyring.keys[keyring.keyring_id] ?? ''
      this.#enrolment = {
        deviceId,
        actor: { tenantId, principalId: accountId, principalKind: actor.principal_kind },
        keyring: { keyringId: keyring.keyring_id, keys: { ...keyring.keys, [id]: publicKey } },
        service: provenService(serviceKey, proof, { accountId, deviceId, challenge }),
      }
      return 'enrolled'
    } catch (error) {
      if (error instanceof CloudRefusal && error.refusal === 'actor_changed') return 'actor_changed'
      if (!isAway(error) || !this.#account) throw error
      const { accountId } = this.#account
      this.#enrolment = {
        deviceId,
        actor: { tenantId: accountId, principalId: accountId, principalKind: 'USER' },
        keyring: { keyringId: id, keys: { [id]: publicKey } },
        service: null,
      }
      return 'enrolled'
    }
  }

  async createProcessBootstrap({
    deviceId,
    acceptedProcessBootstrapSchema,
    resolveLocalBindings,
  }: ProcessBootstrapRequest & {
    resolveLocalBindings: () => Promise<ProcessBootstrapBindings>
  }): Promise<ProcessBootstrap> {
    if (acceptedProcessBootstrapSchema !== PROCESS_BOOTSTRAP_SCHEMA) throw capabilityUnavailable('This agent runtime')
    const { actor, keyring } = this.#enrolled(deviceId)
    const bindings = await resolveLocalBindings()
    return {
      ...bindings,
      schema: PROCESS_BOOTSTRAP_SCHEMA,
      deviceId,
      actor,
      keyring,
      commandPath: process.env.PATH ?? '',
    }
  }

  readonly prepareCreateConversation = this.#prepare('createConversation')
  readonly prepareRecoverConversationCreation = this.#prepare('createConversation')
  readonly prepareSubmitMessage = this.#prepare('submitMessage')
  readonly prepareEditAndResubmitMessage = this.#prepare('editAndResubmitMessage')
  readonly prepareRetryRun = this.#prepare('retryRun')
  readonly prepareForkConversationContext = this.#prepare('forkConversationContext')
  readonly prepareActivateContextBranch = this.#prepare('activateContextBranch')
  readonly prepareRetractMessage = this.#prepare('retractMessage')
  readonly prepareCancelRun = this.#prepare('cancelRun')
  readonly prepareResumeRun = this.#prepare('resumeRun')
  readonly prepareEnqueueRunControl = this.#prepare('enqueueRunControl')
  readonly prepareRespondInteraction = this.#prepare('respondInteraction')
  readonly prepareCancelInteraction = this.#prepare('cancelInteraction')
  readonly prepareArchiveConversation = this.#prepare('archiveConversation')
  readonly prepareSetConversationTitle = this.#prepare('setConversationTitle')
  readonly prepareResourceCommand = (request: PrepareRequest & { method: string }): Promise<PreparedCommand> =>
    this.#prepare(request.method)(request)

  /** The cloud may hear of a creation more than once, and needn't hear of it at all. */
  async acknowledgeCreateConversation(acknowledgement: CreationAcknowledgement): Promise<void> {
    const { deviceId, request, receipt, idempotencyKey } = acknowledgement
    const body = { device_id: deviceId, request, receipt, idempotency_key: idempotencyKey }
    await this.#ask<null>('conversations:acknowledge', body).catch((error: unknown) => {
      if (!isAway(error)) throw error
    })
  }

  acknowledgeRecoveredConversationCreation(acknowledgement: CreationAcknowledgement): Promise<void> {
    return this.acknowledgeCreateConversation(acknowledgement)
  }

  /**
   * Tells the device how it reaches other devices. A failure would end the sign-in, so it is only logged: whoever wants to
   * share something asks for it again.
   */
  async configureHostedAccount(client: RuntimeServiceClient): Promise<void> {
    const isAway = this.#isAway
    this.#isAway = false
    if (isAway) this.#configureHostedAccountLater(client)
    else await this.#tellHostedAccount(client, MAX_HOSTED_ACCOUNT_MS)
  }

  /** Until the service answers. Nobody waits for that, so it may take its time. */
  #configureHostedAccountLater(client: RuntimeServiceClient): void {
    clearTimeout(this.#laterHosted)
    const ask = () => void this.#tellHostedAccount(client, MAX_LATE_HOSTED_ACCOUNT_MS)
    this.#laterHosted = setTimeout(ask, HOSTED_RETRY_MS).unref()
  }

  async #tellHostedAccount(client: RuntimeServiceClient, patienceMs: number): Promise<void> {
    clearTimeout(this.#laterHosted)
    const hosting = (this.#hosting = {})
    const signal = AbortSignal.timeout(patienceMs)
    try {
      const { deviceId, service } = await this.#provenEnrolment(signal)
      const body = { device_id: deviceId }
      const { credential, path } = await this.#ask<RelayCredential>('relay-credentials', body, signal)
      const url = new URL(path, this.#options.cloudOrigin ?? this.#cloud.apiOrigin())
      url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
      await client.hostedAccount({ relayUrl: url.href, credential, service }, { signal })
    } catch (error) {
      this.#options.logger?.warn('[shared-projects] this device cannot reach others', diagnosticError(error))
      const isRepeated = hosting === this.#hosting && (isAway(error) || signal.aborted)
      if (isRepeated) this.#configureHostedAccountLater(client)
    }
  }

  /** Waits until the device can be reached, since pages go by the state that is answered. */
  async configureHostedResident(request: HostedResidentRequest): Promise<HostedResidentStatus> {
    const { runtimeClient, enabled, expectedPreferenceRevision } = request
    const wanted = { enabled, expectedPreferenceRevision: BigInt(expectedPreferenceRevision) }
    let status = await runtimeClient.hostedConfigure(wanted)
    // What the device was told at the sign-in may have been lost, or is no longer good.
    if (enabled && status.state !== HOSTED_RESIDENT_CONNECTED) await this.configureHostedAccount(runtimeClient)
    const deadline = Date.now() + MAX_CONNECTING_MS
    while (enabled && status.state !== HOSTED_RESIDENT_CONNECTED && Date.now() < deadline) {
      await pause(CONNECTING_STEP_MS)
      status = await runtimeClient.hostedStatus({})
    }
    return status
  }

  /** The device's client of shared projects, which lives until the signal ends it. It tells its state every second. */
  openHostedProjectClient({ runtimeClient, signal }: HostedProjectClientRequest): HostedClientStates {
    return runtimeClient.hostedProjectOpen({}, { signal })
  }

  /** The id of the account that diagnostics belong to. */
  diagnosticAccount(): string | null {
    return this.#account?.accountId ?? null
  }

  async establishDiagnosticAccount(): Promise<{ accountId: string }> {
    const { accountId } = await this.account()
    return { accountId }
  }

  /** Nobody receives reports: there are none to find, and none can be made. */
  readonly diagnosticRequest = async ({ kind }: { kind?: unknown }): Promise<{ status: number; data: unknown }> => ({
    status: kind === 'get' || kind === 'withdraw' ? 404 : 503,
    data: null,
  })

  #prepare(operation: string) {
    return async ({ deviceId, request, idempotencyKey, ...names }: PrepareRequest): Promise<PreparedCommand> => {
      const { actor } = this.#enrolled(deviceId)
      const checked = await requireStoredRoute(request, this.#options.storedConnection)
      // All schemas of the protocol come with it.
      const { prepareCommand } = await import('./prepare-command.ts')
      return prepareCommand({
        operation,
        deviceId,
        actor,
        request: checked,
        idempotencyKey,
        names,
        sign: (command) => this.#ownKey().grant({ ...actor, deviceId, ...command }),
      })
    }
  }

  /** The device hears of it with its bootstrap. It never leaves this process, and ends with it. */
  #ownKey(): GrantKey {
    return (this.#key ??= grantKeyOf(generateKeyPairSync('ed25519').privateKey))
  }

  /** A service that was away at the start of the device hasn't told yet which one it is. */
  async #provenEnrolment(signal: AbortSignal): Promise<{ deviceId: string; service: string }> {
    const deviceId = this.#enrolment?.deviceId ?? ''
    if (this.#enrolment?.service === null) await this.enrolDevice(deviceId, signal)
    const service = this.#enrolment?.service
    if (service) return { deviceId, service }
    throw serviceAway('The cloud service has not proved which one it is')
  }

  #enrolled(deviceId: string): Enrolment {
    if (this.#enrolment?.deviceId === deviceId) return this.#enrolment
    const code = 'DEVICE_EXECUTION_GRANT_UNAVAILABLE'
    throw new DeviceHostError(code, 'This device is not enrolled yet', { retryable: true })
  }

  #ask<Data>(call: string, body: object, signal?: AbortSignal): Promise<Data> {
    return this.#cloud.ask('POST', `/api/v1/device-control/${call}`, body, signal)
  }
}

export interface HostedResidentRequest {
  deviceId: string
  runtimeClient: RuntimeServiceClient
  enabled: boolean
  /** Another one than the device's means that somebody else has changed it meanwhile. */
  expectedPreferenceRevision: string
}

export type HostedResidentStatus = Awaited<ReturnType<RuntimeServiceClient['hostedStatus']>>

export interface HostedProjectClientRequest {
  runtimeClient: RuntimeServiceClient
  signal: AbortSignal
}

export type HostedClientStates = ReturnType<RuntimeServiceClient['hostedProjectOpen']>

interface RelayCredential {
  credential: string
  path: string
}

interface EnrolmentReply {
  actor: { tenant_id: string; principal_id: string; principal_kind: DeviceActor['principalKind'] }
  keyring: { keyring_id: string; keys: Record<string, string> }
  service_proof?: string
}

function serviceAway(message = 'The cloud service was away a moment ago'): DeviceHostError {
  return new DeviceHostError('DEVICE_CONTROL_PLANE_UNAVAILABLE', message, { retryable: true })
}

/** Whatever the cloud said, it wasn't about the request. */
function isAway(error: unknown): boolean {
  return error instanceof DeviceHostError && error.retryable
}
