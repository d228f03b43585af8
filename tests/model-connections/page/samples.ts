import type { ConnectionModelDescriptor, ModelProviderRow } from '@quillstead/types/model-connections'
import {
  endpointRow,
  endpointTemplateRow,
  providerRow,
} from '../../../renderer/model-connections/scripted-models.fixture.ts'

const EFFORTS = ['none', 'low', 'medium', 'high', 'xhigh', 'max']

/** Two models of a provider, one on a computer of the user's. */
export function sampleRows(): ModelProviderRow[] {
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
  return Array.from({ length: providers }, (_, provider) => {
    const entries: (Partial<ConnectionModelDescriptor> & { id: string })[] = Array.from(
      { length: models },
      (__, model) => ({ id: `model-${provider}-${model}`, reasoning_efforts: EFFORTS, context_window: 128_000 }),
    )
    return providerRow(`provider-${provider}`, entries, { name: `Provider ${provider}` })
  })
}
