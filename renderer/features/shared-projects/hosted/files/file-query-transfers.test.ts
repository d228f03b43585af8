/*
 * Runs FileQueryTransfers against a fake channel that serves one fixed text and notes the case of
 * each operation in steps. The tests then compare steps with the expected sequence, which shows
 * how many pieces were asked for before a wrong answer was noticed, and that close follows in
 * success and failure alike.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { sha256 } from '@noble/hashes/sha2.js'
import { HostedFileQueryReplySchema } from '@quillstead/agent-protocol/hosted_file_query'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { digest } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import type { FileQueryResult, FileQueryStep } from './file-query-channel.ts'
import { FileQueryTransfers } from './file-query-transfers.ts'

type Result = NonNullable<MessageInitShape<typeof HostedFileQueryReplySchema>['result']>

const MIB = 1024 * 1024
/**
 * 18 bytes times 5000 make 90,000, which the home below serves as pieces of 32,768, 32,768 and
 * 24,464 bytes: hence three chunkOffset steps for a full read.
 */
const text = new TextEncoder().encode('Once upon a time. '.repeat(5000))

/** A home that has one answer to everything. */
function open(wrong: { opened?: object; chunk?: object } = {}) {
  const steps: string[] = []
  const answer = ({ transferId, operation }: FileQueryStep): Result => {
    const named = { transferId: { value: transferId } }
    // A close is answered with opened too, which does no harm because the reader ignores what
    // comes back for it.
    if (operation.case !== 'chunkOffset') {
      const value = { ...named, byteLength: BigInt(text.length), sha256: { value: sha256(text) }, ...wrong.opened }
      return { case: 'opened', value }
    }
    const offset = Number(operation.value)
    const content = text.slice(offset, offset + 32_768)
    return { case: 'chunk', value: { ...named, offset: operation.value, content, ...wrong.chunk } }
  }
  const transfers = new FileQueryTransfers({
    channel: {
      async request(step) {
        // Noted before anything is awaited, so the close is already in steps when the read
        // settles.
        steps.push(step.operation.case!)
        return create(HostedFileQueryReplySchema, { result: answer(step) }).result as FileQueryResult
      },
    },
    codec: hostedProjectCodec,
    ensureCurrent: () => {},
  })
  return { transfers, steps }
}

test('an answer is read in pieces, and closed', async () => {
  const { transfers, steps } = open()
  expect(await transfers.read({ case: 'list', value: {} })).toEqual(text)
  expect(steps).toEqual(['list', 'chunkOffset', 'chunkOffset', 'chunkOffset', 'close'])
})

// The number is how many pieces are asked for before the query ends: none when the opening answer
// is wrong, one when the first piece is.
test.each<[string, Parameters<typeof open>[0], number]>([
  ['an answer that is too large', { opened: { byteLength: BigInt(2 * MIB + 1) } }, 0],
  ['another transfer', { opened: { transferId: { value: '' } } }, 0],
  ['a piece that is too large', { chunk: { content: new Uint8Array(32_769) } }, 1],
  ['an empty piece', { chunk: { content: new Uint8Array() } }, 1],
  ['a piece from elsewhere', { chunk: { offset: 1n } }, 1],
])('%s ends the query, which is closed all the same', async (_name, wrong, pieces) => {
  const { transfers, steps } = open(wrong)
  await expect(transfers.read({ case: 'list', value: {} })).rejects.toThrow('File query response')
  expect(steps).toEqual(['list', ...Array(pieces).fill('chunkOffset'), 'close'])
})

test('a content must be the one that was asked for', async () => {
  const { transfers, steps } = open()
  // The length is right and the digest alone differs, so the refusal comes from the opening answer
  // and no piece is fetched.
  const expected = { byteLength: text.length, sha256: digest(1).value }
  await expect(transfers.read({ case: 'content', value: {} }, undefined, expected)).rejects.toThrow()
  expect(steps).toEqual(['content', 'close'])
})
