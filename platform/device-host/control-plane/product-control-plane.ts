import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { capabilityUnavailable, DeviceHostError, unavailable } from '../errors.ts'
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
import type { PreparedCommand } from './prepare-command.ts'
import { requireStoredRoute, type StoredConnection } from './stored-connection.ts'

export type { PreparedCommand } from './prepare-command.ts'

export interface DeviceProductControlPlaneOptions {
  deviceCatalogHead: string
  fetchImpl: typeof fetch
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
}

const hosting = unavailable('Shared projects')

/**
 * Lets this user's device work: it enrols the device with the cloud and makes signed commands of requests. Commands are
 * built here, so what they say stays on this computer.
 */
export class DeviceProductControlPlane {
  readonly #options: DeviceProductControlPlaneOptions
  readonly #cloud
  #enrolment: Enrolment | null = null
  #account: DeviceAccount | null = null

  constructor(options: DeviceProductControlPlaneOptions) {
    this.#options = options
    this.#cloud = createCloudClient(options.fetchImpl)
  }

  configureSession(session: DesktopAgentRuntimeSession): void {
    this.#cloud.configure(session)
  }

  clearSession(): void {
    this.#cloud.clear()
    this.#enrolment = null
    this.#account = null
  }

  /** Whose session it is. */
  async account(signal?: AbortSignal): Promise<DeviceAccount> {
    const apiOrigin = this.#cloud.apiOrigin()
    const { user } = await this.#cloud.ask<{ user: { id: string } }>('GET', '/api/v1/auth/me', undefined, signal)
    this.#account = { apiOrigin, accountId: user.id }
    return this.#account
  }

  /** Makes the device this account's. It can't be when another account has it. */
  async enrolDevice(deviceId: string, signal?: AbortSignal): Promise<'enrolled' | 'actor_changed'> {
    try {
      const { actor, keyring } = await this.#ask<EnrolmentReply>(
        'devices:enrol',
        { device_id: deviceId, catalog_head: this.#options.deviceCatalogHead },
        signal,
      )
      this.#enrolment = {
        deviceId,
        actor: { tenantId: actor.tenant_id, principalId: actor.principal_id, principalKind: actor.principal_kind },
        keyring: { keyringId: keyring.keyring_id, keys: keyring.keys },
      }
      return 'enrolled'
    } catch (error) {
      if (error instanceof CloudRefusal && error.refusal === 'actor_changed') return 'actor_changed'
      throw error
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

  /** The cloud may hear of a creation more than once. */
  async acknowledgeCreateConversation(acknowledgement: CreationAcknowledgement): Promise<void> {
    const { deviceId, request, receipt, idempotencyKey } = acknowledgement
    const body = { device_id: deviceId, request, receipt, idempotency_key: idempotencyKey }
    await this.#ask<null>('conversations:acknowledge', body)
  }

  acknowledgeRecoveredConversationCreation(acknowledgement: CreationAcknowledgement): Promise<void> {
    return this.acknowledgeCreateConversation(acknowledgement)
  }

  /** Without shared projects there is nothing to configure. A failure here would end the sign-in. */
  async configureHostedAccount(_client: RuntimeServiceClient): Promise<void> {}

  readonly configureHostedResident: (request: {
    deviceId: string
    runtimeClient: RuntimeServiceClient
    enabled: boolean
    expectedPreferenceRevision: string
  }) => Promise<object> = hosting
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
        sign: async ({ method, commandId, commandSha256 }) => {
          const body = { device_id: deviceId, method, command_id: commandId, command_sha256: commandSha256 }
          const { grant_base64 } = await this.#ask<{ grant_base64: string }>('grants:sign', body)
          return Buffer.from(grant_base64, 'base64')
        },
      })
    }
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

export interface HostedProjectClientRequest {
  runtimeClient: RuntimeServiceClient
  signal: AbortSignal
}

export type HostedClientStates = ReturnType<RuntimeServiceClient['hostedProjectOpen']>

interface EnrolmentReply {
  actor: { tenant_id: string; principal_id: string; principal_kind: DeviceActor['principalKind'] }
  keyring: { keyring_id: string; keys: Record<string, string> }
}
