/*
 * These tests pin down the codec at the level of bytes. They cover what happens to unknown fields,
 * when two messages count as equal, and how an identifier is laid out on the wire.
 */
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { ChannelAccountIdSchema } from '@quillstead/agent-protocol/channel_common'
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import { LedgerCursorSchema, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { expect, it } from 'vitest'

it('keeps unknown fields, and drops them in strict decoding', () => {
  // Home epoch 1, then a field 127 that no schema has.
  const bytes = Uint8Array.from([0x10, 0x01, 0xf8, 0x07, 0x01])
  expect(toBinary(LedgerCursorSchema, fromBinary(LedgerCursorSchema, bytes))).toEqual(bytes)
  // Field 2 takes the bytes 0x10 0x01, and the tag 0xf8 0x07 is 127 * 8 with wire type 0, so
  // strict decoding leaves just the first two bytes.
  expect(toBinary(LedgerCursorSchema, decodeStrict(LedgerCursorSchema, bytes))).toEqual(bytes.subarray(0, 2))
})

it('compares messages by their encodings', () => {
  const scope = (workspace: string) =>
    create(ProjectWorkspaceScopeSchema, { projectId: { value: 'p' }, workspaceId: { value: workspace } })
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('abc'))).toBe(true)
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('abd'))).toBe(false)
  // Encodings of unequal length have to differ too, even where one text begins with the other.
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('ab'))).toBe(false)
})

it('encodes an identifier as its field 1', () => {
  expect(toBinary(ChannelAccountIdSchema, create(ChannelAccountIdSchema, { value: 'a' }))).toEqual(
    Uint8Array.from([0x0a, 0x01, 0x61]),
  )
})
