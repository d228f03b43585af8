/** Makes of what a page sends a connection that may be stored. */
import { isJsonObject } from '@quillstead/types/json-object'
import type { ManualModel } from '@quillstead/types/model-connections'
import { normalizeArray, text } from '../environment/shared-helpers.ts'
import { assertSecureBaseUrl } from './base-url-rules.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import { assertModelConnectionSecretFree, type UnsavedConnection } from './model-connection-store.ts'
import { isApiMode, type ModelPreset } from './preset-catalog.ts'

export type ConnectionDraft = Omit<UnsavedConnection, 'api_mode'> & { api_mode?: string }

/** Takes the known fields of a draft, and refuses it whole when any field is called like a key. */
export function normalizeDraft(value: unknown): ConnectionDraft {
  assertModelConnectionSecretFree(value)
  const draft = isJsonObject(value) ? value : {}
  const connection_id = text(draft.connection_id)
  if (!connection_id) throw new Error('model connection id is required')
  const provider_id = text(draft.provider_id)
  if (!provider_id) throw new Error('model connection provider id is required')
  const kind = text(draft.kind) || 'builtin'
  if (kind !== 'builtin' && kind !== 'custom_endpoint') {
    throw new ModelConnectionError('MODEL_CONNECTION_KIND_INVALID', 'model connection kind is unsupported')
  }
  const [base_url, api_mode, credential_ref] = [draft.base_url, draft.api_mode, draft.credential_ref].map(text)
  const { manual_models, model_preferences } = structuredClone(draft) as ConnectionDraft
  return {
    connection_id,
    provider_id,
    kind,
    name: text(draft.name) || provider_id,
    enabled: draft.enabled !== false,
    discover_models: draft.discover_models !== false,
    ...(base_url && { base_url }),
    ...(api_mode && { api_mode }),
    ...(draft.allow_insecure_http === true && { allow_insecure_http: true }),
    ...(credential_ref && { credential_ref }),
    ...(isJsonObject(manual_models) && { manual_models }),
    ...(isJsonObject(model_preferences) && { model_preferences }),
    ...('picker_visibility_default' in draft && {
      picker_visibility_default: draft.picker_visibility_default === true,
    }),
  }
}

/** Adds what the preset knows, and checks where the connection leads. */
export function finalizeDraft(draft: ConnectionDraft, preset: ModelPreset | undefined): UnsavedConnection {
  const isCustom = draft.kind === 'custom_endpoint'
  const { api_mode = isCustom ? 'openai' : preset?.api_format, base_url = preset?.base_url, ...others } = draft
  if (api_mode !== undefined && !isApiMode(api_mode)) {
    const what = isCustom ? 'custom endpoint' : 'model connection'
    throw new ModelConnectionError('MODEL_API_MODE_UNSUPPORTED', `${what} API mode must be openai or anthropic`)
  }
  if (isCustom && !base_url) {
    throw new ModelConnectionError('MODEL_BASE_URL_REQUIRED', 'custom endpoint connections require a base URL')
  }
  return {
    ...others,
    ...(api_mode && { api_mode }),
    ...(base_url && { base_url: assertSecureBaseUrl(base_url, draft.allow_insecure_http === true) }),
  }
}

/** Of a model that the user has described. */
export function normalizeManualModel(value: unknown, id: string): ManualModel {
  const model = isJsonObject(value) ? value : {}
  const display_name = text(model.display_name)
  const context_window = Number(model.context_window)
  const { vision_enabled, reasoning_enabled } = model
  const default_reasoning_effort = text(model.default_reasoning_effort)
  return {
    id,
    ...(display_name && { display_name }),
    ...(context_window > 0 && { context_window }),
    ...(typeof vision_enabled === 'boolean' && { vision_enabled }),
    ...(typeof reasoning_enabled === 'boolean' && { reasoning_enabled }),
    ...(Array.isArray(model.reasoning_efforts) && {
      reasoning_efforts: normalizeArray(model.reasoning_efforts).map(text).filter(Boolean),
    }),
    ...(default_reasoning_effort && { default_reasoning_effort }),
  }
}
