/*
 * Sends values through `stringify` and `parse` and compares what comes out with what went in; a
 * refusal needs only the first half, as it is thrown before there is a text. The tests share one
 * codec, which keeps nothing between calls, and its base64 pair treats each byte as one character.
 */
import { expect, test } from 'vitest'
import { createValueCodec } from './value-codec.ts'

const codec = createValueCodec({
  encode: (bytes) => btoa(String.fromCharCode(...bytes)),
  decode: (text) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0)),
})

test('what cannot cross is refused with the reason', () => {
  const circle: { self?: unknown; list: unknown[] } = { list: [] }
  // The way back to `circle` leads through a list and a second object, so knowing only the nearest
  // parent would not be enough.
  circle.list.push({ circle })
  expect(() => codec.stringify(circle)).toThrow('An object that contains itself cannot cross')
  expect(() => codec.stringify({ run() {} })).toThrow('A function cannot cross')
  expect(() => codec.stringify([Symbol('a')])).toThrow('A symbol cannot cross')
  expect(() => codec.stringify([Promise.resolve('lost')])).toThrow('A Promise cannot cross')
})

test.each([
  Uint8Array,
  Uint8ClampedArray,
  Uint16Array,
  Uint32Array,
  Int8Array,
  Int16Array,
  Int32Array,
  Float16Array,
  Float32Array,
  Float64Array,
  class Samples extends Int32Array {},
])('a typed array stays of its kind: %o', (View) => {
  // `subarray(1)` starts one element into its buffer: if the whole buffer crossed, 0, 1, 2 would
  // come back instead of 1, 2.
  const view = new View([0, 1, 2]).subarray(1)
  const restored = codec.parse(codec.stringify(view)) as typeof view
  expect([restored[Symbol.toStringTag], [...restored]]).toEqual([view[Symbol.toStringTag], [1, 2]])
})

test('the same object may stand in several places', () => {
  const shared = { at: new Date(1) }
  expect(codec.parse(codec.stringify([shared, shared]))).toEqual([shared, shared])
})

test('instances cross as their own members, whatever their class says of JSON', () => {
  class Money {
    amount = 5n
    get doubled() {
      return this.amount * 2n
    }
    toJSON() {
      return 'five'
    }
  }
  expect(codec.parse(codec.stringify({ price: new Money() }))).toEqual({ price: { amount: 5n } })
})

test('texts that look like tags stay texts, and members called __proto__ stay members', () => {
  // The second value has a member `$` whose own value looks like the tag for undefined. Both
  // levels are wrapped as `object`, so neither is read as a tag.
  const values = ['{"$":"date","v":1}', JSON.parse('{"__proto__":{"polluted":[1]},"$":{"$":"undefined"}}')]
  const restored = codec.parse(codec.stringify(values)) as [string, object]
  expect(restored).toEqual(values)
  expect(Object.keys(restored[1])).toEqual(['__proto__', '$'])
  expect(Reflect.get(restored[1], 'polluted')).toBeUndefined()
})
