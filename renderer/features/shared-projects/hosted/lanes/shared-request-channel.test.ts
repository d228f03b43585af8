/*
 * Runs the request channel over a scripted pipe, with JSON in place of the real messages, so a
 * test can read what was sent and answer it by its place in the sending order. Timers are faked,
 * so deadlines and the pauses before a full pipe is tried again take no real time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ScriptedPipe } from '../session/record-pipe.fixture.ts'
import { type RequestWire, SharedRequestChannel } from './shared-request-channel.ts'

interface Reply {
  text: string
  isFailure?: boolean
}

const text = new TextDecoder()
const bytes = (value: unknown) => new TextEncoder().encode(JSON.stringify(value))
const read = (record: Uint8Array): { id: string; operation: string } => JSON.parse(text.decode(record))

function open({ detachedReadCancellation = false, check = () => {} }: Partial<RequestWire<string, Reply>> = {}) {
  const pipe = new ScriptedPipe()
  const channel = new SharedRequestChannel<string, Reply, Reply>(pipe, {
    encode: (id, operation) => bytes({ id, operation }),
    check,
    decode: (record) => JSON.parse(text.decode(record)),
    failure: (reply) => (reply.isFailure ? new Error(reply.text) : undefined),
    capacity: () => new Error('full'),
    detachedReadCancellation,
  })
  // `index` counts the records sent, not the questions asked, so a question that is still queued
  // can't be answered.
  const answer = (index: number, result: Reply = { text: `reply ${index}` }) =>
    pipe.deliver(bytes({ id: read(pipe.sent[index]!).id, result }))
  // Turns a rejection into its message, so results and failures compare as strings and a closed
  // channel leaves no rejection unhandled.
  const settled = async (request: Promise<Reply>) =>
    request.then(
      (reply) => reply.text,
      (error: Error) => error.message,
    )
  return {
    pipe,
    channel,
    answer,
    ask: (operation: string, options = {}) => settled(channel.request(operation, options)),
  }
}

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('answers find their questions in any order, and a failure ends its own question alone', async () => {
  const { ask, answer, channel } = open()
  // While the pipe has room, a record is sent before `ask` returns, so its answer can be delivered
  // right away.
  const asked = [ask('a'), ask('b'), ask('c')]
  answer(2)
  answer(0, { text: 'no', isFailure: true })
  answer(1)
  expect(await Promise.all(asked)).toEqual(['no', 'reply 1', 'reply 2'])
  const later = ask('d')
  answer(3)
  expect(await later).toBe('reply 3')
  channel.close()
  expect(await ask('e')).toBe('Shared connection closed')
})

test('eight questions are under way at once, and 32 may wait', async () => {
  const { ask, answer, pipe } = open()
  // The 32 include those already sent: eight under way and 24 in the queue.
  const asked = Array.from({ length: 32 }, (_, index) => ask(String(index)))
  expect(await ask('one too many')).toBe('full')
  expect(pipe.sent).toHaveLength(8)
  // One answer frees one of the eight places, so the ninth question, `8`, goes out.
  answer(5)
  expect(await asked[5]).toBe('reply 5')
  expect(pipe.sent.map((record) => read(record).operation)).toEqual(['0', '1', '2', '3', '4', '5', '6', '7', '8'])
})

test('too much at once is refused, and so is a deadline that is none', async () => {
  const { ask, pipe } = open()
  // The text alone has 49,152 bytes; the identifier and the JSON around it push the record over
  // the limit.
  expect(await ask('x'.repeat(48 * 1024))).toBe('full')
  // Each record has 48,188 bytes. After 21 of them 1,011,948 of the 1,048,576 bytes are taken, so
  // another finds no room although fewer than 32 requests are pending.
  for (let index = 0; index < 22; index++) void ask('x'.repeat(47 * 1024))
  expect(await ask('x'.repeat(47 * 1024))).toBe('full')
  // An empty question still fits into the rest, so what is refused here is the deadline: below 1,
  // above 900,000 or not whole.
  for (const timeoutMs of [0, 900_001, 1.5]) {
    expect(await ask('', { timeoutMs })).toBe('Invalid shared request deadline')
  }
  expect(pipe.isClosed).toBe(false)
})

test('a full pipe gets the same record again', async () => {
  const { ask, answer, pipe } = open()
  pipe.isFull = true
  const asked = ask('a')
  // Five pauses of 10 ms pass while the request stays at the head of the queue; the try after the
  // next pause sends it.
  await vi.advanceTimersByTimeAsync(50)
  pipe.isFull = false
  await vi.advanceTimersByTimeAsync(10)
  answer(0)
  expect(await asked).toBe('reply 0')
})

test.each<[string, string, (home: ReturnType<typeof open>) => void]>([
  ['a second answer', 'Shared reply does not belong to a pending request', ({ answer }) => (answer(0), answer(0))],
  ['an empty record', 'Invalid shared reply size', ({ pipe }) => pipe.deliver(new Uint8Array())],
  ['a record that is too large', 'Invalid shared reply size', ({ pipe }) => pipe.deliver(new Uint8Array(49_153))],
  ['a broken pipe', 'gone', ({ pipe }) => pipe.fail(new Error('gone'))],
  ['a deadline', 'Shared request timed out', () => vi.advanceTimersByTime(30_000)],
])('%s closes the channel', async (_name, reason, breakIt) => {
  const home = open()
  const asked = [home.ask('a'), home.ask('b')]
  breakIt(home)
  await home.channel.stopped
  // Looks at `b`, because `a` has had its answer in the first case. The later `c` gets the same
  // stored reason.
  expect(await asked[1]).toBe(reason)
  expect(await home.ask('c')).toBe(reason)
  expect(home.pipe.isClosed).toBe(true)
})

test('giving up closes the channel, unless its answers can be dropped', async () => {
  const { ask, channel } = open()
  const abort = new AbortController()
  // Only `b` has a signal, yet `a` fails with it, and both get the channel's own message.
  const asked = [ask('a'), ask('b', { signal: abort.signal })]
  abort.abort()
  expect(await Promise.all(asked)).toEqual(Array(2).fill('Shared request cancelled'))
  await channel.stopped
})

test('where answers can be dropped, giving up ends that question alone', async () => {
  const { ask, answer, pipe } = open({ detachedReadCancellation: true })
  const sent = new AbortController()
  const queued = new AbortController()
  // These eight take all the places under way, so the next two questions have to wait.
  const asked = [ask('sent', { signal: sent.signal }), ...Array.from({ length: 7 }, () => ask('other'))]
  const waiting = ask('queued', { signal: queued.signal })
  const last = ask('last')
  // The sent question keeps its place until the home answers, while the queued one is taken out
  // and never sent.
  sent.abort(new Error('left'))
  queued.abort(new Error('left too'))
  expect(await asked[0]).toBe('left')
  expect(await waiting).toBe('left too')

  // The late answer is dropped without an error but frees a place, so the ninth record is `last`.
  answer(0)
  await vi.waitFor(() => expect(pipe.sent).toHaveLength(9))
  expect(read(pipe.sent[8]!).operation).toBe('last')
  answer(8)
  expect(await last).toBe('reply 8')
  expect(pipe.isClosed).toBe(false)
})
