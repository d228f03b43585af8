/*
 * Writes and reads trees, which are lists of files, directories and links sorted by path. To
 * write, `encodeTreeEntry` measures an entry and fills a buffer of exactly that size through
 * `TreeWriter`, and `joinTree` puts the version and the encoded entries behind each other. To
 * read, `walkTree` goes over the bytes once with a `TreeReader` and refuses any form but the
 * expected one; `readTree` collects what it visits. Order and parents are checked on reading
 * alone, so callers of `joinTree` must pass sorted entries, with directories ahead of their
 * contents.
 */
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { MAX_PROJECT_CONTENT_BYTES, MAX_TREE_BYTES, MAX_TREE_ENTRIES } from '@quillstead/types/shared-project-limits'
import { isProjectPath, parentPath } from './project-path.ts'
import { ensure, isDigest, ProjectRecordError } from './records.ts'

/**
 * The encoding of `WorkspaceTree`, written and read by hand: the encoder that serves all messages takes seconds for a
 * large project, and drafts encode their tree after each change.
 */

export interface EncodedTreeEntry {
  readonly entry: WorkspaceTreeEntry
  /** As they stand in a tree. */
  readonly bytes: Uint8Array
}

/**
 * A tag is the field number times 8 plus the wire type: 0x12 is 2 * 8 + 2, field 2 with a length
 * in front, and 0x10 is 2 * 8 + 0, field 2 as a plain number.
 */
const SCHEMA_VERSION = Uint8Array.of(0x08, 1)
const ENTRY = 0x12
const PATH = 0x0a
const FILE = 0x12
const DIRECTORY = 0x1a
const LINK = 0x22
/**
 * The digest is a message within the file: 34 bytes outside, made of a tag, a length and the 32
 * bytes of the hash. These four bytes are the same for each file, so they are copied and compared
 * as a block.
 */
const DIGEST = Uint8Array.of(0x0a, 34, 0x0a, 32)
const BYTE_LENGTH = 0x10
const EXECUTABLE = 0x18
const TARGET = 0x0a

export function joinTree(entries: Iterable<Uint8Array>): Uint8Array {
  const parts = [...wholePieces(SCHEMA_VERSION, entries)]
  const tree = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let position = 0
  for (const part of parts) {
    tree.set(part, position)
    position += part.length
  }
  return tree
}

/**
 * Lengths stand ahead of their content, so everything is measured before a byte is written. A file
 * of 3 bytes at `a` has a path field of 3 bytes and a node of 38, which makes a field of 40; the
 * entry then holds 43 bytes and takes 45.
 */
export function encodeTreeEntry({ relativePath, node }: WorkspaceTreeEntry): Uint8Array {
  const pathLength = textLength(relativePath)
  const nodeLength = measureNode(node)
  const length = fieldLength(pathLength) + fieldLength(nodeLength)
  const bytes = new Uint8Array(fieldLength(length))
  const writer = new TreeWriter(bytes)
  writer.putNumber(ENTRY, length)
  writer.putText(PATH, relativePath, pathLength)
  writer.putNode(node, nodeLength)
  return bytes
}

export function readTree(tree: Uint8Array): EncodedTreeEntry[] {
  // Entries and their digests are views into this copy, so the caller may overwrite the tree
  // afterwards. One shared buffer also lets `joinTree` merge neighbours.
  const copy = tree.slice()
  const entries: EncodedTreeEntry[] = []
  walkTree(copy, (entry, start, end) => entries.push({ entry, bytes: copy.subarray(start, end) }))
  return entries
}

/**
 * Visits each entry with its place. Digests are still part of the tree's bytes. Throws unless the tree is valid and
 * encoded as it must be.
 */
export function walkTree(
  tree: Uint8Array,
  visit?: (entry: WorkspaceTreeEntry, start: number, end: number) => void,
): void {
  ensure(tree.length <= MAX_TREE_BYTES, 'a tree is too large')
  // Empty input fails too, since `tree[0]` is undefined. The version alone is a valid tree without
  // entries.
  ensure(
    SCHEMA_VERSION.every((byte, index) => tree[index] === byte),
    'another version of the tree',
  )
  const reader = new TreeReader(tree, SCHEMA_VERSION.length)
  // The empty path stands for the root, which has no entry of its own.
  const directories = new Set([''])
  let last = ''
  let count = 0
  while (reader.position < tree.length) {
    const start = reader.position
    const end = reader.openField(ENTRY, tree.length)
    const relativePath = reader.readText(PATH, end)
    ensure(isProjectPath(relativePath), 'a path leads out of the project')
    // Being strict, this refuses duplicates too. The order is that of UTF-16 units, so `a-b` comes
    // between `a` and `a/b`; as a directory's contents need not follow it directly, all
    // directories seen so far are kept in a set.
    ensure(relativePath > last, 'the paths are not in their order')
    ensure(directories.has(parentPath(relativePath)), 'a path lies in no directory')
    const node = reader.readNode(end)
    ensure(reader.position === end, 'an entry has something else in it')
    ensure(++count <= MAX_TREE_ENTRIES, 'a tree has too many entries')
    // Files and links are not added, so nothing can lie below them.
    if (node.case === 'directory') directories.add(relativePath)
    last = relativePath
    // The visitor gets an entry once that entry is checked, but a later one may still make the
    // walk throw.
    visit?.({ $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry', relativePath, node }, start, end)
  }
}

/** Neighbours that still lie behind each other, as after `readTree`, make one piece: copying many tiny ones is slow. */
function* wholePieces(first: Uint8Array, rest: Iterable<Uint8Array>): Generator<Uint8Array> {
  // If one entry of a tree from `readTree` is replaced in the middle, four pieces come out: the
  // version, all before the entry, the new entry and all after it.
  let { buffer, byteOffset: start } = first
  let end = start + first.length
  for (const next of rest) {
    if (next.buffer !== buffer || next.byteOffset !== end) {
      yield new Uint8Array(buffer, start, end - start)
      buffer = next.buffer
      start = next.byteOffset
      // The new piece starts empty, because the line after this block adds the length in both
      // cases.
      end = start
    }
    end += next.length
  }
  yield new Uint8Array(buffer, start, end - start)
}

type TreeNode = Exclude<WorkspaceTreeEntry['node'], { case: undefined }>

class TreeReader {
  position: number
  readonly #tree: Uint8Array
  /**
   * `fatal` makes broken UTF-8 throw instead of turning into replacement signs, and `ignoreBOM`
   * keeps a leading U+FEFF as part of the path.
   */
  readonly #decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

  constructor(tree: Uint8Array, position: number) {
    this.#tree = tree
    this.position = position
  }

  /** Gives where the field ends, which is never behind the message that holds it. */
  openField(tag: number, limit: number): number {
    ensure(this.#tree[this.position++] === tag, 'an entry has another form')
    const length = this.#readVarint()
    const end = this.position + length
    ensure(end <= limit, 'a field runs over the end')
    return end
  }

  readText(tag: number, limit: number): string {
    const end = this.openField(tag, limit)
    const text = this.#decoder.decode(this.#tree.subarray(this.position, end))
    this.position = end
    return text
  }

  readNode(limit: number): TreeNode {
    const tag = this.#tree[this.position]!
    // In an entry without a node, the tag read above may belong to the next entry, and that has
    // the same value as `FILE`. The limit refuses it, as such a field ends behind this entry.
    const end = this.openField(tag, limit)
    if (tag === FILE) return { case: 'file', value: this.#readFile(end) }
    if (tag === LINK) return { case: 'link', value: this.#readLink(end) }
    ensure(tag === DIRECTORY && end === this.position, 'an entry is neither file, directory nor link')
    return { case: 'directory', value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Directory' } }
  }

  #readFile(end: number): Extract<TreeNode, { case: 'file' }>['value'] {
    const head = this.position
    ensure(
      DIGEST.every((byte, index) => this.#tree[head + index] === byte),
      'a file lacks its digest',
    )
    const value = this.#tree.subarray(head + DIGEST.length, head + DIGEST.length + 32)
    ensure(isDigest(value), 'a file lacks its digest')
    // If the digest ran past the file's field, the position would now lie behind `end`, and the
    // last check of this method would fail.
    this.position = head + DIGEST.length + 32
    const byteLength = this.#readNumber(BYTE_LENGTH, end)
    ensure(byteLength <= MAX_PROJECT_CONTENT_BYTES, 'a file is too large')
    const executable = this.#readNumber(EXECUTABLE, end)
    ensure(executable <= 1 && this.position === end, 'a file has something else in it')
    return {
      $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.File',
      contentDigest: { $typeName: 'quillstead.agent.v1.Sha256', value },
      byteLength: BigInt(byteLength),
      executable: executable === 1,
    }
  }

  #readLink(end: number): Extract<TreeNode, { case: 'link' }>['value'] {
    const targetPath = this.readText(TARGET, end)
    ensure(isProjectPath(targetPath), 'a link leads out of the project')
    ensure(this.position === end, 'a link has something else in it')
    return { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Link', targetPath }
  }

  /** A number is left out when it is 0. */
  #readNumber(tag: number, end: number): number {
    if (this.position >= end || this.#tree[this.position] !== tag) return 0
    this.position++
    const value = this.#readVarint()
    ensure(value > 0, 'a 0 is written out')
    return value
  }

  #readVarint(): number {
    let value = 0
    // Factors run from 1 to 2 ** 42, so at most seven bytes are read and the value stays an exact
    // number. Multiplying avoids bit shifts, which cut to 32 bits.
    for (let factor = 1; factor < 2 ** 49; factor *= 128) {
      const byte = this.#tree[this.position++]
      ensure(byte !== undefined, 'the tree ends too early')
      value += (byte & 127) * factor
      if (byte >= 128) continue
      // A last byte of 0 adds nothing: 0x85 0x00 means 5, just as 0x05 does. Refusing it keeps one
      // encoding for each number.
      ensure(byte > 0 || factor === 1, 'a number is longer than it must be')
      return value
    }
    throw new ProjectRecordError('a number is too large')
  }
}

function measureNode(node: WorkspaceTreeEntry['node']): number {
  if (node.case === 'directory') return 0
  if (node.case === 'link') return fieldLength(textLength(node.value.targetPath))
  ensure(node.case === 'file', 'an entry is neither file, directory nor link')
  const { contentDigest, byteLength, executable } = node.value
  ensure(contentDigest && isDigest(contentDigest.value), 'a file lacks its digest')
  // Must agree with `putNode`, which leaves out a length of 0 and a false flag.
  return DIGEST.length + 32 + (byteLength ? 1 + varintLength(Number(byteLength)) : 0) + (executable ? 2 : 0)
}

/**
 * Relies on exact lengths from the measuring functions: a single byte written past the end of a
 * typed array is dropped without an error.
 */
class TreeWriter {
  readonly #bytes: Uint8Array
  #position = 0

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes
  }

  putNumber(tag: number, value: number): void {
    this.#bytes[this.#position++] = tag
    // Seven bits at a time, lowest first, with 128 added while more follow: 300 becomes 172 and 2.
    for (; value >= 128; value = Math.floor(value / 128)) this.#bytes[this.#position++] = (value % 128) + 128
    this.#bytes[this.#position++] = value
  }

  putText(tag: number, text: string, length: number): void {
    this.putNumber(tag, length)
    // UTF-8 takes more bytes than the string has units unless all of it is ASCII, so equal lengths
    // mean that each char code is its byte.
    if (length > text.length) this.#putBytes(encoder.encode(text))
    else for (let index = 0; index < length; index++) this.#bytes[this.#position++] = text.charCodeAt(index)
  }

  putNode(node: WorkspaceTreeEntry['node'], length: number): void {
    if (node.case === 'directory') return this.putNumber(DIRECTORY, 0)
    if (node.case === 'link') {
      this.putNumber(LINK, length)
      return this.putText(TARGET, node.value.targetPath, textLength(node.value.targetPath))
    }
    // `measureNode` has already refused a node of no kind, so what is left is a file with a
    // digest.
    const { contentDigest, byteLength, executable } = node.value!
    this.putNumber(FILE, length)
    this.#putBytes(DIGEST)
    this.#putBytes(contentDigest!.value)
    if (byteLength) this.putNumber(BYTE_LENGTH, Number(byteLength))
    if (executable) this.putNumber(EXECUTABLE, 1)
  }

  #putBytes(bytes: Uint8Array): void {
    this.#bytes.set(bytes, this.#position)
    this.#position += bytes.length
  }
}

/** With its tag and its length. */
function fieldLength(length: number): number {
  return 1 + varintLength(length) + length
}

function varintLength(value: number): number {
  let length = 1
  while ((value = Math.floor(value / 128)) > 0) length++
  return length
}

/** In UTF-8. Most paths are plain, and need no encoder. */
function textLength(text: string): number {
  if (!/[^\0-\x7f]/.test(text)) return text.length
  // The encoder would replace a lone surrogate, and two different paths could then get the same
  // bytes.
  ensure(text.isWellFormed(), 'a path is no text')
  return encoder.encode(text).length
}

const encoder = new TextEncoder()
