/*
 * Tests deltas through the codec: that applying one gives back the target, that unchanged messages
 * cost next to nothing, and that malformed deltas throw.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { ConversationProjectionSnapshotSchema } from '@quillstead/agent-protocol/runtime'
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { hostedProjectCodec as codec } from './codec.ts'

const image = (texts: readonly string[]) =>
  toBinary(
    ConversationProjectionSnapshotSchema,
    create(ConversationProjectionSnapshotSchema, {
      schemaVersion: '1',
      messages: texts.map((value) => ({ messageId: { value } })),
    }),
  )

// The few texts to choose from make equal fields frequent, so copies from several possible places
// occur. The one of 300 characters needs a length of two bytes.
test('a delta makes the new image of the old one, whatever has changed', () => {
  const texts = fc.array(fc.constantFrom('', 'a', 'b', 'longer text', 'x'.repeat(300)))
  const check = fc.property(texts, texts, (before, after) => {
    const [base, target] = [image(before), image(after)]
    expect(codec.applyHostedProductDelta(base, codec.makeHostedProductDelta(base, target))).toEqual(target)
  })
  void fc.assert(check)
})

test('what stays the same is not sent again', () => {
  const texts = Array.from({ length: 100 }, (_, index) => `${index}`.padStart(500))
  const delta = codec.makeHostedProductDelta(image(texts), image([...texts.slice(1), 'new']))
  expect(delta.length).toBeLessThan(100)
})

// The base has four bytes. In [4, 8, 2] the head 8 copies four bytes from place 2, where two are
// left; in [4, 9, 1] the head 9 inserts four, but one follows.
test.each([
  ['more than any image', [0x81, 0x80, 0x80, 0x20]],
  ['less than it says', [3, 2, 0]],
  ['more than it says', [1, 4, 0]],
  ['of what is not there', [4, 8, 2]],
  ['without an end', [4, 9, 1]],
])('a delta that makes %s is refused', (_, delta) => {
  expect(() => codec.applyHostedProductDelta(Uint8Array.of(1, 2, 3, 4), Uint8Array.from(delta))).toThrow()
})
