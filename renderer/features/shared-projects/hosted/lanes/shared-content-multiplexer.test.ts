/*
 * Checks how one lane is divided among services: replies reach the channel of their kind, a
 * channel has one owner and one reader, and a bad record ends them all. A scripted pipe takes the
 * lane's place, so a test delivers the home's records by hand and looks at what was sent.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { type HostedContentRecord, HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { ScriptedPipe } from '../session/record-pipe.fixture.ts'
import { SharedContentMultiplexer } from './shared-content-multiplexer.ts'

type Body = HostedContentRecord['body']

const record = (body: Body) =>
  toBinary(HostedContentRecordSchema, create(HostedContentRecordSchema, { schemaVersion: 1, body }))
const productReply = (...value: number[]) => record({ case: 'productReply', value: new Uint8Array(value) })

function open() {
  const lane = new ScriptedPipe()
  return { lane, content: new SharedContentMultiplexer(lane, hostedProjectCodec) }
}

test('each service sends and receives its own kind of record', async () => {
  const { lane, content } = open()
  const product = content.channel('product')
  const workspace = content.channel('workspace')
  // Comes first but is read last: it waits in the workspace buffer without holding up the product
  // replies behind it.
  lane.deliver(record({ case: 'workspaceReply', value: new Uint8Array([1]) }))
  lane.deliver(productReply(2))
  lane.deliver(productReply(3))
  expect([await product.receiveRecord(), await product.receiveRecord(), await workspace.receiveRecord()]).toEqual(
    [2, 3, 1].map((byte) => new Uint8Array([byte])),
  )

  lane.isFull = true
  // A full lane answers false and nothing is kept for later, so the caller has to offer the same
  // bytes again.
  expect(workspace.trySendRecord(new Uint8Array([4]))).toBe(false)
  lane.isFull = false
  expect(workspace.trySendRecord(new Uint8Array([4]))).toBe(true)
  expect(decodeReply(HostedContentRecordSchema, lane.sent[0]!).body).toEqual({
    case: 'workspaceRequest',
    value: new Uint8Array([4]),
  })
})

test('a service has one owner, and its pipe one reader', async () => {
  const { content } = open()
  const files = content.channel('files')
  expect(() => content.channel('files')).toThrow('Shared content channel already has an owner')
  const waiting = files.receiveRecord()
  await expect(files.receiveRecord()).rejects.toThrow('Shared content channel already has a reader')
  // Closing one service's pipe also rejects the reader that waits on another. The refused second
  // reader had left the first one waiting.
  content.channel('product').close()
  await expect(waiting).rejects.toThrow('Shared content connection closed')
  expect(() => files.trySendRecord(new Uint8Array([1]))).toThrow('Shared content connection closed')
})

// Each row holds the expected reason and the records that cause it. In the last one nobody reads,
// so 64 replies fill the buffer and the 65th breaks it.
test.each<[string, string, Uint8Array[]]>([
  ['a request', 'Invalid shared content direction', [record({ case: 'productRequest', value: new Uint8Array([1]) })]],
  ['nothing', 'Invalid shared content direction', [record({ case: undefined })]],
  [
    'an answer that nobody waits for',
    'Shared reply has no channel owner',
    [record({ case: 'workspaceReply', value: new Uint8Array([1]) })],
  ],
  ['more than is read', 'Shared content receiver is too slow', Array.from({ length: 65 }, () => productReply(1))],
])('%s from the home closes everything', async (_name, reason, records) => {
  const { lane, content } = open()
  const product = content.channel('product')
  for (const each of records) lane.deliver(each)
  await content.stopped
  // Asks only after the end, so it gets the stored reason and none of the replies that had been
  // buffered.
  await expect(product.receiveRecord()).rejects.toThrow(reason)
  expect(lane.isClosed).toBe(true)
})
