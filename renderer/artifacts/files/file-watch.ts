import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import type { FileQueryContext } from '../../workspace-files/file-query-context.ts'
import { isFileAccessRevoked, isFileChanged } from '../../workspace-files/file-query-failure.ts'
import { fileReferenceRevisionKey } from '../../workspace-files/file-reference-keys.ts'
import { FileReferenceWatch } from '../../workspace-files/file-reference-watch.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'

export interface WatchedFileOptions {
  port: ProductFilePort
  /** Without it the file is watched on its own. */
  context?: FileQueryContext
  /** Whether somebody takes over when the file has another version. */
  canMove: boolean
  /** The same version, with another name perhaps. */
  onRenewed(file: FileEntry): void
  onMoved(newer: FileEntry): void
  /** Nobody can see the file any longer. Comes once, and nothing after it. */
  onInvalid(error: unknown): void
}

/** One version of the file. Its signal ends whatever was begun for it. */
export interface WatchedVersion {
  file: FileEntry
  readonly signal: AbortSignal
  /** The file has another version, which takes over as soon as nothing is being saved. */
  hasMoved: boolean
}

/** An open file, whose version is looked after as long as it is open. */
export class WatchedFile {
  readonly #options: WatchedFileOptions
  readonly #end = new AbortController()
  readonly #ownWatch: FileReferenceWatch | undefined
  #version: (WatchedVersion & { stop(reason: unknown): void }) | undefined

  constructor(options: WatchedFileOptions) {
    this.#options = options
    this.#ownWatch = options.context ? undefined : new FileReferenceWatch(options.port)
  }

  get signal(): AbortSignal {
    return this.#end.signal
  }

  /** Throws why the file was closed, once it is. */
  get version(): WatchedVersion {
    this.signal.throwIfAborted()
    if (!this.#version) throw new Error('No version of the file is watched yet')
    return this.#version
  }

  isCurrent(version: WatchedVersion): boolean {
    return version === this.#version
  }

  /** From now on this is the version that counts. */
  watch(file: FileEntry): void {
    const abort = new AbortController()
    const version = { file, signal: abort.signal, hasMoved: false, stop: (reason: unknown) => abort.abort(reason) }
    const stopWatching = this.#observe(
      file.file_ref,
      (error) => this.isCurrent(version) && this.invalidate(error),
      (newer) => this.isCurrent(version) && this.#take(version, newer),
    )
    version.stop = (reason) => {
      abort.abort(reason)
      stopWatching()
    }
    const former = this.#version
    this.#version = version
    former?.stop(endOfFile())
  }

  /**
   * Asks for something of this version. When the file is said to have changed, it is looked at, and asked for again if it
   * hasn't: the watch lets more and more time pass between such looks.
   */
  async ask<Answer>(
    version: WatchedVersion,
    call: (signal: AbortSignal) => Promise<Answer>,
    signal: AbortSignal = version.signal,
  ): Promise<Answer> {
    const ownSignal = signal === version.signal ? signal : AbortSignal.any([version.signal, signal])
    for (;;) {
      ownSignal.throwIfAborted()
      try {
        return await call(ownSignal)
      } catch (error) {
        if (ownSignal.aborted) throw error
        if (!this.#options.canMove || !isFileChanged(error)) {
          this.checkAccess(error)
          throw error
        }
      }
      if (!version.hasMoved) await this.#reconcile(version.file.file_ref, ownSignal)
      if (version.hasMoved) throw endOfFile()
    }
  }

  /** Closes the file when the error says that the user may no longer see it. */
  checkAccess(error: unknown): void {
    if (isFileAccessRevoked(error)) this.invalidate(error)
  }

  invalidate(error: unknown): void {
    if (this.signal.aborted) return
    this.close()
    this.#options.onInvalid(error)
  }

  close(): void {
    const reason = endOfFile()
    this.#end.abort(reason)
    this.#version?.stop(reason)
    this.#ownWatch?.dispose()
  }

  #take(version: WatchedVersion, newer: FileEntry): void {
    if (fileReferenceRevisionKey(newer.file_ref) === fileReferenceRevisionKey(version.file.file_ref)) {
      version.file = newer
      this.#options.onRenewed(newer)
    } else if (this.#options.canMove) {
      version.hasMoved = true
      this.#options.onMoved(newer)
    } else {
      this.invalidate(new ArtifactFailure('fileChanged', { code: 'file_query_changed' }))
    }
  }

  #observe(
    reference: FileReference,
    onInvalid: (error: unknown) => void,
    onUpdated: (entry: FileEntry) => void,
  ): () => void {
    const { context } = this.#options
    if (context) return context.watchFile(reference, onInvalid, onUpdated)
    return this.#ownWatch!.acquire(OWN_PARTITION, reference, onInvalid, onUpdated)
  }

  #reconcile(reference: FileReference, signal: AbortSignal): Promise<FileEntry> {
    const { context } = this.#options
    if (context) return context.reconcileFile(reference, signal)
    return this.#ownWatch!.reconcile(OWN_PARTITION, reference, signal)
  }
}

const OWN_PARTITION = 'preview'

function endOfFile(): DOMException {
  return new DOMException('The file is no longer open', 'AbortError')
}
