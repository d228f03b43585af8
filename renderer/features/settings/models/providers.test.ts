/*
 * Checks the plain functions behind the models settings: order and search of providers, their
 * state and repair, the tags of a model and the test for a local address. Rows go through the
 * scripted catalog first, so the functions get descriptors made by the catalog and not objects
 * built by hand. The expected texts are English, which is why the locale is set before anything
 * runs.
 */
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, test } from 'vitest'
import type { ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import {
  endpointRow,
  endpointTemplateRow,
  providerRow,
  scriptedCatalog,
} from '../../../model-connections/scripted-models.fixture.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { isLocalHttp } from './local-server.ts'
import { modelTags } from './model-tags.ts'
import { manageableProviders, searchProviders } from './provider-list.ts'
import { providerState } from './provider-state.ts'

beforeAll(() => setInterfaceLocale('en-US'))

async function read(...rows: ModelProviderRow[]): Promise<readonly ModelProviderDescriptor[]> {
  return (await scriptedCatalog({ cloud: [], rows }).load()).providers
}

test('those who work come first, and all but the cloud can be found by name or id', async () => {
  const invalid = { availability: 'credential_invalid' } as const
  const all = await read(
    endpointTemplateRow(),
    providerRow('ash', [], { name: 'Ash', connection_revision: 0, availability: 'credential_required' }),
    providerRow('birch', [], { name: 'Birch', ...invalid }),
    providerRow('quillstead-cloud'),
    providerRow('elm', [], { name: 'Élan' }),
    providerRow('fir', [], { name: 'Fir' }),
  )
  // The endpoint template and the cloud drop out. Élan and Fir are connected, Birch is stored but
  // doesn't work, and Ash has revision 0, so it comes last although its name would put it first.
  const providers = manageableProviders(all, 'en-US')
  expect(providers.map(({ displayName }) => displayName)).toEqual(['Élan', 'Fir', 'Birch', 'Ash'])
  const found = (text: string) => searchProviders(providers, text, 'en-US').map(({ providerId }) => providerId)
  // " ÉLA " is trimmed and lowercased to match the name "Élan", while "elm" matches by id alone. A
  // blank search gives back the whole list in its order.
  expect([found(' ÉLA '), found('elm'), found('  '), found('oak')]).toEqual([
    ['elm'],
    ['elm'],
    ['elm', 'fir', 'birch', 'ash'],
    [],
  ])
})

/**
 * Each case adds its own status to this.
 */
const key = { configured: false, generation: 1, secret_kind: 'api_key' } as const

// The order of the checks in providerState decides these cases. Revision 0 returns before any
// other fault is looked at. A key fault replaces the availability only where that is "ready", so
// the refused key shows on a ready endpoint but not on a disabled one.
test.each<[string, ModelProviderRow, object]>([
  ['works', providerRow('a'), { status: 'ready', mark: 'reached' }],
  [
    'was never connected',
    providerRow('a', [], { connection_revision: 0, availability: 'credential_required' }),
    { status: 'credential_required', mark: 'open', repair: 'manage' },
  ],
  [
    'has lost its key',
    providerRow('a', [], { availability: 'credential_required' }),
    { status: 'credential_required', mark: 'attention', repair: 'connectKey' },
  ],
  [
    'has a refused key that it could do without',
    endpointRow('a', [], { credential_status: { ...key, status: 'invalid' } }),
    { status: 'credential_invalid', mark: 'failed', repair: 'connectKey' },
  ],
  [
    'is switched off, whatever its key',
    endpointRow('a', [], { availability: 'disabled', credential_status: { ...key, status: 'invalid' } }),
    { status: 'disabled', mark: 'off', repair: 'enable' },
  ],
])('a provider that %s says so, and what to do', async (_, row, state) => {
  const [provider] = await read(row)
  // One model is enough to keep "no_models" from replacing "ready".
  expect(providerState(provider!, 1)).toEqual(state)
})

test('a connection without any model isn’t ready', async () => {
  const [provider] = await read(endpointRow('a'))
  expect(providerState(provider!, 0)).toEqual({ status: 'no_models', mark: 'attention', repair: 'manage' })
})

// Whole quotients lose their decimals and others are rounded to one: 32,768 / 1000 = 32.768 gives
// "32.8K". 1,048,576 / 1,000,000 isn't whole either, so it reads "1.0M" and not "1M".
test.each([
  [999, '999'],
  [1000, '1K'],
  [32_768, '32.8K'],
  [1_048_576, '1.0M'],
  [2_000_000, '2M'],
])('a model of %i tokens reads %s', async (context_window, text) => {
  const model = {
    id: 'm',
    origin: 'manual',
    context_window,
    vision_enabled: true,
    api_format: 'openai_responses',
  } as const
  const { models } = await scriptedCatalog({ cloud: [], rows: [providerRow('a', [model])] }).load()
  // The order is fixed too: origin, context, abilities, then protocols. No reasoning was given, so
  // it leaves no gap.
  expect(modelTags(models[0]!)).toEqual(['Manual', text, 'Vision', 'Openai Responses'])
})

test.each([
  [' http://localhost:8080/v1 ', true],
  ['http://127.1.2.3', true],
  ['http://[::1]:1', true],
  ['https://localhost', false],
  ['http://127.0.0.1.elsewhere.test', false],
  ['localhost:8080', false],
  [undefined, false],
])('%s leads to a server on this computer: %s', (address, isLocal) => {
  expect(isLocalHttp(address)).toBe(isLocal)
})
