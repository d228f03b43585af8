import { unavailable } from '../errors.ts'
import type {
  ProcessBootstrap,
  ProcessBootstrapBindings,
  ProcessBootstrapRequest,
} from '../runtime/process-bootstrap.ts'
import type { RuntimeServiceClient } from '../runtime/runtime-service-client.ts'

export interface DeviceProductControlPlaneOptions {
  deviceCatalogHead: string
  fetchImpl: typeof fetch
}

/** A signed-in page's session as it crosses the bridge. */
export interface AgentRuntimeSession {
  schemaVersion: 'quillstead.desktop.agent-runtime-session.v1'
  apiOrigin: string
  accessToken: string
  refreshToken: string
}

/** A signed protocol command in canonical base64. */
export interface PreparedCommand {
  method: string
  commandBase64: string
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

const commands = unavailable('Signing commands for the agent runtime')
const hosting = unavailable('Shared projects')
const reports = unavailable('Diagnostic reports')

/** The client of the cloud service's device control. This version knows no such service and so keeps no session. */
export class DeviceProductControlPlane {
  constructor(_options: DeviceProductControlPlaneOptions) {}

  configureSession(_session: AgentRuntimeSession): void {}

  clearSession(): void {}

  /** The id of the account that diagnostics belong to. */
  diagnosticAccount(): string | null {
    return null
  }

  readonly establishDiagnosticAccount: () => Promise<{ accountId: string }> = reports
  readonly diagnosticRequest: (
    command: object,
    signal: AbortSignal,
  ) => Promise<{ status: number; data: unknown }> = reports

  readonly createProcessBootstrap: (
    request: ProcessBootstrapRequest & { resolveLocalBindings: () => Promise<ProcessBootstrapBindings> },
  ) => Promise<ProcessBootstrap> = unavailable('Starting the agent runtime')

  readonly prepareCreateConversation: Prepare = commands
  readonly prepareRecoverConversationCreation: Prepare = commands
  readonly prepareSubmitMessage: Prepare = commands
  readonly prepareEditAndResubmitMessage: Prepare = commands
  readonly prepareRetryRun: Prepare = commands
  readonly prepareForkConversationContext: Prepare = commands
  readonly prepareActivateContextBranch: Prepare = commands
  readonly prepareRetractMessage: Prepare = commands
  readonly prepareCancelRun: Prepare = commands
  readonly prepareResumeRun: Prepare = commands
  readonly prepareEnqueueRunControl: Prepare = commands
  readonly prepareRespondInteraction: Prepare = commands
  readonly prepareCancelInteraction: Prepare = commands
  readonly prepareArchiveConversation: Prepare = commands
  readonly prepareSetConversationTitle: Prepare = commands
  readonly prepareResourceCommand: Prepare = commands
  readonly acknowledgeCreateConversation: Acknowledge = commands
  readonly acknowledgeRecoveredConversationCreation: Acknowledge = commands

  readonly configureHostedAccount: (client: RuntimeServiceClient) => Promise<void> = hosting
  readonly configureHostedResident: (request: {
    deviceId: string
    runtimeClient: RuntimeServiceClient
    enabled: boolean
    expectedPreferenceRevision: string
  }) => Promise<object> = hosting
  readonly openHostedProjectClient: (options: {
    runtimeClient: RuntimeServiceClient
    signal: AbortSignal
  }) => Promise<AsyncIterable<object>> = hosting
}

type Prepare = (request: PrepareRequest) => Promise<PreparedCommand>
type Acknowledge = (acknowledgement: CreationAcknowledgement) => Promise<void>
