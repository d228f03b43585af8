/** The providers that the application knows, as the catalog beside it describes them. */
import { readFile } from 'node:fs/promises'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ModelApiMode, ModelConnectionKind } from '@quillstead/types/model-connections'
import { normalizeArray, text } from '../environment/shared-helpers.ts'

/** In the order in which lists show them. */
export type PresetCatalog = readonly ModelPreset[]

export interface ModelPreset {
  provider_id: string
  display_name: string
  api_format: ModelApiMode
  base_url: string
  /** Where to get a key; may be empty. */
  signup_url: string
  supports_model_discovery: boolean
  models: PresetModel[]
}

export interface PresetModel {
  id: string
  display_name: string
  /** In tokens; 0 when not known. */
  context_window: number
  vision: boolean
  reasoning: boolean
  reasoning_efforts: string[]
  default_reasoning_effort: string
}

export function createPresetCatalog(catalogPath: string, logger: Pick<Console, 'warn'>) {
  let loading: Promise<PresetCatalog> | null = null

  return {
    /** Reads the file once. Without it connections can still be managed, so then the catalog is empty. */
    loadPresetCatalog(): Promise<PresetCatalog> {
      loading ??= readPresetCatalog(catalogPath).catch((error: { code?: string }) => {
        loading = null
        const errorCode = error.code ?? 'MODEL_PRESET_CATALOG_UNAVAILABLE'
        logger.warn('[desktop-model-connections] preset catalog unavailable', { errorCode })
        return []
      })
      return loading
    },
  }
}

/** An address of the user's own has no preset, whatever its provider is called. */
export function presetFor(
  catalog: PresetCatalog,
  connection: { kind: ModelConnectionKind; provider_id: string },
): ModelPreset | undefined {
  if (connection.kind === 'custom_endpoint') return undefined
  return catalog.find((preset) => preset.provider_id === connection.provider_id)
}

export function isApiMode(value: unknown): value is ModelApiMode {
  return value === 'openai' || value === 'anthropic'
}

async function readPresetCatalog(catalogPath: string): Promise<PresetCatalog> {
  const catalog: unknown = JSON.parse(await readFile(catalogPath, 'utf8'))
  if (!isJsonObject(catalog) || catalog.schema_version !== 'quillstead.model-preset-catalog.v1') {
    throw new Error('unsupported preset catalog schema')
  }
  const presets = new Map<string, ModelPreset>()
  for (const preset of normalizeArray(catalog.providers).flatMap(normalizePreset)) {
    if (!presets.has(preset.provider_id)) presets.set(preset.provider_id, preset)
  }
  return [...presets.values()]
}

/** Nothing when the entry lacks what a connection needs. */
function normalizePreset(entry: unknown): ModelPreset[] {
  if (!isJsonObject(entry)) return []
  const provider_id = text(entry.provider_id)
  const api_format = text(entry.api_format)
  const base_url = text(entry.base_url).replace(/\/+$/, '')
  if (!provider_id || !base_url || !isApiMode(api_format)) return []
  return [
    {
      provider_id,
      display_name: text(entry.display_name) || provider_id,
      api_format,
      base_url,
      signup_url: text(entry.signup_url),
      supports_model_discovery: entry.supports_model_discovery !== false,
      models: normalizeArray(entry.models).flatMap(normalizePresetModel),
    },
  ]
}

function normalizePresetModel(entry: unknown): PresetModel[] {
  const id = isJsonObject(entry) ? text(entry.id) : ''
  if (!isJsonObject(entry) || !id) return []
  return [
    {
      id,
      display_name: text(entry.display_name) || id,
      context_window: Number(entry.context_window) || 0,
      vision: entry.vision === true,
      reasoning: entry.reasoning === true,
      reasoning_efforts: normalizeArray(entry.reasoning_efforts).map(text).filter(Boolean),
      default_reasoning_effort: text(entry.default_reasoning_effort),
    },
  ]
}
