import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_TREE_ENTRIES, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { bytesToHex } from '@quillstead/types/digests'
import type { DraftBaseline } from './draft-baseline.ts'
import { type DraftState, keepSource, mark } from './draft-state.ts'
import { file } from './draft-tree.ts'
import type { ContentSource } from '../ports.ts'

export type ImportCodec = Pick<HostedProjectCodec, 'createWorkspaceContentDigester'>

export interface ImportedFile {
  path: string
  source: ContentSource
  /** Without it, a file stays as executable as the one that it replaces. */
  executable?: boolean
  /** When a checked tree tells it: what the draft's baseline has too isn't read again. */
  sha256?: Uint8Array
}

export type ImportedStructure = { path: string; kind: 'directory' } | { path: string; kind: 'link'; target: string }

export interface ImportOptions {
  /** What isn't a file. Needs `import`, as does `replace`. */
  structure?: readonly ImportedStructure[]
  /** Nothing but the import stays in the draft. */
  replace?: boolean
  /** The files come from elsewhere, so nobody knows what they depend on. */
  import?: boolean
  signal?: AbortSignal
  progress?: (done: number, total: number) => void
}

export function checkImport(files: readonly ImportedFile[], options: ImportOptions): void {
  const { structure = [], replace, import: isImport } = options
  const isEmpty = files.length === 0 && structure.length === 0 && !replace
  if (isEmpty || files.length > MAX_TREE_ENTRIES || hasRepeatedPath(files)) {
    throw new Error('Import file set is empty, repeated or exceeds its limit')
  }
  if ((options.structure || replace) && !isImport) {
    throw new Error('A complete import requires its original import mode')
  }
  const all = [...files, ...structure]
  if (all.length > MAX_TREE_ENTRIES || hasRepeatedPath(all)) {
    throw new Error('Imported tree repeats paths or exceeds its original limit')
  }
}

/** Brings all of it into a draft's next state. `ensureWanted` throws as soon as nobody wants that any more. */
export async function importInto(
  { tree, reads, sources }: DraftState,
  files: readonly ImportedFile[],
  { structure = [], progress }: ImportOptions,
  { codec, baseline, ensureWanted }: { codec: ImportCodec; baseline: DraftBaseline; ensureWanted: () => void },
): Promise<void> {
  for (const [index, { path, source, executable, sha256 }] of files.entries()) {
    ensureWanted()
    const replaced = tree.get(path)?.node
    if (replaced && replaced.case !== 'file') {
      throw new Error('A file cannot replace a directory or link implicitly')
    }
    const kept = keepSource(source)
    const isKnown = sha256 && baseline.hasContent(sha256, kept.byteLength)
    const digest = isKnown ? sha256.slice() : await digestContent(kept, codec, ensureWanted)
    tree.place(path, file(digest, kept.byteLength, executable ?? replaced?.value.executable ?? false))
    if (!isKnown) sources.set(bytesToHex(digest), { digest, source: kept })
    mark(reads, path, false)
    progress?.(index + 1, files.length)
  }
  for (const one of structure) {
    if (one.kind === 'directory') tree.placeDirectory(one.path)
    else tree.placeLink(one.path, one.target)
  }
  ensureWanted()
}

const CHUNK = BigInt(WORKSPACE_CHUNK_BYTES)

/** Reads a content once, piece by piece. */
async function digestContent(
  { byteLength, read }: ContentSource,
  codec: ImportCodec,
  ensureWanted: () => void,
): Promise<Uint8Array> {
  const digester = codec.createWorkspaceContentDigester(byteLength)
  try {
    let offset = 0n
    while (offset < byteLength) {
      ensureWanted()
      const length = Number(byteLength - offset < CHUNK ? byteLength - offset : CHUNK)
      const piece = await read(offset, length)
      try {
        ensureWanted()
        if (piece.length !== length) throw new Error('File changed while preparing the original draft')
        digester.push(piece)
      } finally {
        piece.fill(0)
      }
      offset += BigInt(length)
    }
    return digester.finish()
  } finally {
    digester.free()
  }
}

function hasRepeatedPath(entries: readonly { path: string }[]): boolean {
  return new Set(entries.map(({ path }) => path)).size < entries.length
}
