/*
 * Builds a name-based UUID by hand with SHA-1 and holds `commandId` to it, so a changed namespace,
 * separator or order of parts fails here.
 */
import { createHash } from 'node:crypto'
import { commandId } from '@quillstead/agent-protocol/command-id'
import { expect, test } from 'vitest'

test('an id follows from tenant, operation and key by the rule of name-based UUIDs', () => {
  const hash = createHash('sha1')
    .update(Buffer.from('6c1d7f520b3e5a948e2793f4d2ab7c60', 'hex'))
    .update('tenant:create_conversation:key')
    .digest()
  // The high half of byte 6 becomes the version, 5, and the top two bits of byte 8 become the
  // variant.
  hash[6] = (hash[6]! & 0x0f) | 0x50
  hash[8] = (hash[8]! & 0x3f) | 0x80
  const id = commandId('tenant', 'create_conversation', 'key')
  expect(id.replaceAll('-', '')).toBe(hash.toString('hex', 0, 16))
  expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-5[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
  expect(commandId('other', 'create_conversation', 'key')).not.toBe(id)
})
