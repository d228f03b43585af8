/*
 * Pins the rules for single fields at their edges, often with the last value that passes next to
 * the first that is refused. Most refusals are compared by the field that the error names, which
 * shows which rule fired and not just that something threw. The last cases cover `enumWords` and
 * `withoutAbsent`, which build on the same idea of exact words and absent members.
 */
import { create, fromBinary } from '@bufbuild/protobuf'
import { ContentRefSchema } from '@quillstead/agent-protocol/common'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import { describe, expect, it, test } from 'vitest'
import { content, contentRecord, encode, refusedField } from './messages.fixture.ts'
import { enumWords, withoutAbsent } from './product-record.ts'
import * as scalars from './scalars.ts'

it('names the violated field in the error', () => {
  const refuse = () => scalars.uuid({ value: 'ABC' }, 'tenant_id')
  expect(refuse).toThrow(
    expect.objectContaining({
      name: 'AgentRuntimeProductProtocolError',
      code: 'AGENT_RUNTIME_PRODUCT_PROTOCOL_INVALID',
      message: 'Agent Runtime Protobuf violates tenant_id',
      details: { field: 'tenant_id' },
    }),
  )
})

describe('uuid', () => {
  test.each(['018f3c5e-7b1a-8c2d-b3e4-0123456789ab', '018f3c5e-7b1a-1c2d-8000-0123456789ab'])('takes %s', (text) => {
    expect(scalars.uuid({ value: text }, 'id')).toBe(text)
  })

  // In order: all zeros, all ones, a version digit of 9, a variant digit of c, an upper-case
  // letter, and a line break after a valid identifier.
  test.each([
    '00000000-0000-0000-0000-000000000000',
    'ffffffff-ffff-ffff-ffff-ffffffffffff',
    '018f3c5e-7b1a-9c2d-b3e4-0123456789ab',
    '018f3c5e-7b1a-4c2d-c3e4-0123456789ab',
    '018F3c5e-7b1a-4c2d-b3e4-0123456789ab',
    '018f3c5e-7b1a-4c2d-b3e4-0123456789ab\n',
  ])('refuses %o', (text) => {
    expect(refusedField(() => scalars.uuid({ value: text }, 'id'))).toBe('id')
    // Optional means that the identifier may be absent, not that malformed text is let through.
    expect(refusedField(() => scalars.optionalUuid({ value: text }, 'id'))).toBe('id')
  })

  it('takes an empty identifier for none only where one is optional', () => {
    expect(scalars.optionalUuid({ value: '' }, 'id')).toBeUndefined()
    expect(scalars.optionalId({ value: '' })).toBeUndefined()
    expect(refusedField(() => scalars.uuid({ value: '' }, 'id'))).toBe('id')
  })
})

it('passes every value but an absent one as required', () => {
  // `required` tests for null and undefined with `??`. A test for truth would refuse these three
  // values.
  expect([false, 0, ''].map((value) => scalars.required(value, 'flag'))).toEqual([false, 0, ''])
  expect(refusedField(() => scalars.required(null, 'flag'))).toBe('flag')
})

it('writes numbers in decimal digits', () => {
  expect(scalars.decimal(0n)).toBe('0')
  // The largest uint64 has to stay exact, which a JavaScript number can't do above 2 ** 53.
  expect(scalars.decimal(2n ** 64n - 1n)).toBe('18446744073709551615')
  // `decimal` takes no field name, so its refusal names the type.
  expect(refusedField(() => scalars.decimal(-1n))).toBe('uint64')
  expect(scalars.positive(1n, 'epoch')).toBe('1')
  expect(refusedField(() => scalars.positive(0n, 'epoch'))).toBe('epoch')
})

// The number ending in 616 is 2 ** 64: its twenty digits fit the pattern, and only the comparison
// with `MAX_U64` refuses it. "0x10" shows why the pattern is needed, since `BigInt` would read it
// as 16.
test.each(['', '0', '007', '+1', ' 1', '0x10', '18446744073709551616', '9'.repeat(1000)])(
  'refuses %o as a positive number',
  (text) => {
    expect(refusedField(() => scalars.positiveDecimal(text, 'epoch'))).toBe('epoch')
  },
)

describe('timestamp', () => {
  // In seconds: 100,000,000 days of 86,400 seconds, the reach of a `Date`.
  const HUNDRED_MILLION_DAYS = 8_640_000_000_000n

  // Nanoseconds are cut, not rounded: 999,999,999 gives 999 milliseconds. Before 1970 they still
  // count forward, so -1 second and 500,000,000 nanoseconds make -500 milliseconds. At the last
  // instant, 999,999 nanoseconds cut to 0 and still pass.
  test.each([
    [{ seconds: 0n, nanos: 999_999_999 }, '1970-01-01T00:00:00.999Z'],
    [{ seconds: -1n, nanos: 500_000_000 }, '1969-12-31T23:59:59.500Z'],
    [{ seconds: 253_402_300_800n, nanos: 0 }, '+010000-01-01T00:00:00.000Z'],
    [{ seconds: HUNDRED_MILLION_DAYS, nanos: 999_999 }, '+275760-09-13T00:00:00.000Z'],
    [{ seconds: -HUNDRED_MILLION_DAYS, nanos: 0 }, '-271821-04-20T00:00:00.000Z'],
  ])('writes %o as %s', (time, text) => {
    expect(scalars.timestamp(time, 'time')).toBe(text)
  })

  it('refuses instants out of range', () => {
    // One whole millisecond past the last instant, the smallest step that `timestamp` can see.
    const beyond = { seconds: HUNDRED_MILLION_DAYS, nanos: 1_000_000 }
    expect(refusedField(() => scalars.timestamp(beyond, 'updated_at'))).toBe('updated_at')
    expect(refusedField(() => scalars.optionalTimestamp(beyond))).toBe('timestamp')
    expect(refusedField(() => scalars.timestamp({ seconds: 2n ** 63n - 1n, nanos: 0 }, 'time'))).toBe('time')
    expect(refusedField(() => scalars.timestamp(undefined, 'time'))).toBe('time')
  })
})

describe('contentRef', () => {
  it('gives the four members of a reference in their order', () => {
    const record = scalars.contentRef(fromBinary(ContentRefSchema, encode(ContentRefSchema, content(7))))
    // Compared as text because the order of the keys matters here, and an equality of objects
    // would ignore it.
    expect(JSON.stringify(record)).toBe(JSON.stringify(contentRecord(7)))
  })

  // The first three rows also lack the digest, and the field reported proves the order of the
  // checks: identifier, media type, digest. Lengths of 31 and 33 bytes lie on either side of the
  // 32 needed.
  test.each([
    [{ contentId: { value: '' }, sha256: undefined }, 'content_id'],
    [{ mediaType: '', sha256: undefined }, 'content media_type'],
    [{ sha256: undefined }, 'content sha256'],
    [{ sha256: { value: new Uint8Array(31) } }, 'content sha256'],
    [{ sha256: { value: new Uint8Array(33) } }, 'content sha256'],
  ])('refuses %o', (part, field) => {
    const message = create(ContentRefSchema, { ...content(1), ...part })
    expect(refusedField(() => scalars.contentRef(message))).toBe(field)
  })
})

it('writes digests with two digits for each byte', () => {
  // Runs from 0 to 248 in steps of 8, so the first two bytes need a leading zero: "00" and "08".
  const bytes = Uint8Array.from({ length: 32 }, (_, index) => index * 8)
  expect(scalars.digest(bytes, 'digest')).toBe(Buffer.from(bytes).toString('hex'))
})

it('gives an enumeration the lower-case words of its names and refuses every other number', () => {
  const word = enumWords(ConversationKind, 'conversation kind')
  expect([1, 2, 3, 4].map(word)).toEqual(['direct', 'team', 'automation', 'system'])
  for (const number of [0, 5, -1]) expect(refusedField(() => word(number))).toBe('conversation kind')
})

it('leaves out absent values and keeps empty ones', () => {
  const record = withoutAbsent({ title: '', workspace_id: undefined, kinds: [], count: 0, next: null })
  expect(Object.keys(record)).toEqual(['title', 'kinds', 'count', 'next'])
})
