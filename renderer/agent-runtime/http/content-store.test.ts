/*
 * Tests how contents are read through a whole client, and the batch planner, the worker pool and
 * the cache on their own. The fake edge answers each content with its own id as the text, so a
 * reference made from a text passes the digest test without any stored data. Most of the client
 * tests count the requests in `seen`: a number that doesn't grow shows that the cache, a shared
 * read or a text just sent has served the reader.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { afterEach, expect, test, vi } from 'vitest'
import { aService, CONVERSATION, type SeenRequest, TENANT } from './cloud-service.fixture.ts'
import { planContentBatches, runWithConcurrency } from './content-batches.ts'
import { ContentCache } from './content-cache.ts'

// Runs after a failed test too, so that a faked clock can't reach the next one.
afterEach(() => void vi.useRealTimers())

const encoder = new TextEncoder()

/**
 * The text doubles as the id, so for single reads it must be made of word characters, which is all
 * that `answer` finds in the address.
 */
async function referenceTo(text: string, media_type = 'text/plain;charset=utf-8'): Promise<ContentRef> {
  const bytes = encoder.encode(text)
  return { content_id: text, media_type, byte_length: String(bytes.length), sha256: await sha256Hex(bytes) }
}

/** Contents are named by their texts. */
function answer({ asked, body }: SeenRequest): Response {
  // From `…/content/hello?media_type=…` this takes `hello`.
  if (!asked.endsWith('content:batch')) return new Response(/content\/(\w+)\?/.exec(asked)![1])
  return batchOf((body as { items: ContentRef[] }).items.map(({ content_id }) => content_id))
}

/**
 * Lays out a batch reply as `readContentBatch` takes it: eight bytes of length, then the content,
 * for one text after the other. `tail` adds bytes that belong to none.
 */
function batchOf(texts: string[], tail = ''): Response {
  const frame = texts.flatMap((text) => {
    const bytes = encoder.encode(text)
    return [new Uint8Array(new BigUint64Array([BigInt(bytes.length)]).buffer), bytes]
  })
  return new Response(new Blob([...frame, tail]))
}

test('readers of one content share the request, each with what entitles them, and later ones need none', async () => {
  // Holds back every answer until all reads have begun. Otherwise an early one could fill the
  // cache, and no request would need sharing.
  const opened = Promise.withResolvers<void>()
  const { client, seen } = aService((request) => opened.promise.then(() => answer(request)))
  const content = await referenceTo('hello')
  const authority = { kind: 'projection_snapshot', snapshot_id: 's' } as const
  const over = new AbortController()
  const left = client.readContent(content, over.signal, CONVERSATION)
  const reads = [
    client.readContent(content, undefined, CONVERSATION),
    client.readContent(content, undefined, CONVERSATION, authority),
  ]
  // Three reads make two requests: the two without an authority share one, the third has its own.
  await vi.waitFor(() => expect(seen).toHaveLength(2))
  // Ends only this caller's wait. The shared request goes on for the first of `reads`.
  over.abort(new Error('enough'))
  await expect(left).rejects.toThrow('enough')
  opened.resolve()
  expect(await Promise.all(reads)).toEqual([encoder.encode('hello'), encoder.encode('hello')])
  // Served from the cache, whichever authority the content was read with before.
  await client.readContent(content, undefined, CONVERSATION)
  expect(seen).toHaveLength(2)
  expect(seen[1]!.asked).toMatch(/&authority_snapshot_id=s$/)
})

test('a text that was just sent needn’t be read, once', async () => {
  // Only the date is faked; real timers go on, so nothing that waits on them hangs.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { client, seen } = aService(answer)
  const submit = (text: string) =>
    client.submitMessage(CONVERSATION, { message_id: text, content: { kind: 'text', text } } as never, 'key')
  await submit('hello')
  // The media type differs from that of the sent text, so this read goes to the edge and leaves
  // the remembered text for the next one.
  await client.readContent(await referenceTo('hello', 'text/plain'), undefined, CONVERSATION)
  expect(seen).toHaveLength(1)
  expect(await client.readContent(await referenceTo('hello'), undefined, CONVERSATION)).toEqual(encoder.encode('hello'))
  expect(seen).toHaveLength(1)

  await submit('later')
  // One millisecond past five minutes after the submission, the text is no longer taken from
  // memory.
  vi.setSystemTime(Date.now() + 300_001)
  await client.readContent(await referenceTo('later'), undefined, CONVERSATION)
  expect(seen).toHaveLength(2)
})

test('many contents come at once, and whoever wants one of them waits for it', async () => {
  const { client, seen, warnings } = aService(answer)
  // The second `a` finds the first already under way, so the batch below asks for it once.
  const contents = await Promise.all(['a', 'b', 'a', 'c'].map((text) => referenceTo(text)))
  const warmed = client.warmContent(contents, CONVERSATION)
  await vi.waitFor(() => expect(seen).toHaveLength(1))
  expect(await client.readContent(contents[1]!, undefined, CONVERSATION)).toEqual(encoder.encode('b'))
  await warmed
  expect(seen).toMatchObject([{ body: { items: ['a', 'b', 'c'].map((content_id) => ({ content_id })) } }])
  expect(warnings).toEqual([])
})

// The last column counts the batch requests of a later warming: none after a 405, one after a
// faulty frame. `x` is as long as `b`, so only its digest gives it away.
test.each<[string, () => Response, number]>([
  ['doesn’t know them', () => new Response('{}', { status: 405 }), 0],
  ['sends other bytes', () => batchOf(['a', 'x']), 1],
  ['sends too few', () => batchOf(['a']), 1],
  ['sends too many', () => batchOf(['a', 'b'], '!'), 1],
])('reads one by one where the service %s', async (_, batch, laterBatches) => {
  const cloud = aService((request) => (request.asked.startsWith('POST') ? batch() : answer(request)))
  const contents = await Promise.all(['a', 'b'].map((text) => referenceTo(text)))
  await cloud.client.warmContent(contents, CONVERSATION)
  // `a` was intact in each faulty frame, yet it is read again: a frame counts as a whole or not at
  // all.
  expect(cloud.seen.map(({ asked }) => asked.split(' ')[0])).toEqual(['POST', 'GET', 'GET'])
  expect(cloud.warnings).toHaveLength(1)
  // Emptied in place, because the fixture goes on writing to this same array.
  cloud.seen.length = 0
  await cloud.client.warmContent([await referenceTo('c')], CONVERSATION)
  expect(cloud.seen.filter(({ asked }) => asked.startsWith('POST'))).toHaveLength(laterBatches)
})

test('what was asked for before a recovery counts no more, but a renewed ticket does no harm', async () => {
  const replies: PromiseWithResolvers<Response>[] = []
  const cloud = aService(() => {
    const reply = Promise.withResolvers<Response>()
    replies.push(reply)
    return reply.promise
  })
  const [early, late] = await Promise.all(['early', 'late'].map((text) => referenceTo(text)))
  const first = cloud.client.readContent(early!, undefined, CONVERSATION)
  await vi.waitFor(() => expect(replies).toHaveLength(1))
  // The second read gets a 401 for ticket 1 and comes back with ticket 2, while the first is still
  // open under ticket 1. Both must be accepted.
  cloud.service.refusesTicket = 1
  const second = cloud.client.readContent(late!, undefined, CONVERSATION)
  await vi.waitFor(() => expect(replies).toHaveLength(2))
  replies[0]!.resolve(new Response('early'))
  replies[1]!.resolve(new Response('late'))
  expect(await Promise.all([first, second])).toEqual([encoder.encode('early'), encoder.encode('late')])

  const third = cloud.client.readContent(await referenceTo('third'), undefined, CONVERSATION)
  // Keeps a rejection from counting as unhandled if it comes before the test waits for it.
  third.catch(() => {})
  await vi.waitFor(() => expect(replies).toHaveLength(3))
  const authority = { tenantId: TENANT, conversationId: CONVERSATION, homeEpoch: '4' }
  // Moves the conversation on to a new generation, so the bytes of `third` are refused though
  // their digest is right.
  await cloud.client.prepareCursorRecoveryTransport(authority)
  replies[2]!.resolve(new Response('third'))
  await expect(third).rejects.toThrow('superseded by a newer Conversation transport generation')
})

test('the cache lets go of what was used least, unless somebody holds it', () => {
  const cache = new ContentCache()
  const names = Array.from({ length: 513 }, (_, index) => `c:${index}`)
  // Two holds on one key, which need two separate releases.
  const release = cache.hold(['c:1'])
  const releaseAgain = cache.hold(['c:1'])
  for (const name of names.slice(0, 512)) cache.set(name, new Uint8Array(1))
  cache.get('c:0')
  // The 513th content is one too many. `c:1` is now the oldest but held, and `c:0` was just used,
  // so `c:2` goes.
  cache.set('c:512', new Uint8Array(1))
  expect(['c:0', 'c:1', 'c:2'].map((name) => cache.get(name)?.length)).toEqual([1, 1, undefined])

  release()
  // A second call of the same function does nothing; the other hold still stands.
  release()
  const large = new Uint8Array(32 * 1024 * 1024)
  // This fills the 32 MiB by itself. With the one byte of the held `c:1` it is over the limit, so
  // the new content is itself dropped.
  cache.set('d:0', large)
  expect([cache.get('c:1')?.length, cache.get('d:0')]).toEqual([1, undefined])
  releaseAgain()
  cache.set('d:0', large)
  expect([cache.get('c:1'), cache.get('d:0')?.length]).toEqual([undefined, large.length])
})

test('batches hold so many items and bytes, in their order', () => {
  const sizes = (...megabytes: number[]) =>
    planContentBatches(
      megabytes.map((size) => ({ reference: { byte_length: String(size * 1024 * 1024) } as ContentRef })),
    ).map((batch) => batch.length)
  // Empty contents meet only the limit of 512 items, which leaves 488 for the second batch.
  expect(sizes(...Array<number>(1000).fill(0))).toEqual([512, 488])
  // Two of 10 MiB fit into 24, a third doesn't. The one of 30 exceeds the limit alone and shares
  // its batch with no neighbour.
  expect([sizes(10, 10, 10), sizes(1, 30, 1), sizes()]).toEqual([[2, 1], [1, 1, 1], []])
})

test('one failure doesn’t keep the others from their work', async () => {
  const done: number[] = []
  const work = async (item: number) => {
    await Promise.resolve()
    if (item === 2) throw new Error('two')
    done.push(item)
  }
  // The failure of 2 ends one of the two workers; the other takes 3, 4 and 5 from the queue.
  await expect(runWithConcurrency([1, 2, 3, 4, 5], 2, work)).rejects.toThrow('two')
  expect(done).toEqual([1, 3, 4, 5])
})
