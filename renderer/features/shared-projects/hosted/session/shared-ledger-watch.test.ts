/*
 * Plays the home at the other end of a scripted pipe, and moves fake timers instead of waiting. A
 * watch first gets its handshake answered by the pipe, then the tests deliver change records by
 * hand and step over the gathering time to see what was told. The failing cases check the reason
 * and that the lane was closed.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { id } from '@quillstead/project-codec/records.fixture'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ScriptedPipe } from './record-pipe.fixture.ts'
import { watchSharedLedger } from './shared-ledger-watch.ts'

const answerWith = (kind: 'watching' | 'closed') => (record: Uint8Array) => {
  // The reply has to carry the identifier of the request, which the watch makes up at random, so
  // it is read from the record.
  const { requestId } = decodeReply(HostedProductRequestSchema, record)
  const reply = create(HostedProductReplySchema, { requestId, result: { case: kind, value: {} } })
  return toBinary(HostedProductReplySchema, reply)
}

function watch(lane: ScriptedPipe) {
  const onChange = vi.fn<(conversationId?: string) => void>()
  const onFailure = vi.fn<(reason: Error) => void>()
  return { onChange, onFailure, agreed: watchSharedLedger(lane, hostedProjectCodec, onChange, onFailure) }
}

/** The home names no conversation by an empty identifier. */
const changed = (number?: number) => {
  const conversationId = number === undefined ? { value: '' } : id(number)
  return toBinary(HostedProductChangedSchema, create(HostedProductChangedSchema, { conversationId }))
}

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('a burst of changes is told once for each conversation', async () => {
  const lane = new ScriptedPipe(answerWith('watching'))
  const { onChange, agreed } = watch(lane)
  await agreed
  // Sends one burst and steps over its 100 ms. The calls are cleared first, so that the result
  // holds this burst alone.
  const tell = async (...numbers: (number | undefined)[]) => {
    onChange.mockClear()
    for (const number of numbers) lane.deliver(changed(number))
    await vi.advanceTimersByTimeAsync(100)
    return onChange.mock.calls.flat()
  }
  expect(await tell(1, 2, 1)).toEqual([id(1).value, id(2).value])
  // The nameless change stands for all: it wipes out 1, and 2 adds nothing to it.
  expect(await tell(1, undefined, 2)).toEqual([undefined])
  // 1024 names still fit. The 1025th turns the burst into one call without a name.
  expect(await tell(...Array.from({ length: 1025 }, (_, index) => index))).toEqual([undefined])
  expect(await tell(3)).toEqual([id(3).value])
})

test('whoever hears of a change and fails ends the watch, and so does what is no change', async () => {
  // The first record passes the checks and fails in the listener, the second fails before it gets
  // there.
  for (const record of [changed(1), new Uint8Array([1, 2, 3])]) {
    const lane = new ScriptedPipe(answerWith('watching'))
    const { onChange, onFailure, agreed } = watch(lane)
    await agreed
    onChange.mockImplementation(() => {
      throw new Error('The screen is gone')
    })
    lane.deliver(record)
    await vi.advanceTimersByTimeAsync(100)
    expect(onFailure).toHaveBeenCalledOnce()
    expect(lane.isClosed).toBe(true)
  }
})

test('a home that refuses to tell, or says nothing, has no watch', async () => {
  await expect(watch(new ScriptedPipe(answerWith('closed'))).agreed).rejects.toThrow('did not accept')
  // A full pipe keeps the watch trying to send, an empty one keeps it waiting for the reply. The
  // same timeout ends both.
  for (const isFull of [true, false]) {
    const silent = new ScriptedPipe()
    silent.isFull = isFull
    // The expectation is attached before the clock moves, so that the rejection finds a handler
    // when it comes.
    const refused = expect(watch(silent).agreed).rejects.toThrow('Shared watch handshake timed out')
    await vi.advanceTimersByTimeAsync(30_000)
    await refused
    expect(silent.isClosed).toBe(true)
  }
})
