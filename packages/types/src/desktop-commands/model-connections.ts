import type {
  ManualModel,
  ModelConnectionRecord,
  ModelProviderRow,
  ValidationOutcome,
  VisionAuxModel,
} from '../model-connections.ts'

/**
 * The user's connections to providers of models. A change names the revision that it was made against, 0 for a new
 * connection.
 */
export interface ModelConnectionCommands {
  model_connection_list(): { providers: ModelProviderRow[] }
  model_connection_get(payload: Connection): { connection: ModelConnectionRecord | null }
  model_connection_upsert(payload: ModelConnectionUpsert): { connection: ModelConnectionRecord }
  model_connection_delete(payload: Connection & Revision): void
  model_connection_validate(payload: Connection & { timeoutSeconds?: number }): ValidationOutcome
  model_connection_activate(payload: Connection & Revision): Changed
  model_manual_model_upsert(payload: Connection & Revision & { model: ManualModel }): Changed
  model_manual_model_delete(payload: Connection & Revision & { modelId: string }): Changed
  model_picker_visibility_set(payload: Connection & Revision & { modelId: string; visible: boolean }): Changed
  model_credential_status(payload: { credentialRef: string }): object
  model_vision_aux_get(): { vision_aux: VisionAuxModel | null }
  model_vision_aux_set(payload: ChosenModel): { vision_aux: VisionAuxModel | null }
  /** The user's choice for new conversations, for work that begins without a page. */
  model_default_set(payload: ChosenModel): void
  model_oauth_start(
    payload: Omit<ModelConnectionUpsert, 'secret' | 'timeoutSeconds'> & { providerId: string },
  ): ModelOAuthOperation
  model_oauth_submit(payload: { providerId: string; sessionId: string; code: string }): unknown
  model_oauth_poll(payload: { providerId: string; sessionId: string; operationId: string }): ModelOAuthOperation
  model_oauth_cancel(payload: { providerId: string; sessionId?: string; operationId: string }): void
  model_oauth_import_external(payload: { providerId: string; operationId: string }): ModelOAuthOperation
}

/** What a page may say about a connection. The rest is the shell's. */
export type ModelConnectionDraft = Omit<
  ModelConnectionRecord,
  'validation' | 'discovered_models' | 'revision' | 'created_at' | 'updated_at' | 'deleted_at'
>

export interface ModelConnectionUpsert extends Revision {
  connection: ModelConnectionDraft
  /** A new key. Without it the connection keeps the one it has. */
  secret?: string
  /** Names the deed, so that a repetition does it once. */
  operationId: string
  /** How long the provider may take to list its models. */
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

export type ChosenModel = { connectionId: string; modelId: string } | { clear: true }

interface Connection {
  connectionId: string
}

interface Revision {
  expectedRevision: number
}

interface Changed {
  connection: ModelConnectionRecord
}
