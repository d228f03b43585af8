/*
 * Tests SharedProjectHistory against a scripted home that keeps its open transfers in a map and
 * serves them in small pieces. A test opens a conversation, changes the home's sequence or makes
 * it answer wrongly, and then looks at three things: what the caller gets, which questions reached
 * the home, and which transfers are still open. Wrong snapshots end the whole history, whereas
 * failed downloads of a content end only themselves.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { sha256 } from '@noble/hashes/sha2.js'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type { HostedSnapshotSchema } from '@quillstead/agent-protocol/hosted_product_read'
import type { HostedTransferChunkSchema } from '@quillstead/agent-protocol/hosted_product_transfer'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { ConversationProjectionSnapshotSchema } from '@quillstead/agent-protocol/runtime'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import type { ByteSink } from '../ports.ts'
import { type ScriptedAnswer, scriptedHome } from '../lanes/product-requests.fixture.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { type SharedConversationRead, SharedProjectHistory } from './shared-project-history.ts'

type Fields<Message> = Exclude<Message, { $typeName: string }>
/**
 * Fields laid over an otherwise correct answer, each replacing the whole field of that name.
 */
interface Wrong {
  snapshot?: Fields<MessageInitShape<typeof HostedSnapshotSchema>>
  chunk?: Fields<MessageInitShape<typeof HostedTransferChunkSchema>>
}

const CONVERSATION = id(30)
/**
 * Small enough that even the note takes several reads: its 440 bytes come as four pieces of 100
 * and one of 40.
 */
const PIECE_BYTES = 100
const note = new TextEncoder().encode('What the agent wrote. '.repeat(20))
const noteRef = {
  contentId: id(31),
  mediaType: 'text/plain',
  byteLength: BigInt(note.length),
  sha256: { value: sha256(note) },
}

/**
 * The snapshot id follows from the sequence, so an image at 6 has another id than one at 5, while
 * the same sequence yields the same image again.
 */
function imageAt(seq: bigint): { image: Uint8Array; checksum: { value: Uint8Array } } {
  const fields = {
    schemaVersion: 'quillstead.conversation-projection-snapshot.v3',
    snapshotId: id(Number(seq)),
    tenantId: SAMPLE_SCOPE.resourceTenantId,
    conversationId: CONVERSATION,
    homeEpoch: 1n,
    throughConversationSeq: seq,
    contentManifest: [noteRef],
    createdAt: { seconds: 1_700_000_000n },
  }
  const encode = (checksum?: { value: Uint8Array }) =>
    toBinary(
      ConversationProjectionSnapshotSchema,
      create(ConversationProjectionSnapshotSchema, { ...fields, checksum }),
    )
  // The checksum covers the encoding without the checksum field; only then is the image encoded
  // once more with it.
  const checksum = { value: sha256(encode()) }
  return { image: encode(checksum), checksum }
}

/** A home with one conversation, which can be made to answer wrongly. */
function openHistory() {
  // Read anew at each question, so a test can change these between two calls. The sequence decides
  // which image the next openSnapshot gives.
  const home = { seq: 5n, wrong: {} as Wrong, isForgetful: false }
  // By transfer id: bytes is what gets served, which may be a delta, and image is the full
  // snapshot that a later delta can build on. A size above what a test expects means that
  // something wasn't closed.
  const open = new Map<string, { bytes: Uint8Array; image: Uint8Array }>()

  const { requests, asked, kinds } = scriptedHome((operation): ScriptedAnswer => {
    switch (operation.case) {
      case 'openSnapshot': {
        const { transferId, baseTransferId } = operation.value
        const base = open.get(baseTransferId?.value ?? '')
        // Only questions that name a base are refused, so asking again for the whole snapshot
        // succeeds.
        if (baseTransferId && home.isForgetful) throw new SharedProjectError(FAILURE.closed)
        const { image, checksum } = imageAt(home.seq)
        const bytes = base ? hostedProjectCodec.makeHostedProductDelta(base.image, image) : image
        // Keeps the full image even when a delta is served, so that this transfer can be the base
        // of the next one.
        open.set(transferId!.value, { bytes, image })
        // Length and digest in here describe the delta, while those of the snapshot below describe
        // the full image that it leads to.
        const delta = base && {
          baseEncodedDigest: { value: sha256(base.image) },
          byteLength: BigInt(bytes.length),
          encodedDigest: { value: sha256(bytes) },
        }
        const value = {
          transferId,
          cursor: { conversationId: CONVERSATION, homeEpoch: 1n, afterConversationSeq: home.seq },
          contextRevision: 1n,
          byteLength: BigInt(image.length),
          encodedDigest: { value: sha256(image) },
          snapshotId: id(Number(home.seq)),
          snapshotChecksum: checksum,
          delta,
          ...home.wrong.snapshot,
        }
        return { case: 'snapshot', value }
      }
      case 'openContent': {
        const { transferId, content } = operation.value
        open.set(transferId!.value, { bytes: note, image: note })
        return { case: 'content', value: { transferId, content } }
      }
      case 'read': {
        const { transferId, offset } = operation.value
        const { bytes } = open.get(transferId!.value)!
        const content = bytes.slice(Number(offset), Number(offset) + PIECE_BYTES)
        // The length is that of everything in the transfer, not of this piece.
        const value = { transferId, offset, byteLength: BigInt(bytes.length), content, ...home.wrong.chunk }
        return { case: 'chunk', value }
      }
      default: {
        // The cast takes whatever is left to be a close, the only other operation these tests
        // count on.
        const { transferId } = (operation as Extract<typeof operation, { case: 'close' }>).value
        open.delete(transferId!.value)
        return { case: 'closed', value: { transferId } }
      }
    }
  })

  const onClose = vi.fn<(reason: Error) => void>()
  const binding = decodeReply(WorkspaceHomeBindingSchema, sampleBinding())
  const history = new SharedProjectHistory({
    requests,
    codec: hostedProjectCodec,
    binding,
    ensureCurrent: () => {},
    onClose,
  })
  return { home, history, open, asked, kinds, onClose, read: () => history.openConversation(CONVERSATION.value) }
}

const noteOf = ({ snapshot }: SharedConversationRead) => snapshot.content_manifest[0]!

test('a conversation that has grown comes as what is new, and what nobody looks at is closed', async () => {
  const { home, history, open, read, kinds } = openHistory()
  const first = await read()
  home.seq = 6n
  const second = await history.refreshConversation(first)
  // The sequence is still 6 here, so this refresh finds nothing new and must work all the same.
  const third = await history.refreshConversation(second)
  expect([first, second, third].map(({ snapshot }) => snapshot.through_conversation_seq)).toEqual(['5', '6', '6'])
  expect(await history.readContent(third, noteOf(third))).toEqual(note)

  // The copy is a hold of its own on what the third read has open. Once the three are closed, that
  // one transfer remains for the copy, yet the third handle itself no longer reads.
  const copy = history.retainConversation(third)
  for (const each of [first, second, third]) each.close()
  await vi.waitFor(() => expect(open.size).toBe(1))
  expect(await history.readContent(copy, noteOf(copy))).toEqual(note)
  await expect(history.readContent(third, noteOf(third))).rejects.toMatchObject({ code: FAILURE.closed })
  copy.close()
  await vi.waitFor(() => expect(open.size).toBe(0))
  // One for each of the three reads: had a refresh failed with its base and started over, there
  // would be more.
  expect(kinds().filter((kind) => kind === 'openSnapshot')).toHaveLength(3)
})

test('without its base at the home, a conversation comes whole', async () => {
  const { home, history, read } = openHistory()
  const first = await read()
  // The home now refuses the base, so sequence 6 can only be reached by asking again without one.
  home.isForgetful = true
  home.seq = 6n
  expect((await history.refreshConversation(first)).snapshot.through_conversation_seq).toBe('6')
})

test('sixteen reads at once are enough', async () => {
  const { read, asked } = openHistory()
  const reads = await Promise.all(Array.from({ length: 16 }, read))
  // The seventeenth read has to fail before it asks the home anything, so this count mustn't grow.
  // Closing one of the sixteen makes room again at once.
  const count = asked.length
  await expect(read()).rejects.toMatchObject({ code: FAILURE.tooMuch })
  expect(asked).toHaveLength(count)
  reads[0]!.close()
  await read()
})

/**
 * The same cursor that the home gives at sequence 5, so that each case below departs from it in
 * one field only.
 */
const cursor = { conversationId: CONVERSATION, homeEpoch: 1n, afterConversationSeq: 5n }

// Each case pairs the expected message with the fields that provoke it. The first read is still
// correct and serves as the base: a cursor at 4 is a step back from its 5, and the digest of the
// note isn't that of its image.
test.each<[string, Wrong]>([
  ['Expected original shared snapshot', { snapshot: { transferId: id(9) } }],
  ['Shared snapshot authority changed', { snapshot: { cursor: { ...cursor, homeEpoch: 2n } } }],
  ['Shared snapshot authority changed', { snapshot: { contextRevision: 2n } }],
  ['Shared projection cursor regressed', { snapshot: { cursor: { ...cursor, afterConversationSeq: 4n } } }],
  ['Shared projection delta uses another base', { snapshot: { delta: { baseEncodedDigest: noteRef.sha256 } } }],
  ['Shared snapshot identity does not match its transfer', { snapshot: { snapshotId: id(9) } }],
  ['Shared content chunk is not contiguous', { chunk: { content: new Uint8Array() } }],
  ['Shared content chunk is not contiguous', { chunk: { offset: 1n } }],
])('%s: then nothing that the home says counts any more', async (defect, wrong) => {
  const { home, history, read, onClose } = openHistory()
  const first = await read()
  home.wrong = wrong
  await expect(history.refreshConversation(first)).rejects.toThrow(defect)
  expect(onClose).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ message: defect, code: FAILURE.invalid }))
  // The error is remembered. A new read has no base to fall behind, so in the case of the
  // regressed cursor the message can only come from the earlier failure.
  await expect(read()).rejects.toThrow(defect)
})

test('a content that is refused or comes damaged leaves nothing behind', async () => {
  const { home, history, open, read, onClose } = openHistory()
  const conversation = await read()
  const sink = { write: vi.fn(async () => {}), commit: vi.fn(async () => {}), abort: vi.fn(async () => {}) }
  const download = (changes: object = {}, to: ByteSink = sink, signal?: AbortSignal) =>
    history.downloadContent(conversation, { ...noteOf(conversation), ...changes }, to, signal)

  await expect(download({ media_type: 'text/html' })).rejects.toMatchObject({ code: FAILURE.notAllowed })
  // Every piece is now 100 bytes long, the last one too, so the fifth brings the total to 500
  // where 440 were declared.
  home.wrong = { chunk: { content: new Uint8Array(PIECE_BYTES).fill(1) } }
  await expect(download()).rejects.toThrow('longer than declared')
  home.wrong = {}
  const leaving = new AbortController()
  // Leaves during the first write, and shares the abort of sink, so this failure is counted there
  // as well.
  const leave = { ...sink, write: async () => leaving.abort(new Error('left')) }
  await expect(download({}, leave, leaving.signal)).rejects.toThrow('left')
  // One abort for each of the three failures, including the refused media type, where nothing had
  // been written.
  expect([sink.commit.mock.calls.length, sink.abort.mock.calls.length]).toEqual([0, 3])

  // The signal is already aborted and now the clean-up fails too, so both errors have to reach the
  // caller. This sink has its own abort, which leaves the count of the shared one at three.
  const stuck = { ...leave, abort: () => Promise.reject(new Error('The disk is gone')) }
  await expect(download({}, stuck, leaving.signal)).rejects.toBeInstanceOf(AggregateError)
  await download()
  expect(sink.commit).toHaveBeenCalledOnce()
  const closed = history.retainConversation(conversation)
  closed.close()
  await expect(history.downloadContent(closed, noteOf(closed), sink)).rejects.toMatchObject({ code: FAILURE.closed })
  // The fourth abort comes from the closed handle: a sink that was handed over is aborted even if
  // the download can't begin.
  expect(sink.abort).toHaveBeenCalledTimes(4)
  // What remains is the conversation's own snapshot; the transfers of the contents are gone,
  // whether they failed or not.
  expect(open.size).toBe(1)
  expect(onClose).not.toHaveBeenCalled()
})
