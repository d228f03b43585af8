/*
 * Checks how the text of a note is put together from its blocks. Stub readers stand in for the
 * store and show the order of the texts, how many reads run at once, that a mismatch is refused
 * before reading, and that a failure or the caller's signal ends the reads under way.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test } from 'vitest'
import { hydrateChunkedNoteDocument, MAX_NOTE_BYTES, NOTE_BLOCK_MEDIA_TYPE } from './note-document.ts'

/**
 * Each block may be up to 9 characters long; a text such as `block 0` has 7 and fits.
 */
const references = Array.from({ length: 8 }, (_, index): ContentRef => {
  return { content_id: `${index}`, media_type: NOTE_BLOCK_MEDIA_TYPE, byte_length: '9', sha256: `sum ${index}` }
})

function aNote(blocks: readonly ContentRef[] = references) {
  return {
    schema_version: 'quillstead.note-manifest.v3',
    title: 'Tea',
    blocks: blocks.map((content_ref, ordinal) => ({ ordinal, content_ref })),
  }
}

test('the text of a note is put together in order, three blocks at a time', async () => {
  let running = 0
  let most = 0
  const readBlock = async ({ content_id }: ContentRef) => {
    most = Math.max(most, ++running)
    // The first ones take longest.
    await new Promise((resolve) => setTimeout(resolve, 8 - Number(content_id)))
    running -= 1
    return `block ${content_id}`
  }
  const note = await hydrateChunkedNoteDocument(aNote(), references, readBlock)
  // Later blocks wait less than earlier ones, so the order holds only if texts are stored by
  // position, not by arrival.
  expect(note).toEqual({ ...aNote(), content: references.map((_, index) => `block ${index}`).join('\n\n') })
  expect(most).toBe(3)

  expect(await hydrateChunkedNoteDocument(aNote([]), [], readBlock)).toMatchObject({ content: '' })
  const inline = { schema_version: 'quillstead.note-document.v1', content: 'Tea' }
  // `toBe` asks for the very same object: a note with inline text is not copied, and its
  // dependencies are ignored.
  expect(await hydrateChunkedNoteDocument(inline, references, readBlock)).toBe(inline)
})

test('blocks that differ from what the note depends on are never read', async () => {
  const [first, second, ...others] = references as [ContentRef, ContentRef, ...ContentRef[]]
  // Any read would fail with `read` instead of the expected message, which shows that the check
  // comes first.
  const readBlock = () => Promise.reject(new Error('read'))
  const refused: [object, readonly ContentRef[]][] = [
    [aNote(), references.slice(1)],
    [aNote([second, first, ...others]), references],
    [aNote([{ ...first, sha256: 'other' }, second, ...others]), references],
    [{ ...aNote([first]), blocks: [{ ordinal: 1, content_ref: first }] }, [first]],
    [{ ...aNote(), blocks: undefined }, []],
  ]
  for (const fields of [{ media_type: 'text/plain' }, { byte_length: String(MAX_NOTE_BYTES + 1) }]) {
    // The note and its dependency agree here, so only the media type or the size limit can be the
    // reason.
    const block = { ...first, ...fields }
    refused.push([aNote([block]), [block]])
  }
  for (const [note, dependencies] of refused) {
    await expect(hydrateChunkedNoteDocument(note, dependencies, readBlock)).rejects.toThrow('does not fit its blocks')
  }
})

test('one failure or the caller ends all reads', async () => {
  const reads: string[] = []
  const readBlock = ({ content_id }: ContentRef, signal: AbortSignal) => {
    reads.push(content_id)
    if (content_id === '1') return Promise.reject(new Error('gone'))
    // These reads settle only through the signal, so the test would hang if the failure of block 1
    // did not abort them.
    return new Promise<string>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
  }
  await expect(hydrateChunkedNoteDocument(aNote(), references, readBlock)).rejects.toThrow('gone')
  // The three readers had begun one block each, and none went on to a fourth.
  expect(reads).toEqual(['0', '1', '2'])

  const leaving = new AbortController()
  const reading = hydrateChunkedNoteDocument(aNote([references[0]!]), [references[0]!], readBlock, leaving.signal)
  leaving.abort(new Error('left'))
  await expect(reading).rejects.toThrow('left')

  // The text has 16 characters where the reference allows 9.
  const tooLong = () => Promise.resolve('longer than nine')
  await expect(hydrateChunkedNoteDocument(aNote(), references, tooLong)).rejects.toThrow('does not fit its blocks')
})
