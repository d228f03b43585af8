/*
 * Runs the import client against a transport that plays back prepared protobuf answers, and calls
 * the reply decoder directly once. The cases cover refused imports, the search for a lost command
 * across pages, and the choice of the installed copy from an inventory. Refusals are recognised by
 * the field name in the error's details, so those names are part of what is tested.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { SkillInventorySchema } from '@quillstead/agent-protocol/local_runtime'
import { ClientSurface } from '@quillstead/agent-protocol/snapshot'
import { expect, test } from 'vitest'
import { id, importReply } from './extension-service.fixture.ts'
import type { ProtobufMarketRequest } from './protobuf-transport.ts'
import { SkillImportDisposition, SkillImportOperationPageSchema, SkillImportStatus } from './protocol.ts'
import { createSkillImportClient } from './skill-import-client.ts'
import { decodeSkillImportReply } from './skill-import-operation.ts'

/**
 * Nothing keeps the controller, so this signal never aborts.
 */
const { signal } = new AbortController()
const skill = { marketSkillId: id(4), marketVersionId: id(5) }
const request = { ...skill, commandId: id(1), disposition: 'install' } as const

/**
 * Answers come out in the order given, and `undefined` once they run out. `seen` records each path
 * with its options, for tests that look at what was asked.
 */
function clientOver(...replies: (Uint8Array | undefined)[]) {
  const seen: (ProtobufMarketRequest & { path: string })[] = []
  const transport = {
    async request(path: string, options: ProtobufMarketRequest) {
      seen.push({ path, ...options })
      return replies.shift()
    },
  }
  // The id source is fixed at `id(9)`, while the import tests bring their own command id, `id(1)`.
  return { client: createSkillImportClient(transport, 'desktop', () => id(9)), seen }
}

// Each case changes one thing in an otherwise acceptable reply and names the field that must be
// blamed. Several sit right at a limit: 999 is one millisecond before the accepted time, and 2n **
// 53n is one above the largest safe integer. In the last case `id(6)` is a proper id, but not the
// `id(5)` that was requested.
test.each<[string, Parameters<typeof importReply>[0]]>([
  ['accepted skill import receipt', { status: SkillImportStatus.ACCEPTED }],
  ['conflicted skill import receipt', { status: SkillImportStatus.CONFLICT }],
  ['skill import status', { receipt: undefined }],
  ['skill import status', { status: SkillImportStatus.UNSPECIFIED }],
  ['skill import time order', { completedAtUnixMs: 999n }],
  ['skill import accepted time', { acceptedAtUnixMs: 2n ** 53n }],
  ['skill import surface', { surface: ClientSurface.STUDIO }],
  ['skill import disposition', { disposition: SkillImportDisposition.UNSPECIFIED }],
  ['skill import pointer version', { receipt: { skillId: { value: id(2) }, skillVersionId: { value: id(3) } } }],
  ['skill import origin', { uploadedArchiveSha256: { value: new Uint8Array(32) } }],
  ['skill installation product', { accountInstallation: { product: 'other', revision: 1n } }],
  ['market publisher id', { marketPublisherId: 'almgren' }],
  ['skill import frozen request', { marketVersionId: id(6) }],
])('%s refuses an import', async (field, changes) => {
  const { client } = clientOver(importReply(changes))
  await expect(client.import(request, signal)).rejects.toMatchObject({ details: { field } })
})

test('an import that ended as it was accepted is one', () => {
  // With nothing expected, only the reply's own consistency is tested, here that equal times are
  // in order.
  const operation = decodeSkillImportReply(importReply({ completedAtUnixMs: 1000n }), {})
  expect(operation).toMatchObject({ status: 'completed', completedAt: 1000, receipt: { pointerVersion: '1' } })
})

test('a lost command is found by its skill, however many pages that takes', async () => {
  const page = (nextCursor: string, operations = {}) =>
    toBinary(SkillImportOperationPageSchema, create(SkillImportOperationPageSchema, { nextCursor, ...operations }))
  // The empty cursor of the third page ends the search.
  const { client, seen } = clientOver(page('a'), page('b'), page(''))
  expect(await client.recover(skill, signal)).toBeUndefined()
  // The first request carries no cursor, hence null; each later one repeats the cursor of the page
  // before.
  expect(seen.map(({ path }) => new URLSearchParams(path).get('cursor'))).toEqual([null, 'a', 'b'])

  // The third page points back to 'a', which was already followed. Comparing with the previous
  // cursor alone, 'b', would not notice the circle.
  const { client: circling } = clientOver(page('a'), page('b'), page('a'))
  await expect(circling.recover(skill, signal)).rejects.toMatchObject({ details: { field: 'skill recovery cursor' } })
})

test('the installed copy is one that nobody can mistake for another', async () => {
  const marketplaceSource = skill
  const copy = { skillId: id(2), skillVersionId: id(3), marketplaceSource, saved: true, installed: true }
  // Puts `count` blank entries ahead of the given skills, so the length of the list can be set
  // exactly.
  const inventory = (count: number, ...skills: object[]) =>
    toBinary(SkillInventorySchema, create(SkillInventorySchema, { skills: [...Array(count).fill({}), ...skills] }))
  const read = (bytes: Uint8Array) => clientOver(bytes).client.readInstalled(skill, signal)

  // 199 blanks and the copy make 200 entries: a list of that length is fine as long as the copy is
  // in it.
  expect(await read(inventory(199, copy))).toEqual({ skillId: id(2), skillVersionId: id(3), available: false })
  expect(await read(inventory(198, { ...copy, installed: false }))).toBeUndefined()
  // Also 200 entries, but without the copy. That must be an error rather than "not installed",
  // whereas the 199 entries above gave a plain `undefined`.
  await expect(read(inventory(200))).rejects.toThrow('incomplete skill inventory')
  await expect(read(inventory(0, copy, copy))).rejects.toThrow('ambiguous installed skill')

  // Long lists don't fit into an ordinary answer.
  const { client, seen } = clientOver(inventory(0))
  await client.readInstalled(skill, signal)
  // 2,097,152 bytes, 32 times what `decodeSkillImportReply` lets through.
  expect(seen[0]?.maxBytes).toBe(2 * 1024 * 1024)
})
