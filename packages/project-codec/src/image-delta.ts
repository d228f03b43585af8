/*
 * Makes and applies deltas between two protobuf encodings. `makeDelta` cuts both into their
 * outermost fields, looks up each target field in the base, joins neighbours into runs and leaves
 * the encoding to `writeDelta`. `applyDelta` goes through the pieces in order and fills the target
 * from front to back. Both read numbers through `Numbers`, whose `position` the callers also move
 * themselves, past bytes that are not numbers.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { MAX_SNAPSHOT_BYTES } from '@quillstead/types/shared-project-limits'
import { ensure, ProjectRecordError } from './records.ts'

/**
 * What has changed between two encodings of one conversation. It begins with the new length. Then come pieces: twice
 * their length, with the place in the old encoding, or one more than that, with the bytes themselves.
 */

export function applyDelta(base: Uint8Array, delta: Uint8Array): Uint8Array {
  const reader = new Numbers(delta)
  const length = reader.read()
  // This comes before the allocation, so that a delta of a few bytes cannot ask for an array
  // beyond the limit.
  ensure(length <= MAX_SNAPSHOT_BYTES, 'a delta makes too much')
  const target = new Uint8Array(length)
  let written = 0
  while (reader.position < delta.length) {
    const head = reader.read()
    const size = Math.floor(head / 2)
    // With the base 1, 2, 3, 4 the delta [3, 4, 1, 3, 9] makes three bytes: head 4 copies two from
    // place 1, head 3 inserts the one byte 9, and the target is 2, 3, 9. Heads 0 and 1 have no
    // size and are refused.
    ensure(size > 0 && size <= length - written, 'a delta makes more than it says')
    const isInserted = head % 2 === 1
    const start = isInserted ? reader.position : reader.read()
    const source = isInserted ? delta : base
    ensure(start + size <= source.length, 'a delta copies what is not there')
    target.set(source.subarray(start, start + size), written)
    written += size
    if (isInserted) reader.position += size
  }
  ensure(written === length, 'a delta makes less than it says')
  return target
}

/** Both are encoded messages. What stays the same is found by whole fields, which is what changes in conversations. */
export function makeDelta(base: Uint8Array, target: Uint8Array): Uint8Array {
  // One hash may have several pieces, either equal fields at different places or different fields
  // that collide. All are kept, and the bytes decide later.
  const places = new Map<number, Piece[]>()
  for (const piece of topLevelFields(base)) {
    const hash = hashOf(base, piece)
    const same = places.get(hash)
    if (same) same.push(piece)
    else places.set(hash, [piece])
  }
  const runs: Run[] = []
  for (const piece of topLevelFields(target)) {
    const last = runs.at(-1)
    const bytes = target.subarray(piece.start, piece.end)
    const found = places
      .get(hashOf(target, piece))
      ?.filter(({ start, end }) => sameBytes(base.subarray(start, end), bytes))
    // Of several equal fields, the one that continues the last copied run is preferred, because
    // the run then grows and no new piece has to be written. Otherwise the first is taken.
    const copied = found?.find(({ start }) => last?.isCopied && last.end === start) ?? found?.[0]
    // A new object is made because `last.end` is moved below. Changing the piece in `places`
    // instead would spoil later lookups.
    const run = copied ? { ...copied, isCopied: true } : { ...piece, isCopied: false }
    if (last && last.isCopied === run.isCopied && last.end === run.start) last.end = run.end
    else runs.push(run)
  }
  return writeDelta(target, runs)
}

interface Piece {
  start: number
  end: number
}

/** Copied from the base, or inserted from the target. */
interface Run extends Piece {
  isCopied: boolean
}

function writeDelta(target: Uint8Array, runs: readonly Run[]): Uint8Array {
  const parts = [encodeNumber(target.length)]
  for (const { start, end, isCopied } of runs) {
    const size = end - start
    parts.push(
      encodeNumber(size * 2 + (isCopied ? 0 : 1)),
      isCopied ? encodeNumber(start) : target.subarray(start, end),
    )
  }
  const delta = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let position = 0
  for (const part of parts) {
    delta.set(part, position)
    position += part.length
  }
  return delta
}

/** Where the fields of the outermost message stand. */
function* topLevelFields(message: Uint8Array): Generator<Piece> {
  const reader = new Numbers(message)
  while (reader.position < message.length) {
    const start = reader.position
    // The lowest three bits of a field's tag are its wire type: 0 is a number, 1 eight bytes, 5
    // four bytes, and 2 a length with that many bytes. Groups, 3 and 4, are refused.
    const wireType = reader.read() % 8
    if (wireType === 0) reader.read()
    else if (wireType === 1) reader.position += 8
    else if (wireType === 5) reader.position += 4
    else {
      ensure(wireType === 2, 'a delta is made of no message')
      const length = reader.read()
      reader.position += length
    }
    ensure(reader.position <= message.length, 'a delta is made of no message')
    yield { start, end: reader.position }
  }
}

/** Numbers in groups of seven bits, as the protocol has them. */
class Numbers {
  position = 0
  readonly #bytes: Uint8Array

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes
  }

  read(): number {
    let value = 0
    // Multiplying replaces shifting, which works on 32 bits only in JavaScript. The bound allows
    // ten bytes, the longest form of a 64-bit number in protobuf.
    for (let factor = 1; factor < 2 ** 70; factor *= 128) {
      const byte = this.#bytes[this.position++]
      ensure(byte !== undefined, 'a number has no end')
      value += (byte & 127) * factor
      if (byte < 128) return value
    }
    throw new ProjectRecordError('a number has no end')
  }
}

/**
 * The lowest seven bits go first, and 128 is added where more follow: 300 becomes 172, 2.
 */
function encodeNumber(value: number): Uint8Array {
  const bytes: number[] = []
  for (; value >= 128; value = Math.floor(value / 128)) bytes.push((value % 128) + 128)
  return Uint8Array.of(...bytes, value)
}

/**
 * Serves only to find candidates, kept within 32 bits by `Math.imul` and `| 0`. `makeDelta`
 * compares the bytes afterwards, so a collision costs time but never a wrong copy.
 */
function hashOf(bytes: Uint8Array, { start, end }: Piece): number {
  let hash = end - start
  for (let index = start; index < end; index++) hash = (Math.imul(hash, 31) + bytes[index]!) | 0
  return hash
}
