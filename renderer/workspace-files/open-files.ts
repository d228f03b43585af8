import type { FileEntry } from '@quillstead/types/file-reference'
import { shallowReadonly, shallowRef, type Ref } from 'vue'
import type { StartingPoint } from '../artifacts/model/starting-point.ts'
import { fileReferenceIdentityKey } from './file-reference-keys.ts'
import { fileKindOfMediaType, type OutputFileNode } from './output-file-tree.ts'

/** A file that the panel shows: of a list, of the conversation's outputs, or of the workspace. */
export interface OpenFile extends OutputFileNode {
  /** Only a file of a list has it. */
  queryFile?: FileEntry
  startAt?: StartingPoint
}

export function openFileOfEntry(entry: FileEntry): OpenFile {
  const { file_ref, name, media_type, byte_length, modified_at_ms, semantic_kind } = entry
  const { source } = file_ref
  const isLocal = source.kind === 'native' || source.kind === 'native_creation'
  const key = fileReferenceIdentityKey(file_ref)
  return {
    id: key,
    queryFile: entry,
    name,
    path: `file-query:${key}`,
    relativePath: isLocal ? source.path : name,
    kind: SEMANTIC_KINDS.get(semantic_kind) ?? fileKindOfMediaType(media_type ?? ''),
    mimeType: media_type || 'application/octet-stream',
    size: byte_length ?? 0,
    modifiedMs: modified_at_ms,
    childrenLoaded: true,
  }
}

const SEMANTIC_KINDS = new Map<unknown, OpenFile['kind']>([
  ['note', 'text'],
  ['image', 'image'],
  ['video', 'video'],
])

/** The files that were opened one after another, of which one shows or none. Their paths tell them apart. */
export function useOpenFiles() {
  const files = shallowRef<readonly OpenFile[]>([])
  const selected = shallowRef<OpenFile | null>(null)

  /** Puts newer records in the place of those that are shown. */
  function renew(newerOf: (file: OpenFile) => OpenFile | undefined) {
    const renewed = files.value.map((file) => newerOf(file) ?? file)
    const index = selected.value ? files.value.indexOf(selected.value) : -1
    files.value = renewed
    selected.value = renewed[index] ?? null
  }

  function update(file: OpenFile) {
    renew((other) => (other.path === file.path ? file : undefined))
  }

  return {
    files: shallowReadonly(files) as Readonly<Ref<readonly OpenFile[]>>,
    selected: shallowReadonly(selected) as Readonly<Ref<OpenFile | null>>,
    renew,
    update,
    open(file: OpenFile) {
      update(file)
      if (!files.value.includes(file)) files.value = [...files.value, file]
      selected.value = file
    },
    /** Nothing shows then; the files stay open. */
    deselect() {
      selected.value = null
    },
    /** The file before it shows next. */
    close(path: string) {
      const index = files.value.findIndex((file) => file.path === path)
      if (index < 0) return
      const wasSelected = files.value[index] === selected.value
      files.value = files.value.toSpliced(index, 1)
      if (wasSelected) selected.value = files.value[Math.max(0, index - 1)] ?? null
    },
    closeAll() {
      files.value = []
      selected.value = null
    },
  }
}
