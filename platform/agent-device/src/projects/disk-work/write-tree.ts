/*
 * Turns an encoded workspace tree into files on disk, either as a whole new folder or by changing
 * a folder that holds an earlier tree. Both ways decode the tree with the codec and hand entries
 * to one writer, which finds the bytes of a file by digest among the given places. A new folder is
 * built under a temporary name and renamed at the end. An update works in place and depends on its
 * order: remove, check the parents for links, then add. A failure to write or remove an entry
 * surfaces as a FolderFailure with the relative path.
 */
import {
  chmodSync,
  closeSync,
  lstatSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeSync,
} from 'node:fs'
import path from 'node:path'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { temporarySibling } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { type ContentPlace, keyOf } from '../kept-contents.ts'
import { FolderFailure } from './folder-failure.ts'

export interface TreeWriting {
  /** Must not exist. It appears with all that is in it. */
  folder: string
  tree: Uint8Array
  places: readonly ContentPlace[]
}

export interface FolderUpdate {
  /** Holds exactly the first tree. */
  folder: string
  from: Uint8Array
  to: Uint8Array
  places: readonly ContentPlace[]
}

/**
 * Writes a tree into a new folder that only its owner can read. Links come last, so nothing is ever written through
 * one. A name that is already taken differs from another one only for people.
 */
export function writeTree({ folder, tree, places }: TreeWriting): void {
  mkdirSync(path.dirname(folder), { recursive: true, mode: 0o700 })
  const unfinished = temporarySibling(folder)
  try {
    mkdirSync(unfinished, { mode: 0o700 })
    const entries = codec.readWorkspaceTree(tree).map(({ entry }) => entry)
    writeEntries(unfinished, entries, places)
    renameSync(unfinished, folder)
  } catch (error) {
    rmSync(unfinished, { recursive: true, force: true })
    throw error
  }
}

/** Changes only what differs. Whoever is killed meanwhile can't know what the folder holds. */
export function updateFolder({ folder, from, to, places }: FolderUpdate): void {
  // Starts as everything to be removed; entries found unchanged in the new tree are taken out. If
  // the folder had a and b, and the new tree has a changed b and c, then a and b are removed, and
  // b and c are written.
  const before = new Map(
    codec.readWorkspaceTree(from).map(({ entry, bytes }) => [entry.relativePath, { entry, bytes }]),
  )
  const added: WorkspaceTreeEntry[] = []
  for (const { entry, bytes } of codec.readWorkspaceTree(to)) {
    const same = before.get(entry.relativePath)
    if (same && Buffer.compare(same.bytes, bytes) === 0) before.delete(entry.relativePath)
    else added.push(entry)
  }
  // What lies in a folder comes behind it, and goes first.
  for (const { entry } of [...before.values()].reverse()) removeEntry(folder, entry)
  // A parent that is itself new needs no check, because mkdirSync fails if anything lies in its
  // place.
  const isNew = new Set(added.map(({ relativePath }) => relativePath))
  for (const parent of new Set(added.map(({ relativePath }) => path.posix.dirname(relativePath)))) {
    ensureNoLink(folder, parent, isNew)
  }
  writeEntries(folder, added, places)
}

const BUFFER_BYTES = 1024 * 1024
/**
 * Finds a reserved name in any part of the path, with or without an extension: "notes/aux.txt" and
 * "plan." match, "auxiliary" doesn't.
 */
const WINDOWS_REFUSES = /[<>:"|?*\p{Cc}]|[. ](\/|$)|(^|\/)(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.[^/]*)?(\/|$)/iu

function writeEntries(folder: string, entries: readonly WorkspaceTreeEntry[], places: readonly ContentPlace[]): void {
  const byDigest = new Map(places.map((place) => [keyOf(place.sha256), place]))
  const buffer = Buffer.allocUnsafe(BUFFER_BYTES)
  // The sort is stable, so folders stay ahead of what lies in them: link a, folder b, file b/c
  // becomes b, b/c, a.
  const inOrder = [...entries].sort(
    (one, other) => Number(one.node.case === 'link') - Number(other.node.case === 'link'),
  )
  for (const { relativePath, node } of inOrder) {
    if (process.platform === 'win32' && WINDOWS_REFUSES.test(relativePath))
      throw new FolderFailure('name', relativePath)
    const place = path.join(folder, relativePath)
    try {
      if (node.case === 'directory') mkdirSync(place, { mode: 0o700 })
      else if (node.case === 'link') symlinkSync(linkText(relativePath, node.value.targetPath), place)
      else if (node.case === 'file') {
        const content = byDigest.get(keyOf(node.value.contentDigest!.value))
        if (!content) throw new Error('The content is missing')
        copyContent(content, place, buffer)
        // The file was created with 0o600, so the right to execute is added once its content is
        // complete.
        if (node.value.executable) chmodSync(place, 0o700)
      }
    } catch (error) {
      throw new FolderFailure(hasCode(error, 'EEXIST') ? 'same_name' : 'unwritable', relativePath, error)
    }
  }
}

function copyContent({ file, start, byteLength }: ContentPlace, target: string, buffer: Buffer): void {
  // The flag makes opening fail if the name is taken, even by a link. The caller turns that EEXIST
  // into 'same_name'.
  const output = openSync(target, 'wx', 0o600)
  try {
    // An empty file is created without opening its source, and the finally block still closes it.
    if (byteLength === 0) return
    const input = openSync(file, 'r')
    try {
      // Reads and writes may handle fewer bytes than asked, so both loops count what was really
      // done. 2.5 MiB takes at least three reads. A read of zero means the source ended early, and
      // without the throw the loop would never finish.
      for (let done = 0; done < byteLength;) {
        const read = readSync(input, buffer, 0, Math.min(buffer.length, byteLength - done), start + done)
        if (read === 0) throw new Error('The content has been cut off')
        for (let written = 0; written < read;) written += writeSync(output, buffer, written, read - written)
        done += read
      }
    } finally {
      closeSync(input)
    }
  } finally {
    closeSync(output)
  }
}

function removeEntry(folder: string, { relativePath, node }: WorkspaceTreeEntry): void {
  try {
    // Only an empty folder can be removed this way, so files unknown to the tree make the update
    // fail instead of vanishing. Unlinking a link leaves its target alone.
    if (node.case === 'directory') rmdirSync(path.join(folder, relativePath))
    else unlinkSync(path.join(folder, relativePath))
  } catch (error) {
    throw new FolderFailure('unwritable', relativePath, error)
  }
}

/** Somebody may have put a link where the tree has a folder. */
function ensureNoLink(folder: string, parent: string, isNew: ReadonlySet<string>): void {
  // For "a/b" this checks a/b, then a. Stopping at a new part skips nothing, since the parent of
  // that part is checked in its own turn.
  for (let part = parent; part !== '.' && !isNew.has(part); part = path.posix.dirname(part)) {
    if (!lstatSync(path.join(folder, part)).isDirectory()) throw new FolderFailure('unwritable', part)
  }
}

/** As links have it: seen from where the link lies. */
function linkText(link: string, target: string): string {
  // A link "docs/latest" to "docs/v2" reads "v2", and one to "docs" itself would be empty, so it
  // reads ".".
  return path.posix.relative(path.posix.dirname(link), target) || '.'
}
