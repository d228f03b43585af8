/*
 * Runs the sentence finder over the real English device failures, filled in, and then over
 * messages from elsewhere.
 */
import { expect, test } from 'vitest'
import english from './desktop/en-US/desktop/deviceFailures.json'
import { createSentenceFinder } from './known-sentences.ts'

const find = createSentenceFinder(english)

test('every sentence of the device is known by its own words, whatever it is filled in with', () => {
  const sentences = Object.entries(english).flatMap(([group, texts]) =>
    Object.entries<string>(texts).map(([key, text]) => ({ path: [group, key], text })),
  )
  // Collects sentences that another pattern claims first, so a failure lists them all. `{reason}`
  // must become a known sentence or the finder rejects the match; the other filling holds
  // characters special to regular expressions.
  const taken = sentences.filter(({ path, text }) => {
    const message = text
      .replaceAll(/\{'(.)'\}/g, '$1')
      .replaceAll('{reason}', english.system.diskFull)
      .replaceAll(/\{\w+\}/g, 'a (b).md')
    return find(message)?.path.join('.') !== path.join('.')
  })
  expect(taken).toEqual([])
})

test('what others say is none of them, also behind a colon', () => {
  expect(find('notes.docx: The document is too large.')?.values).toEqual({
    name: 'notes.docx',
    reason: 'The document is too large.',
  })
  expect(find('TypeError: fetch failed')).toBeUndefined()
})
