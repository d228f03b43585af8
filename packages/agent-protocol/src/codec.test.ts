import { create, fromBinary, toBinary, type DescFile } from '@bufbuild/protobuf'
import { ChannelAccountIdSchema } from '@quillstead/agent-protocol/channel_common'
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import { LedgerCursorSchema, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { file_quillstead_agent_v1_file_query as fileQuery } from '@quillstead/agent-protocol/file_query'
import { file_quillstead_agent_v1_records as records } from '@quillstead/agent-protocol/records'
import { file_quillstead_agent_v1_runtime as runtime } from '@quillstead/agent-protocol/runtime'
import { expect, it, test } from 'vitest'

it('keeps unknown fields, and drops them in strict decoding', () => {
  // Home epoch 1, then a field 127 that no schema has.
  const bytes = Uint8Array.from([0x10, 0x01, 0xf8, 0x07, 0x01])
  expect(toBinary(LedgerCursorSchema, fromBinary(LedgerCursorSchema, bytes))).toEqual(bytes)
  expect(toBinary(LedgerCursorSchema, decodeStrict(LedgerCursorSchema, bytes))).toEqual(bytes.subarray(0, 2))
})

it('compares messages by their encodings', () => {
  const scope = (workspace: string) =>
    create(ProjectWorkspaceScopeSchema, { projectId: { value: 'p' }, workspaceId: { value: workspace } })
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('abc'))).toBe(true)
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('abd'))).toBe(false)
  expect(sameEncoding(ProjectWorkspaceScopeSchema, scope('abc'), scope('ab'))).toBe(false)
})

it('encodes an identifier as its field 1', () => {
  expect(toBinary(ChannelAccountIdSchema, create(ChannelAccountIdSchema, { value: 'a' }))).toEqual(
    Uint8Array.from([0x0a, 0x01, 0x61]),
  )
})

// Peers may address messages by their place in the file: new ones go to the end.
test.each<[DescFile, Record<number, string>]>([
  [
    fileQuery,
    {
      9: 'FileQueryReference',
      15: 'QueryFilesResponse',
      17: 'InspectFileResponse',
      20: 'ReadFileQueryResponse',
      27: 'OpenFileQueryResponse',
    },
  ],
  [records, { 0: 'DomainEvent', 2: 'LedgerRecord' }],
  [
    runtime,
    {
      56: 'GetConversationResponse',
      108: 'ListConversationRecordsResponse',
      121: 'ConversationProjectionSnapshot',
      123: 'GetConversationProjectionResponse',
      124: 'ConversationProjectionWindowCursor',
      126: 'GetConversationProjectionWindowResponse',
    },
  ],
])('keeps the messages of %s in their places', (file, places) => {
  expect(Object.fromEntries(Object.keys(places).map((place) => [place, file.messages[Number(place)]?.name]))).toEqual(
    places,
  )
})
