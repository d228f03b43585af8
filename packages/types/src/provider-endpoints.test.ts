import { expect, test } from 'vitest'
import { keyHeaders } from './provider-endpoints.ts'

const version = { 'anthropic-version': '2023-06-01' }

test.each([
  ['openai', 'sk-1', { authorization: 'Bearer sk-1' }],
  ['openai', 'sk-ant-1', { authorization: 'Bearer sk-ant-1' }],
  ['openai', 'Authorization: Bearer sk-1', { authorization: 'Bearer sk-1' }],
  ['openai', null, {}],
  ['anthropic', 'sk-ant-1', { ...version, 'x-api-key': 'sk-ant-1' }],
  ['anthropic', 'bearer sk-1', { ...version, 'x-api-key': 'sk-1', authorization: 'Bearer sk-1' }],
  ['anthropic', null, version],
] as const)('a provider of the kind “%s” gets the key %j as it wants it', (apiFormat, key, headers) => {
  expect(keyHeaders(apiFormat, key)).toEqual(headers)
})
