/*
 * Builds model catalogs for tests from answers that the test writes down. The catalog and its two
 * sources are the real ones; only the functions through which the sources fetch are replaced, and
 * these look up the script at each call. The row builders supply complete provider rows, each
 * starting from the one before it, so that a test states only what matters to it.
 */
import type { ConnectionModelDescriptor, ModelProviderRow } from '@quillstead/types/model-connections'
import { CloudModelCatalogSource } from './cloud-model-source.ts'
import { DeviceDirectModelCatalogSource } from './device-direct-model-source.ts'
import { ModelCatalog } from './model-catalog.ts'
import type { ChatModel } from './model-records.ts'

/** What a scripted catalog answers. Change it between two loads; an error makes its source fail. */
export interface ScriptedModels {
  cloud: Scripted<ChatModel[]>
  rows: Scripted<ModelProviderRow[]>
}

/**
 * A promise lets a test keep a source waiting for as long as it likes.
 */
type Scripted<Value> = Value | Error | Promise<Value>

/**
 * Keeps the script object itself and reads its members only when a source asks. A test must
 * therefore change members of the same object, as in `script.rows = …`; a new object would go
 * unnoticed.
 */
export function scriptedCatalog(script: ScriptedModels): ModelCatalog {
  const cloud = new CloudModelCatalogSource({
    // The cloud's list comes wrapped like a response with a status, while the rows below are
    // handed over bare.
    getModelList: async () => ({ status: 200, data: { models: await answer(script.cloud) } }),
  })
  return new ModelCatalog(cloud, new DeviceDirectModelCatalogSource(async () => answer(script.rows)))
}

/** A well-known provider that the user has connected with a key. */
export function providerRow(
  id: string,
  models: (Partial<ConnectionModelDescriptor> & { id: string })[] = [],
  changes: Partial<ModelProviderRow> = {},
): ModelProviderRow {
  // `changes` is spread last and only one level deep: a `configuration` given there replaces the
  // whole object. In the same way a model's own members win over the defaults, so `{ id: 'hidden',
  // picker_visible: false }` is a curated model that pickers leave out.
  return {
    provider_id: id,
    connection_id: `builtin:${id}`,
    connection_revision: 1,
    name: id,
    auth_type: 'api_key',
    auth_methods: ['api_key'],
    enabled: true,
    availability: 'ready',
    configuration: {
      schema_version: 1,
      connection_kind: 'builtin',
      template: false,
      repeatable: false,
      credential: { mode: 'required', auth_type: 'api_key', key_label: 'API Key' },
      endpoint: { mode: 'fixed', default_base_url: `https://${id}.test/v1` },
      api_mode: { configurable: false, default: 'openai', options: [] },
      discover_models: { configurable: true, default: true },
      allow_insecure_http: { configurable: false },
    },
    credential_status: { configured: true, status: 'active', generation: 1, secret_kind: 'api_key' },
    base_url: `https://${id}.test/v1`,
    api_mode: 'openai',
    discover_models: true,
    model_descriptors: models.map((model) => ({ origin: 'curated', picker_visible: true, ...model })),
    is_user_defined: false,
    ...changes,
  }
}

/** An address of the user's own, by default without a key. */
export function endpointRow(
  id: string,
  models: Parameters<typeof providerRow>[1] = [],
  changes: Partial<ModelProviderRow> = {},
): ModelProviderRow {
  // Every endpoint shares the provider id `custom`; the connection id tells them apart, `custom:1`
  // for the id 1. `changes` is not passed on here but applied at the end, as the members set below
  // would otherwise overwrite it.
  const row = providerRow('custom', models)
  return {
    ...row,
    connection_id: `custom:${id}`,
    configuration: {
      ...row.configuration,
      connection_kind: 'custom_endpoint',
      repeatable: true,
      credential: { ...row.configuration.credential, mode: 'optional' },
      endpoint: { mode: 'required', default_base_url: '' },
      api_mode: {
        configurable: true,
        default: 'openai',
        options: [
          { value: 'openai', label: 'OpenAI-compatible' },
          { value: 'anthropic', label: 'Anthropic' },
        ],
      },
      allow_insecure_http: { configurable: true },
    },
    credential_status: { configured: false, status: 'missing', generation: 0, secret_kind: 'api_key' },
    is_user_defined: true,
    ...changes,
  }
}

/** The row from which the user makes such addresses. */
export function endpointTemplateRow(): ModelProviderRow {
  // The id passed here doesn't matter, since the connection id is replaced below. The address and
  // API mode are set to undefined explicitly, because the spread would otherwise carry over those
  // of the endpoint.
  const row = endpointRow('')
  return {
    ...row,
    connection_id: 'template:custom-endpoint',
    connection_revision: 0,
    name: 'Custom Endpoint',
    enabled: false,
    availability: 'credential_required',
    is_connection_template: true,
    configuration: { ...row.configuration, template: true },
    base_url: undefined,
    api_mode: undefined,
  }
}

async function answer<Value>(script: Scripted<Value>): Promise<Value> {
  // Awaiting comes first, so an error that a promise resolves to is thrown as well. Thrown inside
  // an async function, it reaches the source as a rejected promise, as a failed request would.
  const value = await script
  if (value instanceof Error) throw value
  return value
}
