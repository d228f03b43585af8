import { expect, test } from 'vitest'
import { assertSecureBaseUrl } from './base-url-rules.ts'
import { finalizeDraft, normalizeDraft } from './connection-drafts.ts'
import type { ModelPreset } from './preset-catalog.ts'

const preset = { provider_id: 'halden', api_format: 'anthropic', base_url: 'https://api.halden.example' } as ModelPreset
const builtin = { connection_id: 'builtin:halden', provider_id: 'halden' }
const custom = { ...builtin, kind: 'custom_endpoint', base_url: 'https://models.example' }

test('only known fields of a draft are taken', () => {
  const stored = { revision: 7, created_at: 'x', deleted_at: 'x', validation: {}, discovered_models: ['m'] }
  const odd = { enabled: 'false', base_url: ' ', allow_insecure_http: 'yes', manual_models: [{ id: 'm' }] }
  expect(normalizeDraft({ ...builtin, ...stored, ...odd, connection_id: ' builtin:halden ' })).toEqual({
    ...builtin,
    kind: 'builtin',
    name: 'halden',
    enabled: true,
    discover_models: true,
  })
  const models = { manual_models: { m: { id: 'm' } }, model_preferences: { m: { picker_visible: false } } }
  const draft = { ...builtin, ...models, picker_visibility_default: 'yes', enabled: false }
  expect(normalizeDraft(draft)).toMatchObject({ ...models, picker_visibility_default: false, enabled: false })
})

test.each([
  [null, 'connection id is required'],
  [{ connection_id: 'c' }, 'provider id is required'],
  [{ ...builtin, kind: 'cloud' }, 'kind is unsupported'],
  [{ ...builtin, dropped: [{ apiKey: 'x' }] }, 'plaintext secret'],
])('a draft like %j is refused', (draft, message) => {
  expect(() => normalizeDraft(draft)).toThrow(message)
})

test('what a draft leaves open comes from its preset', () => {
  const known = finalizeDraft(normalizeDraft(builtin), preset)
  expect(known).toMatchObject({ base_url: preset.base_url, api_mode: 'anthropic' })
  expect(finalizeDraft(normalizeDraft(builtin), undefined)).not.toHaveProperty('base_url')
  expect(finalizeDraft(normalizeDraft(custom), undefined)).toMatchObject({ api_mode: 'openai' })
  const { base_url: _none, ...homeless } = custom
  expect(() => finalizeDraft(normalizeDraft(homeless), undefined)).toThrow('require a base URL')
  const foreign = normalizeDraft({ ...builtin, api_mode: 'soap' })
  expect(() => finalizeDraft(foreign, preset)).toThrow('model connection API mode')
})

test.each([
  ['https://models.example///', 'https://models.example'],
  [' https://Models.example/v1/?a=b ', 'https://models.example/v1/?a=b'],
  ['https://localhost:8080/v1', 'https://localhost:8080/v1'],
  ['https://172.32.0.1', 'https://172.32.0.1'],
  ['https://fdc.example', 'https://fdc.example'],
  ['', 'MODEL_BASE_URL_REQUIRED'],
  ['models.example/v1', 'MODEL_BASE_URL_INVALID'],
  ['https://me:key@models.example', 'MODEL_BASE_URL_FORBIDDEN'],
  ['http://models.example', 'MODEL_BASE_URL_INSECURE'],
  ['http://127.0.0.1:8080', 'MODEL_BASE_URL_INSECURE'],
  ['ftp://models.example', 'MODEL_BASE_URL_INSECURE'],
  ...['127.0.0.1', '10.0.0.5', '0xa000005', '012.0.0.5', '169.254.1.1', '172.20.0.1', '192.168.1.1', '0.0.0.0'].map(
    (host) => [`https://${host}/v1`, 'MODEL_BASE_URL_FORBIDDEN'],
  ),
  ...['[::1]', '[::]', '[fe80::1]', '[fd00::1]', '[::ffff:10.0.0.1]'].map((host) => [
    `https://${host}/v1`,
    'MODEL_BASE_URL_FORBIDDEN',
  ]),
])('the address "%s" gives %s', (address, outcome) => {
  expect(outcomeOf(address, false)).toBe(outcome)
})

test.each([
  ['http://127.0.0.1:8080/v1/', 'http://127.0.0.1:8080/v1'],
  ['http://127.9.9.9', 'http://127.9.9.9'],
  ['http://localhost', 'http://localhost'],
  ['http://[::1]:8080', 'http://[::1]:8080'],
  ['http://[::ffff:127.0.0.1]', 'http://[::ffff:7f00:1]'],
  ['http://10.0.0.5', 'MODEL_BASE_URL_INSECURE'],
  ['http://127.0.0.1.example', 'MODEL_BASE_URL_INSECURE'],
  ['https://127.0.0.1', 'MODEL_BASE_URL_FORBIDDEN'],
])('where this computer may be reached in the clear, "%s" gives %s', (address, outcome) => {
  expect(outcomeOf(address, true)).toBe(outcome)
})

function outcomeOf(address: string, allowsInsecureLoopback: boolean): string {
  try {
    return assertSecureBaseUrl(address, allowsInsecureLoopback)
  } catch (error) {
    return (error as { code: string }).code
  }
}
