import type { FileContentDescriptor, FileEntry } from '@quillstead/types/file-reference'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { FileEditingTrace } from './file-editing-trace.ts'

/** Writes the text of one file. It only writes: whoever calls it looks afterwards at what the file holds. */
export interface ArtifactTextEditing {
  /** Whether a text can be written over this version. Keeps whatever that needs. */
  prepare(base: ArtifactEditBase): Promise<boolean>
  /** Resolves when the text is the next version of the file. */
  save(write: ArtifactEditBase & { text: string; autosave?: boolean }): Promise<void>
}

/** The version of a file from which an edit begins. */
export interface ArtifactEditBase {
  file: FileEntry
  descriptor: FileContentDescriptor
  /** What the user saw of it. */
  read: ArtifactReadResult
  baseText: string
  /** Ends the edit. */
  signal: AbortSignal
  trace: FileEditingTrace
}
