/*
 * Builds the provider rows that the picker and the settings are played with: a small set for
 * choosing by hand, a uniform one of any size for long lists, and one that goes through the states
 * of a connection. The functions put their rows together anew at each call, out of the builders of
 * the scripted fixture. The tests find providers and models by the names given here and step
 * through them by key, so names and order can't change without them.
 */
import type { ConnectionModelDescriptor, ModelProviderRow } from '@quillstead/types/model-connections'
import {
  endpointRow,
  endpointTemplateRow,
  providerRow,
} from '../../../renderer/model-connections/scripted-models.fixture.ts'

/**
 * The order counts: the picker's test goes one entry down from High and expects Extra high.
 */
const EFFORTS = ['none', 'low', 'medium', 'high', 'xhigh', 'max']

/** Two models of a provider, one on a computer of the user's. */
export function sampleRows(): ModelProviderRow[] {
  // The picker lists these models in this order, Halden 2 Large first and Gable 12B last, and its
  // keyboard test relies on both ends. Halden 2 Large alone has efforts to choose from.
  return [
    providerRow(
      'halden',
      [
        { id: 'halden-2-large', display_name: 'Halden 2 Large', reasoning_enabled: true, reasoning_efforts: EFFORTS },
        { id: 'halden-2-small', display_name: 'Halden 2 Small', reasoning_enabled: false },
      ],
      { name: 'Halden AI' },
    ),
    endpointRow('studio', [{ id: 'gable-12b', display_name: 'Gable 12B' }], { name: 'Studio computer' }),
    endpointTemplateRow(),
  ]
}

/** As many providers with as many models each. */
export function manyRows(providers: number, models: number): ModelProviderRow[] {
  // manyRows(20, 400) makes 8,000 models, from model-0-0 to model-19-399.
  return Array.from({ length: providers }, (_, provider) => {
    // The provider's index is part of the id, so no two providers share a model.
    const entries: (Partial<ConnectionModelDescriptor> & { id: string })[] = Array.from(
      { length: models },
      (__, model) => ({ id: `model-${provider}-${model}`, reasoning_efforts: EFFORTS, context_window: 128_000 }),
    )
    return providerRow(`provider-${provider}`, entries, { name: `Provider ${provider}` })
  })
}

/** Connections in every state that the settings know, and three providers without one. */
export function settingsRows(): ModelProviderRow[] {
  // The slice keeps the date and the T, which gives for example 2027-03-09T14:20:00. Without a
  // zone at its end JavaScript reads that as local time, so it stays 14:20 wherever the page runs.
  const validation = { status: 'ready', validated_at: `${new Date().toISOString().slice(0, 11)}14:20:00` }
  const key = { configured: false, status: 'missing', generation: 0, secret_kind: 'api_key' } as const
  // Differs from the missing key in status and generation; configured stays false.
  const refused = { ...key, status: 'invalid', generation: 1 } as const
  // Revision 0 is what makes a row count as not connected. Birch below has the same availability
  // and credential status without that revision, and so stands for a connection that lacks its
  // key.
  const unconnected = { connection_revision: 0, availability: 'credential_required', credential_status: key } as const
  // LONG_NAME is declared further down. That works as long as nobody calls this function while the
  // module is still loading.
  return [
    providerRow(
      'halden',
      [
        sampleModel('Halden 2 Large', { context_window: 200_000, vision_enabled: true, reasoning_enabled: true }),
        sampleModel('Halden 2 Small', { context_window: 128_000, vision_enabled: true }),
        sampleModel('Halden Code', { context_window: 64_000, picker_visible: false }),
        sampleModel('Halden Draft', { context_window: 32_768, origin: 'manual' }),
      ],
      { name: 'Halden AI', validation },
    ),
    endpointRow(
      'studio',
      [
        { id: LONG_NAME, origin: 'discovered', api_format: 'openai', vision_enabled: true },
        sampleModel('Gable 12B', { origin: 'manual', context_window: 32_768, vision_enabled: true }),
      ],
      { name: 'Studio computer', base_url: 'http://127.0.0.1:8080/v1' },
    ),
    endpointRow('walk', [sampleModel('Rope 7B')], { name: 'Rope Walk server', notice_code: 'validation_limited' }),
    providerRow('tern', [sampleModel('Tern 3'), sampleModel('Tern 3 Mini')], {
      name: 'Tern Labs',
      availability: 'credential_invalid',
      credential_status: refused,
      validation,
    }),
    endpointRow('attic', [], { name: 'Attic server', credential_status: refused }),
    endpointRow('loft', [], {
      name: 'Loft server',
      validation: { ...validation, status: 'limited', answer: 'HTTP 500 “No disk left for models”' },
      notice_code: 'validation_limited',
    }),
    endpointRow('cellar', [sampleModel('Gable 4B')], { name: 'Cellar server', availability: 'unreachable' }),
    endpointRow('shed', [], { name: 'Shed server', availability: 'disabled', enabled: false }),
    providerRow('birch', [], { name: 'Birch', availability: 'credential_required', credential_status: key }),
    providerRow('elm', [], {
      name: 'Elm & Sons',
      availability: 'credential_invalid',
      credential_status: { ...refused, status: 'unreadable' },
      notice_code: 'credential_unreadable',
    }),
    providerRow('alder', manySampleModels(4), { name: 'Alder Compute', ...unconnected }),
    providerRow('larkspur', manySampleModels(5), { name: 'Larkspur', ...unconnected }),
    providerRow('morrow', manySampleModels(2), {
      name: 'Morrow',
      help_url: 'https://morrow.test/keys',
      ...unconnected,
    }),
    endpointTemplateRow(),
  ]
}

/** Servers of one's own name models by where they come from. */
const LONG_NAME =
  'registry.studio.test/models/gable-understanding-instruct-thinking-235b-a22b-2027-01-preview-extended-context:Q4_K_M'

/**
 * A count of 2 gives Model 1 and Model 2 with the ids model-1 and model-2. Those ids come back
 * with each provider that uses this, so they are unique within one provider at most.
 */
function manySampleModels(count: number) {
  return Array.from({ length: count }, (_, index) => sampleModel(`Model ${index + 1}`))
}

/**
 * What is in `more` comes last and wins, even over the id or the format.
 */
function sampleModel(name: string, more: Partial<ConnectionModelDescriptor> = {}) {
  // "Halden 2 Large" gets the id halden-2-large.
  return { id: name.toLowerCase().replaceAll(' ', '-'), display_name: name, api_format: 'openai', ...more }
}
