/*
 * Checks how createRequestOf turns a loosely written config into the request for a new server:
 * which transport it picks, how names and credentials are tidied, and which configs it refuses.
 */
import { expect, test } from 'vitest'
import { createRequestOf } from './mcp-create-request.ts'

/**
 * The spaces around the address are there to show that it gets trimmed.
 */
const HTTP = { url: ' https://press.example/mcp ' }

test('an address counts more than a command, and the user allows the tools of a server of their own', () => {
  expect(createRequestOf(' press ', { ...HTTP, command: 'press' })).toEqual({
    name: 'press',
    transport: { case: 'streamableHttp', value: { url: 'https://press.example/mcp' } },
    authorizationKind: 1,
    origin: 1,
    ownerType: '',
    ownerId: '',
    ownerVersion: '',
    enabled: true,
    toolFilterConfigured: true,
    enabledTools: [],
  })
  // With an owner the origin changes from 1 to 3, and the tool filter is on only if the config
  // lists tools.
  const quillstead = { ownerType: 'mcp', ownerId: 'press', ownerVersion: '1' }
  expect(createRequestOf('press', { ...HTTP, quillstead })).toMatchObject({ origin: 3, toolFilterConfigured: false })
  expect(createRequestOf('press', { ...HTTP, quillstead, tools: { include: ['b', ' a', ''] } })).toMatchObject({
    toolFilterConfigured: true,
    enabledTools: ['a', 'b'],
  })
})

test('credentials are sent only where there are any', () => {
  const bytes = (text: string) => new TextEncoder().encode(text)
  const credentials = (part: object) => createRequestOf('press', { ...HTTP, ...part }).credentials
  // An empty value, a blank name and a blank token are all dropped. As nothing is left, the whole
  // part is missing.
  expect(credentials({ environment: { KEY: '', ' ': 'x' }, bearerToken: ' ' })).toBeUndefined()
  // Names are trimmed and sorted, the number 2 is sent as text and null is left out. Once there
  // are credentials, the unused tokens go along as empty bytes.
  expect(credentials({ environment: { b: 2, ' a ': 'x', c: null } })).toEqual({
    environment: [
      { name: 'a', value: bytes('x') },
      { name: 'b', value: bytes('2') },
    ],
    bearerToken: bytes(''),
    oauthAccessToken: bytes(''),
  })
  // The flag alone is enough for credentials to be sent, even with none to list.
  expect(credentials({ credentialsConfigured: true })?.environment).toEqual([])
})

// The second text is matched as a part of the error message. The rows cover a missing transport,
// an owner without a version and an owner without a type.
test.each([
  [{}, 'transport configuration'],
  [{ ...HTTP, quillstead: { owner_type: 'plugin', owner_id: 'figma' } }, 'requires owner_id and manifest_version'],
  [{ ...HTTP, quillstead: { owner_id: 'figma', manifest_version: '1' } }, 'owner type: (empty)'],
])('%j can’t be asked for', (config, message) => {
  expect(() => createRequestOf('press', config)).toThrow(message)
})
