/**
 * Values as text and back, as structured clone would carry them. JSON does the work; what it doesn't know stands in an
 * object whose first key is "$". Runs in the shell and in pages.
 */
export interface ValueCodec {
  /** Fails on functions, symbols, objects that contain themselves, and those whose contents are hidden, as a blob's. */
  stringify(value: unknown): string
  parse(text: string): unknown
}

export interface Base64 {
  encode(bytes: Uint8Array): string
  /** Answers an array that owns its whole buffer. */
  decode(text: string): Uint8Array<ArrayBuffer>
}

/**
 * Writing first turns the value into plain JSON data and then prints it; reading parses first and
 * then puts the real values back into the same tree. The set is new on each call, so a refusal
 * halfway leaves nothing behind for the next one.
 */
export function createValueCodec(base64: Base64): ValueCodec {
  return {
    stringify: (value) => JSON.stringify(toPlain(value, base64, new Set())),
    parse(text) {
      const plain: unknown = JSON.parse(text)
      // Tags are written with `$` first, and JSON escapes the quotes inside strings, so a written
      // text without this sequence holds no tag and the second walk can be spared.
      return text.includes('{"$":') ? fromPlain(plain, base64) : plain
    },
  }
}

interface Tagged {
  $: string
  v?: unknown
}

type View = ArrayBufferView<ArrayBuffer>
type ViewConstructor = new (buffer: ArrayBuffer) => View

/**
 * Keyed by the names that `kindOf` gives, which are the tags in the text; `restoreView` can build
 * only the kinds entered here.
 */
const VIEWS = new Map<string, ViewConstructor>(
  [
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
    BigInt64Array,
    BigUint64Array,
    DataView,
  ].map((view) => [view.name, view]),
)

/** Answers the value itself where JSON can carry it, so that plain payloads are never copied. */
function toPlain(value: unknown, base64: Base64, parents: Set<object>): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value
    case 'number':
      // JSON writes -0 as 0, and NaN and the infinities as null. As text they survive:
      // `Number('-0')` is -0 again.
      if (Object.is(value, -0)) return { $: 'number', v: '-0' }
      return Number.isFinite(value) ? value : { $: 'number', v: `${value}` }
    case 'undefined':
      return { $: 'undefined' }
    case 'bigint':
      return { $: 'bigint', v: `${value}` }
    case 'object':
      return value === null ? null : objectToPlain(value, base64, parents)
    default:
      throw cannotCross(typeof value)
  }
}

function objectToPlain(value: object, base64: Base64, parents: Set<object>): unknown {
  if (parents.has(value)) {
    throw cannotCross('object that contains itself')
  }
  parents.add(value)
  const inner = (child: unknown) => toPlain(child, base64, parents)
  const plain = Array.isArray(value)
    ? arrayToPlain(value, inner)
    : (builtInToPlain(value, inner, base64) ?? recordToPlain(value, inner))
  // Only objects on the way down to the current one count as parents. Without this step `[shared,
  // shared]` would be refused at its second place.
  parents.delete(value)
  return plain
}

function arrayToPlain(list: unknown[], inner: (value: unknown) => unknown): unknown[] {
  let copy: unknown[] | null = null
  for (let index = 0; index < list.length; index += 1) {
    const plain = inner(list[index])
    // The first item that changes makes the copy and later ones reuse it: `[1, 2n, 3n]` is copied
    // once, at index 1, while `[1, 2]` is handed back as it is.
    if (plain !== list[index]) (copy ??= [...list])[index] = plain
  }
  return copy ?? list
}

function builtInToPlain(value: object, inner: (value: unknown) => unknown, base64: Base64): Tagged | null {
  if (ArrayBuffer.isView(value)) {
    // Offset and length pick just the bytes that the view shows: elements 1 and 2 of a Uint16Array
    // are 4 bytes from offset 2, however large the buffer is.
    return { $: kindOf(value), v: base64.encode(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) }
  }
  if (value instanceof ArrayBuffer) return { $: 'ArrayBuffer', v: base64.encode(new Uint8Array(value)) }
  if (value instanceof Date) return { $: 'date', v: Number.isNaN(value.getTime()) ? null : value.getTime() }
  if (value instanceof Map) return { $: 'map', v: [...value].map(([key, item]) => [inner(key), inner(item)]) }
  if (value instanceof Set) return { $: 'set', v: [...value].map(inner) }
  if (value instanceof RegExp) return { $: 'regexp', v: [value.source, value.flags] }
  if (value instanceof Error) return { $: 'error', v: [value.name, value.message] }
  return null
}

function recordToPlain(value: object, inner: (value: unknown) => unknown): object {
  const record = value as Record<string, unknown>
  const prototype: unknown = Object.getPrototypeOf(value)
  const isPlain = prototype === Object.prototype || prototype === null
  // A promise or a blob keeps its contents where `Object.keys` finds nothing, and would arrive as
  // an empty object. Its tag tells it from an instance of an ordinary class, which gives `Object`.
  if (!isPlain && kindOf(value) !== 'Object') throw cannotCross(kindOf(value))
  // An instance of a class crosses as its own members, and no toJSON has a say.
  let copy = isPlain ? null : { ...record }
  for (const key of Object.keys(record)) {
    const child = record[key]
    const plain = inner(child)
    // The spread has already made `__proto__` an own member of the copy where the record has one,
    // so this assignment replaces that member and leaves the prototype alone.
    if (plain !== child) (copy ??= { ...record })[key] = plain
  }
  // A record with a `$` of its own must not be taken for a tag: `{ $: 1 }` goes as `{ $: 'object',
  // v: { $: 1 } }`.
  return Object.hasOwn(record, '$') ? { $: 'object', v: copy ?? record } : (copy ?? record)
}

/** Of a subclass that of the built-in class below it. */
function kindOf(value: object): string {
  return Object.prototype.toString.call(value).slice('[object '.length, -1)
}

function cannotCross(kind: string): TypeError {
  const article = /^[aeiou]/i.test(kind) ? 'An' : 'A'
  return new TypeError(`${article} ${kind} cannot cross between a page and the shell`)
}

/** Replaces in place: what was just parsed belongs to nobody else. */
function fromPlain(plain: unknown, base64: Base64): unknown {
  if (typeof plain !== 'object' || plain === null) return plain
  if (Array.isArray(plain)) return restoreItems(plain, base64)
  if (!Object.hasOwn(plain, '$')) return restoreMembers(plain as Record<string, unknown>, base64)
  const { $: tag, v } = plain as Tagged
  switch (tag) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(v)
    case 'bigint':
      return BigInt(v as string)
    case 'date':
      return new Date(v === null ? Number.NaN : (v as number))
    case 'map':
      // The pairs are restored before the map is built, since a key may be a tag too, for a date
      // or a bigint.
      return new Map(fromPlain(v, base64) as [unknown, unknown][])
    case 'set':
      return new Set(fromPlain(v, base64) as unknown[])
    case 'regexp':
      return new RegExp(...(v as [string, string]))
    case 'error':
      return restoreError(v as [string, string])
    case 'object':
      // Goes straight to the members: the `$` in here is the record's own, and `fromPlain` would
      // read it as a tag.
      return restoreMembers(v as Record<string, unknown>, base64)
    case 'ArrayBuffer':
      return base64.decode(v as string).buffer
    default:
      return restoreView(tag, base64.decode(v as string))
  }
}

function restoreItems(list: unknown[], base64: Base64): unknown[] {
  for (let index = 0; index < list.length; index += 1) {
    const item = list[index]
    if (typeof item === 'object' && item !== null) list[index] = fromPlain(item, base64)
  }
  return list
}

function restoreMembers(parent: Record<string, unknown>, base64: Base64): unknown {
  for (const key of Object.keys(parent)) {
    const child = parent[key]
    if (typeof child === 'object' && child !== null) parent[key] = fromPlain(child, base64)
  }
  return parent
}

function restoreError([name, message]: [string, string]): Error {
  // The class is not kept: a TypeError comes back as a plain Error with the name `TypeError`.
  // Defined this way, the name is not enumerable and stays out of `Object.keys`.
  return Object.defineProperty(new Error(message), 'name', { value: name, configurable: true, writable: true })
}

function restoreView(name: string, bytes: Uint8Array<ArrayBuffer>): View {
  const View = VIEWS.get(name)
  if (!View) throw new TypeError(`Unknown kind of value: ${name}`)
  // Taking the whole buffer is right only because `decode` has to answer an array that owns all of
  // it.
  return name === 'Uint8Array' ? bytes : new View(bytes.buffer)
}
