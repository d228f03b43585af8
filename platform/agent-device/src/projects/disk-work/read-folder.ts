import { createHash } from 'node:crypto'
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
  writeSync,
} from 'node:fs'
import path from 'node:path'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { isProjectPath } from '@quillstead/project-codec/project-path'
import { MAX_PROJECT_CONTENT_BYTES, MAX_TREE_BYTES, MAX_TREE_ENTRIES } from '@quillstead/types/shared-project-limits'
import type { WrittenContent } from '../kept-contents.ts'
import { FolderFailure } from './folder-failure.ts'
import { type FolderChoice, folderRule } from './left-out.ts'

export interface FolderReading {
  folder: string
  /** Where contents go that aren't kept yet. It must not exist. */
  file: string
  /** A tree whose contents are kept. Disks that know no programs take from it which files are some. */
  base?: Uint8Array
  choice?: FolderChoice
}

export interface FolderRead {
  /** An encoded `WorkspaceTree`. */
  tree: Uint8Array
  written: WrittenContent[]
  /** By default, because a link leads out of the folder, or because it is no file at all. */
  leftOut: string[]
}

/** Copies the contents of a folder in the very pass that lists them, so the list says what was copied. */
export function readFolder({ folder, file, base, choice }: FolderReading): FolderRead {
  const known = knownFiles(base)
  const standingOf = folderRule(choice)
  const entries = new Map<string, WorkspaceTreeEntry['node']>()
  const leftOut: string[] = []
  /** Told together: whoever has them left out shall not have to try for each. */
  const unreadable: string[] = []
  const writer = createContentWriter(file, known.digests)

  function ifReadable<Found>(read: () => Found): Found | null {
    try {
      return read()
    } catch (error) {
      if (!(error instanceof FolderFailure) || error.defect !== 'unreadable' || error.path === '') throw error
      unreadable.push(error.path)
      if (unreadable.length === MAX_UNREADABLE) throw failure()
      return null
    }
  }
  const failure = () => new FolderFailure('unreadable', unreadable[0]!, undefined, unreadable)

  function visit(parent: string): void {
    const found = parent === '' ? list(folder, parent) : ifReadable(() => list(folder, parent))
    for (const entry of found ?? []) {
      const relative = parent === '' ? entry.name : `${parent}/${entry.name}`
      const standing = standingOf(relative)
      if (standing === 'left_out') leftOut.push(relative)
      if (standing !== 'part') continue
      if (!isProjectPath(relative)) throw new FolderFailure('name', relative)
      if (entry.isDirectory()) {
        add(relative, { case: 'directory', value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Directory' } })
        visit(relative)
      } else if (entry.isSymbolicLink()) {
        const targetPath = linkTarget(folder, relative)
        if (targetPath === null) leftOut.push(relative)
        else
          add(relative, {
            case: 'link',
            value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Link', targetPath },
          })
      } else if (entry.isFile()) {
        const value = ifReadable(() => writer.copy(path.join(folder, relative), relative, known.programs))
        if (value) add(relative, { case: 'file', value })
      } else leftOut.push(relative)
    }
  }

  function add(relative: string, node: WorkspaceTreeEntry['node']): void {
    entries.set(relative, node)
    if (entries.size > MAX_TREE_ENTRIES) throw new FolderFailure('too_many', fullestFolder(entries.keys()))
  }

  try {
    visit('')
    if (unreadable.length > 0) throw failure()
    const tree = codec.joinWorkspaceTree(
      [...entries.keys()]
        .sort((one, other) => (one < other ? -1 : 1))
        .map((relativePath) => {
          const node = entries.get(relativePath)!
          return codec.encodeWorkspaceTreeEntry({
            $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry',
            relativePath,
            node,
          })
        }),
    )
    if (tree.length > MAX_TREE_BYTES) throw new FolderFailure('too_many', fullestFolder(entries.keys()))
    return { tree, written: writer.finish(), leftOut: leftOut.sort() }
  } finally {
    writer.close()
  }
}

type FileNode = Extract<WorkspaceTreeEntry['node'], { case: 'file' }>['value']

/** Nobody reads on, and there is something else to be done about such a folder. */
const MAX_UNREADABLE = 500
const BUFFER_BYTES = 1024 * 1024

/** Each content is written once, behind the last one. */
function createContentWriter(file: string, kept: Set<string>) {
  const output = openSync(file, 'wx', 0o600)
  const buffer = Buffer.allocUnsafe(BUFFER_BYTES)
  const written: WrittenContent[] = []
  const hasBase = kept.size > 0
  let end = 0

  /** Reads to the end of the file, wherever that is by then. */
  function pass(
    input: number,
    onPiece?: (piece: Buffer, position: number) => void,
  ): { sha256: Buffer; length: number } {
    const hash = createHash('sha256')
    let length = 0
    for (let read = 0; (read = readSync(input, buffer, 0, BUFFER_BYTES, length)) > 0; length += read) {
      const piece = buffer.subarray(0, read)
      hash.update(piece)
      onPiece?.(piece, length)
    }
    return { sha256: hash.digest(), length }
  }

  function keep(input: number): { sha256: Buffer; length: number } {
    if (hasBase) {
      const found = pass(input)
      if (kept.has(found.sha256.toString('hex'))) return found
    }
    const found = pass(input, (piece, position) => writeAll(output, piece, end + position))
    const key = found.sha256.toString('hex')
    if (!kept.has(key)) {
      kept.add(key)
      written.push({ sha256: new Uint8Array(found.sha256), byteLength: found.length, start: end })
      end += found.length
    }
    return found
  }

  return {
    copy(place: string, relative: string, programs: ReadonlySet<string>): FileNode {
      let input: number | undefined
      try {
        // Neither a link nor a pipe that has come there since.
        input = openSync(place, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0))
        const status = fstatSync(input)
        if (!status.isFile()) throw new FolderFailure('unreadable', relative)
        if (status.size > MAX_PROJECT_CONTENT_BYTES - end) throw new FolderFailure('too_large', relative)
        const { sha256, length } = keep(input)
        const executable = process.platform === 'win32' ? programs.has(relative) : (status.mode & 0o100) !== 0
        return {
          $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.File',
          contentDigest: { $typeName: 'quillstead.agent.v1.Sha256', value: new Uint8Array(sha256) },
          byteLength: BigInt(length),
          executable,
        }
      } catch (error) {
        if (error instanceof FolderFailure || isOfOutput(error)) throw error
        throw new FolderFailure('unreadable', relative, error)
      } finally {
        if (input !== undefined) closeSync(input)
      }
    },

    finish(): WrittenContent[] {
      fsyncSync(output)
      return written
    },

    close: () => closeSync(output),
  }
}

/** The disk that is written to is full, which is no fault of the file. */
function isOfOutput(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error && error.syscall === 'write'
}

function writeAll(output: number, bytes: Buffer, position: number): void {
  for (let done = 0; done < bytes.length;) done += writeSync(output, bytes, done, bytes.length - done, position + done)
}

function list(folder: string, parent: string) {
  try {
    return readdirSync(path.join(folder, parent), { withFileTypes: true })
  } catch (error) {
    throw new FolderFailure('unreadable', parent || path.basename(folder), error)
  }
}

/** Seen from the folder; null when the link leads out of it, or to the folder itself. */
function linkTarget(folder: string, relative: string): string | null {
  const link = path.join(folder, relative)
  const target = path.relative(folder, path.resolve(path.dirname(link), readlinkSync(link))).replaceAll(path.sep, '/')
  return !path.isAbsolute(target) && isProjectPath(target) ? target : null
}

function knownFiles(base: Uint8Array | undefined): { digests: Set<string>; programs: Set<string> } {
  const digests = new Set<string>()
  const programs = new Set<string>()
  for (const { entry } of base ? codec.readWorkspaceTree(base) : []) {
    if (entry.node.case !== 'file') continue
    digests.add(Buffer.from(entry.node.value.contentDigest!.value).toString('hex'))
    if (entry.node.value.executable) programs.add(entry.relativePath)
  }
  return { digests, programs }
}

/** The one at the top that holds the most. */
function fullestFolder(paths: Iterable<string>): string {
  const counts = new Map<string, number>()
  for (const each of paths) {
    const top = each.split('/', 1)[0]!
    counts.set(top, (counts.get(top) ?? 0) + 1)
  }
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most))[0]
}
