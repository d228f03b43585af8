/*
 * Simulates in memory a file port that serves one text, for use in tests. Pushing onto `versions`
 * makes a new current version, since revision, content id and artifact version are all taken from
 * the length of that array. A reference obtained before the push then fails as changed, unless it
 * is inspected with `refreshReference`.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { getLogger, LOG_LEVELS } from '../../shell/diagnostics/logger.ts'
import { outputFile } from '../../workspace-files/file-port.fixture.ts'

// They tell of each step, and of what tests fail on purpose.
for (const name of ['FileEditing', 'WorkspaceArtifactPreview']) getLogger(name).level = LOG_LEVELS.fatal

/** A text that the agent runtime holds, with all of its versions. */
export class RuntimeFile {
  /** The last one is the current version. */
  readonly versions: string[]
  /** Asked before each answer, and may fail it. */
  answers: (operation: 'inspect' | 'open' | 'read') => void = () => {}
  readonly port: ProductFilePort
  readonly #name: string

  constructor(text: string, name = 'notes.md') {
    this.versions = [text]
    this.#name = name
    // Rejects rather than returning something empty, so that a test that strays into these calls
    // fails visibly.
    const unused = () => Promise.reject(new Error('Nobody asks for this here'))
    this.port = {
      listFiles: unused,
      readFile: unused,
      inspectFile: async (_target, file, { refreshReference, signal } = {}) => {
        this.#answer('inspect', signal)
        // With `refreshReference` a stale reference is answered with the current entry, which is
        // how a caller learns of a newer version.
        if (!refreshReference) this.#checkVersion(file as FileReference)
        return this.entry
      },
      openFile: async (_target, file, { signal } = {}) => {
        this.#answer('open', signal)
        this.#checkVersion(file)
        // Lengths count UTF-8 bytes and not characters: `é` is one character but two bytes.
        const bytes = new TextEncoder().encode(this.text)
        return {
          entry: this.entry,
          primary: {
            content_id: String(this.versions.length),
            media_type: 'text/plain',
            byte_length: String(bytes.length),
            sha256: await sha256Hex(bytes),
          },
          dependencies: [],
          resource_ref: null,
          file_tree: null,
          presentation_preview: null,
          artifact_origin: { artifact_id: this.#name, version: String(this.versions.length) },
        }
      },
      readContent: async (_target, _file, { content_id }, { signal } = {}) => {
        this.#answer('read', signal)
        // Content ids count from 1, so `2` reads `versions[1]`. No revision is checked, and older
        // content stays readable after a push.
        return new TextEncoder().encode(this.versions[Number(content_id) - 1])
      },
    }
  }

  get text(): string {
    return this.versions.at(-1) ?? ''
  }

  get entry(): FileEntry {
    return outputFile(this.#name, { revision: `r${this.versions.length}`, media_type: 'text/plain' })
  }

  #answer(operation: 'inspect' | 'open' | 'read', signal?: AbortSignal): void {
    // A cancelled call is rejected before it reaches `answers`, so the hook doesn't count it.
    signal?.throwIfAborted()
    this.answers(operation)
  }

  #checkVersion({ revision }: FileReference): void {
    if (revision !== this.entry.file_ref.revision) throw fileChanged()
  }
}

export function fileChanged(): Error {
  return Object.assign(new Error('The file has changed'), { code: 'file_query_changed' })
}
