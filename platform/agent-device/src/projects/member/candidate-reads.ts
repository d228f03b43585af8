/*
 * Lets a page read a captured tree and its files in pieces. `open` reads the whole tree once and
 * notes the content digest of each file under its path; `read` then finds contents only through
 * those notes. Handles are kept in a weak map under the page object that opened them, so one page
 * can't use the handle of another, and forgotten pages take their handles with them.
 */
import { randomUUID } from 'node:crypto'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { DeviceFailure } from '../../failure.ts'
import type { KeptContents } from '../kept-contents.ts'
import type { LocalPage } from './local-project.ts'

/** What pages read of captured folders. It ends with the page. */
export interface CandidateReads {
  open(
    page: LocalPage,
    tree: Uint8Array,
    contents: KeptContents,
  ): Promise<{ readHandle: string; manifestBytes: bigint }>
  read(page: LocalPage, asked: CandidatePiece): Promise<Uint8Array>
  close(page: LocalPage, readHandle: string): void
}

export interface CandidatePiece {
  readHandle: string
  /** Empty for the tree itself. */
  relativePath: string
  offset: bigint
  length: number
}

interface CandidateRead {
  digests: ReadonlyMap<string, Uint8Array>
  contents: KeptContents
}

export function createCandidateReads(): CandidateReads {
  const reads = new WeakMap<LocalPage, Map<string, CandidateRead>>()

  return {
    async open(page, sha256, contents) {
      const tree = await contents.read(sha256, 0, MAX_TREE_BYTES)
      const digests = new Map([['', sha256]])
      for (const { entry } of codec.readWorkspaceTree(tree)) {
        // Other kinds of nodes get no digest, so asking to read one fails like an unknown path.
        if (entry.node.case === 'file') digests.set(entry.relativePath, entry.node.value.contentDigest!.value)
      }
      const readHandle = randomUUID()
      reads.set(page, (reads.get(page) ?? new Map<string, CandidateRead>()).set(readHandle, { digests, contents }))
      return { readHandle, manifestBytes: BigInt(tree.length) }
    },

    read(page, { readHandle, relativePath, offset, length }) {
      const opened = reads.get(page)?.get(readHandle)
      const digest = opened?.digests.get(relativePath)
      // One failure covers a handle of another page, a closed handle and a path that the tree
      // doesn't have.
      if (!digest) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This file is not open')
      if (length < 1 || length > WORKSPACE_CHUNK_BYTES) {
        throw new DeviceFailure('INVALID_REQUEST', 'A piece of another size was asked for')
      }
      return opened!.contents.read(digest, Number(offset), length)
    },

    close: (page, readHandle) => void reads.get(page)?.delete(readHandle),
  }
}
