/*
 * Runs the content reader against contents held in memory and counts what it really fetches. The
 * tests cover when a known text spares a read, which authority a read carries, how broken JSON is
 * reported, and how reading ahead shares its results with those who ask later. The counts matter
 * as much as the texts, because a needless read would still return the right content.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test, vi } from 'vitest'
import { LedgerContentReader } from './content-reader.ts'
import { Contents, CONVERSATION_ID, digestOf, SIGNAL } from './records.fixture.ts'

const AUTHORITY = { kind: 'projection_snapshot', snapshot_id: 'snapshot' } as const

test('contents are read under the authority in force, and texts that are known not at all', async () => {
  const contents = new Contents()
  const client = { readContent: vi.fn(contents.readContent) }
  const hash = (bytes: Uint8Array) => Promise.resolve(digestOf(bytes))
  const reader = new LedgerContentReader({ conversationId: CONVERSATION_ID, client, hash })
  // Begins with a byte order mark, which must survive decoding. In UTF-8 the text has 10 bytes,
  // but `grüß` only 6, so that guess is refused by its length alone.
  const text = contents.refer('\uFEFFgrüße')

  await reader.withAuthority(AUTHORITY, async () => {
    expect(await reader.readTextContent(text, SIGNAL, 'grüß')).toBe('\uFEFFgrüße')
    expect(await reader.readTextContent(text, SIGNAL, '\uFEFFgrüße')).toBe('\uFEFFgrüße')
  })
  // One call for two readings: the second already knew the exact text.
  expect(client.readContent.mock.calls).toEqual([[text, SIGNAL, CONVERSATION_ID, AUTHORITY]])
  await expect(reader.withAuthority(AUTHORITY, () => Promise.reject(new Error('broken')))).rejects.toThrow('broken')
  // The authority is put back even though the action failed.
  expect(reader.currentAuthority()).toBeUndefined()
})

test('texts are compared by their SHA-256', async () => {
  const reader = new LedgerContentReader({ conversationId: CONVERSATION_ID, client: new Contents() })
  const sha256 = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'
  const abc = { content_id: 'nowhere', media_type: 'text/plain', byte_length: '3', sha256 }
  expect(await reader.readTextContent(abc, SIGNAL, 'abc')).toBe('abc')
  // `abd` has the right length but another hash, so the reader turns to the client, which has
  // nothing.
  await expect(reader.readTextContent(abc, SIGNAL, 'abd')).rejects.toThrow('no such content')
})

test('what is no JSON stands for itself as text, and else fails with a word in the log but none of the content', async () => {
  const contents = new Contents()
  const logger = { error: vi.fn() }
  const reader = new LedgerContentReader({ conversationId: CONVERSATION_ID, client: contents, logger })
  expect(await reader.readJsonContent(contents.refer('secret'), SIGNAL)).toBe('secret')

  const broken = contents.refer('secret', 'application/json')
  await expect(reader.readJsonContent(broken, SIGNAL)).rejects.toThrow('immutable content is not valid JSON: ')
  // The error itself is skipped: its message may quote the content, and only the fields beside it
  // must not.
  const [[message, , fields]] = logger.error.mock.calls as [[string, Error, object]]
  expect(message).toBe('Agent Runtime projection Content hydration failed')
  expect(fields).toMatchObject({ format: 'json', sha256Prefix: broken.sha256.slice(0, 12) })
  expect(JSON.stringify(fields)).not.toContain('secret')
})

test('contents read ahead come 32 at a time, each once, and are found by whoever needs them', async () => {
  const contents = new Contents()
  const references = Array.from({ length: 80 }, (_, index) => contents.refer(`text ${index}`))
  // Shares its hash with the first text but not its id, and so counts as a content of its own.
  const missing = { ...references[0]!, content_id: 'missing' }
  let running = 0
  let most = 0
  const readContent = async (reference: ContentRef) => {
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve))
    running -= 1
    return contents.readContent(reference)
  }
  const reader = new LedgerContentReader({ conversationId: CONVERSATION_ID, client: { readContent } })
  // These are 161 entries, but only 81 different contents: 80 texts and the missing one.
  const expected = [missing, ...references, ...references].map((reference) => ({ reference, authority: AUTHORITY }))
  const end = reader.readAhead(expected, SIGNAL)
  for (const [index, reference] of references.entries()) {
    expect(await reader.readTextContent(reference, SIGNAL)).toBe(`text ${index}`)
  }
  // One more than the 32 lanes, since a reader that needs a content not yet begun starts it at
  // once.
  expect(most).toBeLessThanOrEqual(33)
  expect(most).toBeGreaterThan(20)
  expect(contents.reads).toHaveLength(81)
  // The failure was kept from reading ahead and reaches only the one who asks. It causes no
  // further read, as the count of 82 below shows.
  await expect(reader.readTextContent(missing, SIGNAL)).rejects.toThrow('no such content')

  // Forgets what was read ahead, so the same text has to be fetched once more.
  end()
  await reader.readTextContent(references[0]!, SIGNAL)
  expect(contents.reads).toHaveLength(82)
})
