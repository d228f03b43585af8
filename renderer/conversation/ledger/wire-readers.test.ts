/*
 * Checks the readers that take single values out of wire data, and the listing of the contents
 * that a record refers to. Unreadable input is expected to give undefined, not an exception, so
 * each case compares plain return values.
 */
import { expect, test } from 'vitest'
import { base64Of, Contents, Ledger, wireRef } from './records.fixture.ts'
import { listRecordContentRefs } from './record-content.ts'
import { attemptNumberOf, contentRefOf, decimalOf, identifierOf, participantKindOf } from './wire-readers.ts'

test('references are read in both of their forms, and broken ones not at all', () => {
  const reference = new Contents().refer('text')
  const empty = new Contents().refer('')
  const wired = wireRef(reference)
  expect(contentRefOf(reference)).toEqual(reference)
  // A digest in capitals is accepted but comes back in small letters, so equal contents have equal
  // references.
  expect(contentRefOf({ ...reference, sha256: reference.sha256.toUpperCase() })).toEqual(reference)
  expect(contentRefOf(wired)).toEqual(reference)
  // A length of zero is a valid length and mustn't be taken for a missing one.
  expect(contentRefOf(wireRef(empty))).toEqual(empty)

  // Two hex digits fewer make a digest one byte too short.
  const shortDigest = base64Of(reference.sha256.slice(2))
  for (const broken of [{ sha256: shortDigest }, { byte_length: -1 }, { byte_length: 1.5 }, { content_id: ['a'] }]) {
    expect(contentRefOf({ ...wired, ...broken })).toBeUndefined()
  }
})

test('single fields give their value or nothing', () => {
  expect([identifierOf(' a '), identifierOf({ value: 'b' }), identifierOf({ value: 1 }), identifierOf('')]).toEqual([
    'a',
    'b',
    undefined,
    undefined,
  ])
  // The large number is 2^64 - 1, which a JavaScript number can't hold exactly, so decimals stay
  // text.
  expect([decimalOf(0), decimalOf('18446744073709551615'), decimalOf('1e3'), decimalOf(undefined)]).toEqual([
    '0',
    '18446744073709551615',
    undefined,
    undefined,
  ])
  expect([attemptNumberOf('2'), attemptNumberOf(0), attemptNumberOf(undefined)]).toEqual([2, undefined, undefined])
  for (const kind of [2, '2', 'agent', 'PARTICIPANT_KIND_AGENT']) expect(participantKindOf(kind)).toBe('agent')
  // `REAGENT` merely ends in `AGENT`; the kind must be a whole word.
  for (const kind of [4, 'REAGENT', undefined]) expect(participantKindOf(kind)).toBeUndefined()
})

test('a record names the contents that it needs', () => {
  const [text, projection] = ['text', { a: 1 }].map((content) => new Contents().refer(content))
  const ledger = new Ledger()
  const imported = { projection_ref: wireRef(projection!), content_ref: wireRef(text!) }
  // The text comes first although the data names the projection first.
  expect(listRecordContentRefs(ledger.event('message_imported', imported))).toEqual([text, projection])
  expect(listRecordContentRefs(ledger.event('message_retracted', imported))).toEqual([])
  // An empty inline text doesn't replace the reference, whereas `a` does.
  expect(listRecordContentRefs(ledger.frame({ inline_utf8: '', content_ref: text }))).toEqual([text])
  expect(listRecordContentRefs(ledger.frame({ inline_utf8: 'a', content_ref: text }))).toEqual([])
})
