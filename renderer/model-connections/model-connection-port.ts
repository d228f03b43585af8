import type {
  ManualModel,
  ModelConnectionRecord,
  ModelProviderRow,
  ValidationOutcome,
  VisionAuxModel,
} from '@quillstead/types/model-connections'
import { askDesktop } from '../shell/bridge/desktop-bridge.ts'
import { desktopClientPorts } from '../shell/bridge/desktop-client-ports.ts'

declare module '../shell/bridge/desktop-client-ports.ts' {
  interface DesktopClientPorts {
    connections: ModelConnectionPort
  }
}

/**
 * The commands by which the shell manages the user's connections. A change names the revision that it was made against,
 * 0 for a new connection. Failures carry the shell's codes.
 */
export interface ModelConnectionPort {
  list(): Promise<ModelProviderRow[]>
  get(connectionId: string): Promise<ModelConnectionRecord | null>
  upsert(request: ModelConnectionUpsert): Promise<ModelConnectionRecord>
  remove(connectionId: string, expectedRevision: number): Promise<void>
  validate(connectionId: string, options?: ValidationOptions): Promise<ValidationOutcome>
  manualModelUpsert(connectionId: string, expectedRevision: number, model: ManualModel): Promise<ModelConnectionRecord>
  manualModelDelete(connectionId: string, expectedRevision: number, modelId: string): Promise<ModelConnectionRecord>
  setPickerVisibility(
    connectionId: string,
    expectedRevision: number,
    modelId: string,
    visible: boolean,
  ): Promise<ModelConnectionRecord>
  visionAuxGet(): Promise<VisionAuxModel | null>
  visionAuxSet(value: { connectionId: string; modelId: string } | { clear: true }): Promise<VisionAuxModel | null>
  /** The user's choice for new conversations, for work that begins without a page. */
  defaultModelSet(value: { connectionId: string; modelId: string } | { clear: true }): Promise<void>
  oauthStart(request: Omit<ModelConnectionUpsert, 'secret'> & { providerId: string }): Promise<ModelOAuthOperation>
  oauthSubmit(request: { providerId: string; sessionId: string; code: string }): Promise<unknown>
  oauthPoll(request: { providerId: string; sessionId: string; operationId: string }): Promise<ModelOAuthOperation>
  oauthImportExternal(request: { providerId: string; operationId: string }): Promise<ModelOAuthOperation>
  oauthCancel(request: { providerId: string; sessionId?: string; operationId: string }): Promise<void>
}

/** What a page may say about a connection. The rest is the shell's. */
export type ModelConnectionDraft = Omit<
  ModelConnectionRecord,
  'validation' | 'discovered_models' | 'revision' | 'created_at' | 'updated_at' | 'deleted_at'
>

export interface ModelConnectionUpsert {
  connection: ModelConnectionDraft
  expectedRevision: number
  /** A new key. Without it the connection keeps the one it has. */
  secret?: string
  /** Names the deed, so that a repetition does it once. */
  operationId: string
}

export interface ValidationOptions {
  timeoutSeconds?: number
}

/** A sign-in at a provider, from its start until it has led to a connection. */
export interface ModelOAuthOperation {
  operationId: string
  oauth: {
    session_id?: string
    /** "approved", "error", "denied", "expired" and "cancelled" end it. */
    status: string
    flow?: string
    auth_url?: string
    verification_url?: string
    /** The user enters it there. */
    user_code?: string
  }
  connection?: ModelConnectionRecord
}

/** Before each command it waits for `ready`: until then the shell would answer for whoever was signed in last. */
export function createModelConnectionPort({ ready }: { ready(): Promise<unknown> }): ModelConnectionPort {
  async function run<Answer>(command: string, payload: object = {}): Promise<Answer> {
    await ready()
    return askDesktop<Answer>(command, payload)
  }

  async function runOnConnection(command: string, payload: object) {
    return (await run<{ connection: ModelConnectionRecord }>(command, payload)).connection
  }

  return {
    list: async () => (await run<{ providers: ModelProviderRow[] }>('model_connection_list')).providers,
    get: (connectionId) => runOnConnection('model_connection_get', { connectionId }),
    upsert: (request) => runOnConnection('model_connection_upsert', request),
    remove: (connectionId, expectedRevision) => run('model_connection_delete', { connectionId, expectedRevision }),
    validate: (connectionId, options) => run('model_connection_validate', { ...options, connectionId }),

    manualModelUpsert: (connectionId, expectedRevision, model) =>
      runOnConnection('model_manual_model_upsert', { connectionId, expectedRevision, model }),
    manualModelDelete: (connectionId, expectedRevision, modelId) =>
      runOnConnection('model_manual_model_delete', { connectionId, expectedRevision, modelId }),
    setPickerVisibility: (connectionId, expectedRevision, modelId, visible) =>
      runOnConnection('model_picker_visibility_set', { connectionId, expectedRevision, modelId, visible }),

    visionAuxGet: async () => (await run<VisionAuxAnswer>('model_vision_aux_get')).vision_aux,
    visionAuxSet: async (value) => (await run<VisionAuxAnswer>('model_vision_aux_set', value)).vision_aux,

    defaultModelSet: (value) => run('model_default_set', value),

    oauthStart: (request) => run('model_oauth_start', request),
    oauthSubmit: (request) => run('model_oauth_submit', request),
    oauthPoll: (request) => run('model_oauth_poll', request),
    oauthImportExternal: (request) => run('model_oauth_import_external', request),
    oauthCancel: (request) => run('model_oauth_cancel', request),
  }
}

/** Outside the desktop client nobody manages connections. */
export function requireModelConnectionPort(port = desktopClientPorts.connections): ModelConnectionPort {
  if (port) return port
  const code = 'DIRECT_MODEL_CONNECTION_OWNER_NOT_RELEASED'
  throw Object.assign(new Error('Direct model connection owner is not released'), { code })
}

interface VisionAuxAnswer {
  vision_aux: VisionAuxModel | null
}
