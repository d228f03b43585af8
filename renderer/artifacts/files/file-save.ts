import { sha256Hex } from '@quillstead/types/digests'
import type { FileContentDescriptor, FileEntry } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { utf8Length } from '@quillstead/types/utf8'
import { shallowRef } from 'vue'
import { fileReferenceTarget } from '../../shell/bridge/file-reference.ts'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { isFileChanged, longerDelay } from '../../workspace-files/file-query-failure.ts'
import { fileReferenceIdentityKey, fileReferenceRevisionKey } from '../../workspace-files/file-reference-keys.ts'
import { ArtifactFailure, artifactFailureText } from '../model/artifact-failure.ts'
import { errorLogFields, type FileEditingTrace, fileLogFields } from './file-editing-trace.ts'
import type { WatchedFile } from './file-watch.ts'
import { classifySaveFailure, QuillsteadArtifactSaveConflictError } from './save-failure.ts'
import type { ArtifactEditBase, ArtifactTextEditing } from './text-editing.ts'

export interface FileSavingOptions {
  watched: WatchedFile
  port: ProductFilePort
  textEditing?: ArtifactTextEditing
  trace: FileEditingTrace
  /** Whether the user may edit the file at all. */
  mayEdit(): boolean
  /** The file holds what was written, and this is its version now. */
  onSaved(file: FileEntry, descriptor: FileContentDescriptor): void
  /** The file has another version, which came while a text was being saved. */
  onMoved(newer: FileEntry): void
  /** Comes a moment after the last save. */
  onQuiet(): void
}

/** Brings texts into one open file: never over a version that the user hasn't seen, and never unverified. */
export class FileSaving {
  readonly #options: FileSavingOptions
  /** From where the next edit begins. Without it nothing can be saved. */
  readonly #base = shallowRef<ArtifactEditBase>()
  #preparation: Promise<void> | undefined
  #running: Promise<void> | undefined
  /** Was begun, and nobody knows yet whether the file has it. The next save goes on with it first. */
  #pending: PendingWrite | undefined
  #deferred: FileEntry | undefined
  #isSaving = false
  #quietTimer: ReturnType<typeof setTimeout> | undefined

  constructor(options: FileSavingOptions) {
    this.#options = options
  }

  /** Follows what happens to the file, so whoever computes something with it computes it anew. */
  get canSave(): boolean {
    return this.#options.textEditing !== undefined && this.#base.value !== undefined
  }

  /** Also while a text waits until the file can be written. */
  get isSaving(): boolean {
    return this.#isSaving || this.#running !== undefined
  }

  /** Nothing can be saved until a new version is prepared. */
  forgetBase(): void {
    this.#base.value = undefined
    this.#preparation = undefined
  }

  /** Finds out whether this version can be edited. That may take a while, and never fails. */
  prepareBase(base: ArtifactEditBase): void {
    const { trace, watched } = this.#options
    const version = watched.version
    this.#preparation = this.#prepare(base).then(
      (editable) => {
        if (base.signal.aborted || !watched.isCurrent(version)) return
        this.#base.value = editable ? base : undefined
        trace.event('edit.preparation_completed', { editable })
      },
      (error: unknown) => {
        if (!base.signal.aborted) trace.event('edit.preparation_failed', errorLogFields(error), 'warn')
      },
    )
  }

  /** A new version that comes while a text is on its way waits until that has arrived. Answers whether it does. */
  defer(newer: FileEntry): boolean {
    const isBusy = this.#isSaving || this.#pending !== undefined
    if (isBusy) this.#deferred = newer
    return isBusy
  }

  /** One after another. When a save fails, those that wait for it fail too. */
  async save(text: string, autosave?: boolean): Promise<void> {
    while (this.#running) await this.#running
    this.#running = this.#save(text, autosave).finally(() => (this.#running = undefined))
    return this.#running
  }

  close(): void {
    clearTimeout(this.#quietTimer)
    this.forgetBase()
  }

  async #save(text: string, autosave?: boolean): Promise<void> {
    const { watched, trace, textEditing, mayEdit } = this.#options
    watched.signal.throwIfAborted()
    await this.#preparation
    const file = fileLogFields(watched.version.file)
    if (!textEditing || !this.#base.value || !mayEdit()) {
      const fields = {
        ...file,
        hasEditOwner: textEditing !== undefined,
        hasEditableBase: this.#base.value !== undefined,
      }
      trace.event('save.blocked', fields, 'warn')
      throw new ArtifactFailure('notEditable')
    }
    trace.event('save.requested', {
      ...file,
      editedBytes: utf8Length(text),
      resumingWrite: this.#pending !== undefined,
      writeAlreadyCommitted: this.#pending?.committed ?? false,
    })
    this.#isSaving = true
    clearTimeout(this.#quietTimer)
    try {
      await this.#write(textEditing, text, autosave)
    } catch (error) {
      this.#failed(error, file)
      throw error
    } finally {
      this.#quietTimer = setTimeout(() => this.#becomeQuiet())
    }
  }

  async #write(textEditing: ArtifactTextEditing, text: string, autosave?: boolean): Promise<void> {
    const { trace, watched } = this.#options
    for (;;) {
      this.#pending ??= await this.#beginWrite(text, autosave)
      const write = this.#pending
      if (!write) return
      if (!write.committed) {
        const { base } = write
        const request = { ...base, text: write.text, autosave: write.autosave, signal: watched.signal }
        await trace.step('save_content', () => textEditing.save(request))
        write.committed = true
      }
      await trace.step(
        'verify_committed_version',
        () => this.#verify(write),
        {},
        (descriptor) => ({
          ...fileLogFields(descriptor.entry),
          version: descriptor.artifact_origin?.version,
          editable: this.canSave,
        }),
      )
      if (write.text === text) return
    }
  }

  /** Undefined when the file holds the text already. */
  async #beginWrite(text: string, autosave?: boolean): Promise<PendingWrite | undefined> {
    const { port, trace, watched } = this.#options
    const base = this.#base.value
    if (!base) throw new ArtifactFailure('editingEnded')
    if (text === base.baseText) {
      trace.event('save.unchanged')
      return undefined
    }
    const { file_ref } = base.file
    const inspect = () => port.inspectFile(fileReferenceTarget(file_ref), file_ref, { signal: watched.signal })
    try {
      await trace.step('inspect_before_save', inspect, fileLogFields(base.file))
    } catch (cause) {
      if (!isFileChanged(cause)) throw cause
      throw new QuillsteadArtifactSaveConflictError(artifactFailureText('changedBeforeSave'), { cause })
    }
    return { base, text, autosave, committed: false }
  }

  /** The next edit begins from the version that the write has made, if it holds exactly what was written. */
  async #verify({ base, text }: PendingWrite): Promise<FileContentDescriptor> {
    const { onSaved, textEditing, trace, watched } = this.#options
    const { file, descriptor } = await this.#readNewVersion(base.file)
    if (descriptor.primary.sha256 !== (await sha256Hex(new TextEncoder().encode(text)))) {
      this.#deferred = file
      throw new QuillsteadArtifactSaveConflictError(artifactFailureText('changedAfterSave'), { latest: file })
    }
    const next: ArtifactEditBase = {
      file,
      descriptor,
      read: { ...base.read, textContent: text },
      baseText: text,
      signal: watched.signal,
      trace: trace.child(fileLogFields(file)),
    }
    const editable = textEditing !== undefined && (await this.#prepare(next))
    watched.watch(file)
    this.#base.value = editable ? next : undefined
    this.#pending = undefined
    if (this.#deferred && isSameVersion(this.#deferred, file)) this.#deferred = undefined
    onSaved(file, descriptor)
    return descriptor
  }

  /** It may take a moment until the new version can be read. */
  async #readNewVersion(former: FileEntry): Promise<{ file: FileEntry; descriptor: FileContentDescriptor }> {
    const { port, watched } = this.#options
    const { signal } = watched
    const { file_ref } = former
    let delay: number | undefined
    for (;;) {
      try {
        const file = await port.inspectFile(fileReferenceTarget(file_ref), file_ref, { signal, refreshReference: true })
        if (fileReferenceIdentityKey(file.file_ref) !== fileReferenceIdentityKey(file_ref)) {
          throw new ArtifactFailure('otherFileSaved')
        }
        const descriptor = await port.openFile(fileReferenceTarget(file.file_ref), file.file_ref, { signal })
        return { file, descriptor }
      } catch (error) {
        if (!isFileChanged(error)) throw error
        delay = longerDelay(delay, 100, 2000)
        await pause(delay, signal)
      }
    }
  }

  /** A failure means that the file can only be read, unless the user may no longer even do that. */
  async #prepare(base: ArtifactEditBase): Promise<boolean> {
    const { textEditing, trace, watched } = this.#options
    const { signal } = base
    try {
      const prepare = async () => {
        signal.throwIfAborted()
        return textEditing?.prepare(base) ?? false
      }
      return await abortableRead(Promise.resolve().then(prepare), signal)
    } catch (error) {
      if (signal.aborted) throw error
      watched.checkAccess(error)
      if (watched.signal.aborted) throw error
      trace.event('edit.preparation_deferred', { ...fileLogFields(base.file), ...errorLogFields(error) }, 'warn')
      return false
    }
  }

  #failed(error: unknown, file: object): void {
    const { trace, watched } = this.#options
    const { disposition } = classifySaveFailure(error)
    const writeAlreadyCommitted = this.#pending?.committed ?? false
    trace.event('save.failed', { ...file, ...errorLogFields(error), writeAlreadyCommitted, disposition }, 'warn')
    watched.checkAccess(error)
    if (disposition !== 'retry' && !isFileChanged(error)) this.#pending = undefined
  }

  #becomeQuiet(): void {
    const { onMoved, onQuiet, watched } = this.#options
    this.#isSaving = false
    if (watched.signal.aborted) return
    const newer = this.#deferred
    if (newer && !this.#pending) {
      this.#deferred = undefined
      onMoved(newer)
    }
    onQuiet()
  }
}

interface PendingWrite {
  readonly base: ArtifactEditBase
  readonly text: string
  readonly autosave?: boolean
  /** The file has had it. */
  committed: boolean
}

function isSameVersion(left: FileEntry, right: FileEntry): boolean {
  return fileReferenceRevisionKey(left.file_ref) === fileReferenceRevisionKey(right.file_ref)
}

async function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, ms)
  await abortableRead(promise, signal).finally(() => clearTimeout(timer))
}
