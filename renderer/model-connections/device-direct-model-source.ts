/*
 * Turns the rows of the user's connections into catalog entries and provider descriptors. One load
 * yields both: it returns the models and stores the providers, which the catalog reads once the
 * load has succeeded. Only the latest load may store providers, and a failed one leaves the
 * earlier ones in place.
 */
import type { ConnectionModelDescriptor, ModelProviderRow } from '@quillstead/types/model-connections'
import { isConnectedProvider, isUsableProvider } from '@quillstead/types/usable-provider'
import type { ModelCatalogSource, SourceModel } from './model-catalog.ts'
import { DEVICE_DIRECT, type CamelCased, type ModelProviderDescriptor } from './model-records.ts'
import { normalizeModelSelection } from './model-selection.ts'

/** The models of the user's own connections. */
export class DeviceDirectModelCatalogSource implements ModelCatalogSource {
  readonly id = DEVICE_DIRECT
  readonly #listRows: () => Promise<readonly ModelProviderRow[]>
  #providers: readonly ModelProviderDescriptor[] = []
  #loads = 0

  constructor(listRows: () => Promise<readonly ModelProviderRow[]>) {
    this.#listRows = listRows
  }

  async load(): Promise<SourceModel[]> {
    // Numbered before the wait: if a second load starts meanwhile, the first holds 1 while the
    // counter says 2, and so doesn't store its providers.
    const load = ++this.#loads
    const rows = await this.#listRows()
    // An older answer that arrives late may be another user's.
    if (load === this.#loads) this.#providers = rows.map(describeProvider)
    // Templates stay among the providers but add no models. An outdated load returns its models
    // all the same; the catalog itself drops those of a load it no longer follows.
    return rows.filter((row) => !row.is_connection_template).flatMap(describeModels)
  }

  providers(): readonly ModelProviderDescriptor[] {
    return this.#providers
  }
}

/**
 * The named fields come after the spread, so they win over converted ones of the same name.
 */
function describeProvider(row: ModelProviderRow): ModelProviderDescriptor {
  return {
    ...toCamelCase(row),
    displayName: row.name,
    kind: row.configuration.connection_kind,
    template: row.is_connection_template === true,
    connected: isConnectedProvider(row),
  }
}

function describeModels(row: ModelProviderRow): SourceModel[] {
  // Decided once per connection, so its models are selectable together or not at all.
  const selectable = isUsableProvider(row)
  return row.model_descriptors.map((model) => ({
    selection: normalizeModelSelection({
      schemaVersion: 1,
      expectedRouteKind: DEVICE_DIRECT,
      connectionId: row.connection_id,
      providerId: row.provider_id,
      modelId: model.id,
      connectionRevision: row.connection_revision,
    }),
    displayName: model.display_name || model.id,
    providerDisplayName: row.name,
    catalogSource: DEVICE_DIRECT,
    origin: model.origin,
    enabled: row.enabled,
    selectable,
    pickerVisible: model.picker_visible,
    availability: row.availability,
    capabilities: {
      vision: model.vision_enabled,
      reasoning: model.reasoning_enabled,
      protocols: model.api_format ? [model.api_format] : [],
      contextWindow: model.context_window,
    },
    compatibilityModel: toChatModel(row, model),
  }))
}

/**
 * Takes display_name out and hands it on as name, with the id in place of an empty one.
 */
function toChatModel(row: ModelProviderRow, { display_name: name, ...model }: ConnectionModelDescriptor) {
  return { ...model, name: name || model.id, provider: row.name, api_provider: row.provider_id, enabled: row.enabled }
}

function toCamelCase<Value>(value: Value): CamelCased<Value> {
  return convert(value) as CamelCased<Value>
}

/**
 * Renames keys at every depth and leaves other values as they are. Null has to be caught here,
 * since its type is 'object' too.
 */
function convert(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(convert)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [camelCaseName(name), convert(member)]))
}

/** Thousands of models share a few names. */
const camelCaseNames = new Map<string, string>()

function camelCaseName(name: string): string {
  const known = camelCaseNames.get(name)
  if (known) return known
  // Only an underscore before a small letter goes: 'connection_kind' becomes 'connectionKind',
  // while 'part_1' stays.
  const converted = name.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())
  camelCaseNames.set(name, converted)
  return converted
}
