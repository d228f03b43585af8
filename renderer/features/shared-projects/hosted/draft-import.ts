import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_TREE_ENTRIES, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { ContentSource } from './ports.ts'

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

/** Reads a content once, piece by piece. `ensureWanted` throws as soon as nobody wants the digest any more. */
export async function digestContent(
  { byteLength, read }: ContentSource,
  codec: Pick<HostedProjectCodec, 'createWorkspaceContentDigester'>,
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

const CHUNK = BigInt(WORKSPACE_CHUNK_BYTES)

function hasRepeatedPath(entries: readonly { path: string }[]): boolean {
  return new Set(entries.map(({ path }) => path)).size < entries.length
}
