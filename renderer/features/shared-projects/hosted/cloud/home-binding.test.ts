/*
 * Checks that `readHomeBinding` gives back the bytes and scope of a matching reference, and
 * refuses altered ones with one and the same message.
 */
import { bytesToBase64Url } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { readHomeBinding } from './home-binding.ts'

const reference = (canonicalHomeBinding: string, projectId = id(1).value) =>
  ({ kind: 'hosted', projectId, canonicalHomeBinding }) as const

test('a reference tells the home of its project', () => {
  const { bytes, record } = readHomeBinding(reference(bytesToBase64Url(sampleBinding())))
  expect(bytes).toEqual(sampleBinding())
  expect(record.scope.projectId).toMatchObject(id(1))
})

// Rows without a third entry pass `undefined`, so `reference` falls back to `id(1)` and only the
// binding is at fault. Adding a project id turns a row into a test of the mismatch.
test.each([
  ['of another project', bytesToBase64Url(sampleBinding()), id(99).value],
  ['with padding', `${bytesToBase64Url(sampleBinding())}==`],
  ['with an unknown field', bytesToBase64Url(Uint8Array.of(...sampleBinding(), 0x78, 1))],
  ['without a revision', bytesToBase64Url(sampleBinding({ contextRevision: 0n }))],
  ['that is none', 'AAAA'],
  ['that is empty', ''],
])('a binding %s is refused', (_, binding, projectId?: string) => {
  expect(() => readHomeBinding(reference(binding, projectId))).toThrow('共享项目绑定不完整或已改变')
})
