/*
 * Keeps one record for each version of a file that is open in a partition, shared by its holders,
 * and asks the port about it again after an invalidation, with age or on request. invalidate,
 * ensureFresh and reconcile all lead to #inspect, which runs one look at a time for a record. The
 * outcome goes to #take or #fail, which answer waiting callers, tell holders and set the delay
 * before the next look. A file must be acquired before it can be reconciled, and records leave
 * through #remove alone.
 */
import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { fileReferenceTarget } from '../shell/bridge/file-reference.ts'
import { getLogger } from '../shell/diagnostics/logger.ts'
import { isNetworkError } from '../shell/diagnostics/ui-error.ts'
import { abortableRead } from '../shell/support/abortable-read.ts'
import type { FileQueryBinding } from './file-query-controller.ts'
import { FileQueryFailure, isFileAccessRevoked, isFileChanged, longerDelay } from './file-query-failure.ts'
import { fileReferenceRevisionKey } from './file-reference-keys.ts'

/** Told once, when the observation ends: the file has another version, is gone, or may no longer be seen. */
export type FileInvalidListener = (error: unknown) => void
/** Gets the entry each time that it was looked at, also the one of another version, with which the observation ends. */
export type FileUpdatedListener = (entry: FileEntry) => void

/** Looks after open files: whether they still are the version that is shown, and may be shown. */
export class FileReferenceWatch {
  readonly #port: Pick<ProductFilePort, 'inspectFile'>
  readonly #now: () => number
  readonly #files = new Map<string, WatchedFile>()

  constructor(port: Pick<ProductFilePort, 'inspectFile'>, now = () => Date.now()) {
    this.#port = port
    this.#now = now
  }

  /** Answers how to stop. */
  acquire(
    partition: string,
    reference: FileReference,
    onInvalid: FileInvalidListener,
    onUpdated?: FileUpdatedListener,
  ): () => void {
    const key = watchKey(partition, reference)
    let file = this.#files.get(key)
    if (!file) {
      // The limit counts records, so a further holder of a file already observed gets in even when
      // 256 are open.
      if (this.#files.size >= MAX_FILES) throw new FileQueryFailure('failure.tooManyOpen')
      file = createWatchedFile(key, partition, reference, this.#now())
      this.#files.set(key, file)
    }
    const observed = file
    const holder = { onInvalid, onUpdated }
    observed.holders.add(holder)
    // A second call does nothing, as the holder is already out of the set; the record goes with
    // its last holder.
    return () => {
      if (observed.holders.delete(holder) && observed.holders.size === 0) this.#remove(observed)
    }
  }

  /** Looks at an observed file once more. Calls in a row are spaced out, and wait until the file can be reached. */
  async reconcile(partition: string, reference: FileReference, signal?: AbortSignal): Promise<FileEntry> {
    signal?.throwIfAborted()
    const file = this.#files.get(watchKey(partition, reference))
    if (!file) throw new Error('File reference is no longer observed')

    const answer = Promise.withResolvers<FileEntry>()
    file.waiting.add(answer)
    // A look under way answers this caller too. Once a delay is set the look goes through the
    // timer, and a timer already running is not pushed back.
    if (!file.inspection) {
      if (file.retryDelay === undefined) void this.#inspect(file)
      else if (file.timer === undefined) this.#inspectLater(file)
    }
    try {
      return await abortableRead(answer.promise, signal)
    } finally {
      file.waiting.delete(answer)
    }
  }

  invalidate(matches: (binding: FileQueryBinding) => boolean): void {
    for (const file of this.#files.values()) {
      if (!matches(file.binding)) continue
      // #inspect clears this mark before it reads, so a mark set during a look makes it plan
      // another one afterwards.
      file.dirty = true
      if (!file.inspection) this.#inspectLater(file)
    }
  }

  async ensureFresh(): Promise<void> {
    // Looks start at once here, without regard to retryDelay. One that fails resolves too, so the
    // end of the wait doesn't mean that each file was reached.
    const stale = [...this.#files.values()].filter((file) => file.dirty || this.#now() - file.inspectedAt >= STALE_MS)
    await Promise.all(stale.map((file) => this.#inspect(file)))
  }

  /** Ends every observation. New ones may begin. */
  dispose(): void {
    for (const file of this.#files.values()) this.#remove(file)
  }

  #inspectLater(file: WatchedFile): void {
    file.dirty = true
    file.invalidatedAt ??= this.#now()
    // Each call puts the look off by 100 ms, but no further than 1000 ms after the first. With
    // calls at 0, 50 and so on up to 950, the last has 50 ms left and the look starts at 1000. A
    // retryDelay takes the place of this reckoning.
    const burstEnd = file.invalidatedAt + MAX_BURST_MS - this.#now()
    clearTimeout(file.timer)
    file.timer = setTimeout(() => void this.#inspect(file), file.retryDelay ?? Math.max(0, Math.min(100, burstEnd)))
  }

  /** Never rejects, unless a listener throws. */
  #inspect(file: WatchedFile): Promise<void> {
    if (file.inspection) return file.inspection.done
    if (this.#files.get(file.key) !== file) return Promise.resolve()
    stopTimer(file)
    file.dirty = false
    const abort = new AbortController()
    const done = this.#readEntry(file, abort.signal).then((outcome) => {
      // #remove has already rejected the callers and stopped the timer, so a late outcome must not
      // touch the record.
      if (abort.signal.aborted) return
      file.inspection = undefined
      if ('entry' in outcome) this.#take(file, outcome.entry)
      else this.#fail(file, outcome.error)
      const isCurrent = this.#files.get(file.key) === file
      // Listeners have run by now and may have released the file or begun a new look through
      // reconcile; either makes this plan needless.
      if (isCurrent && !file.inspection && (file.dirty || file.waiting.size > 0)) this.#inspectLater(file)
    })
    file.inspection = { abort, done }
    return done
  }

  async #readEntry({ reference }: WatchedFile, signal: AbortSignal): Promise<Inspection> {
    try {
      const target = fileReferenceTarget(reference)
      const entry = await this.#port.inspectFile(target, reference, { signal, refreshReference: true })
      if (entry.availability !== 'unavailable') return { entry }
      return { error: new FileQueryFailure('failure.fileGone', 'file_query_not_found') }
    } catch (error) {
      return { error }
    }
  }

  #take(file: WatchedFile, entry: FileEntry): void {
    const wasAsked = file.waiting.size > 0
    for (const { resolve } of file.waiting) resolve(entry)
    file.waiting.clear()
    if (fileReferenceRevisionKey(entry.file_ref) === fileReferenceRevisionKey(file.reference)) {
      file.inspectedAt = this.#now()
      // A look that someone asked for slows the next one; one that nobody waited for clears the
      // delay.
      file.retryDelay = wasAsked ? longerDelay(file.retryDelay, 100, 2000) : undefined
      for (const { onUpdated } of file.holders) onUpdated?.(entry)
      return
    }
    // The record goes first, so that a listener can acquire the file anew; #remove leaves the
    // holders in their set for the loop below.
    this.#remove(file)
    for (const { onInvalid, onUpdated } of file.holders) {
      if (onUpdated) onUpdated(entry)
      else onInvalid(new FileQueryFailure('failure.fileChanged', 'file_query_changed'))
    }
  }

  #fail(file: WatchedFile, error: unknown): void {
    // In this case and the next the waiting callers are kept, and the dirty mark makes #inspect
    // plan another look.
    if (isFileChanged(error)) {
      file.dirty = true
      file.retryDelay = longerDelay(file.retryDelay, 100, 2000)
    } else if (isNetworkError(error)) {
      file.dirty = true
      file.retryDelay = longerDelay(file.retryDelay, 2000, 30_000)
    } else {
      for (const { reject } of file.waiting) reject(error)
      file.waiting.clear()
      if (isFileAccessRevoked(error)) {
        this.#remove(file)
        for (const { onInvalid } of file.holders) onInvalid(error)
      } else {
        getLogger('FileReferenceWatch').warn('File validation deferred without revoking the reference', { error })
        // Makes the file count as stale for the next ensureFresh; the holders are told nothing.
        file.inspectedAt = 0
      }
    }
  }

  #remove(file: WatchedFile): void {
    // A holder may release after the observation ended, when the key can already belong to a newer
    // record.
    if (this.#files.get(file.key) === file) this.#files.delete(file.key)
    stopTimer(file)
    file.inspection?.abort.abort()
    file.inspection = undefined
    for (const { reject } of file.waiting) reject(new DOMException('File observation ended', 'AbortError'))
    file.waiting.clear()
  }
}

const MAX_FILES = 256
const STALE_MS = 30_000
const MAX_BURST_MS = 1000

type Inspection = { entry: FileEntry } | { error: unknown }

interface WatchedFile {
  readonly key: string
  readonly reference: FileReference
  /** By which invalidations find the file. */
  readonly binding: FileQueryBinding
  readonly holders: Set<{ onInvalid: FileInvalidListener; onUpdated?: FileUpdatedListener }>
  readonly waiting: Set<PromiseWithResolvers<FileEntry>>
  /** When it last was known to be this version. */
  inspectedAt: number
  dirty: boolean
  inspection?: { abort: AbortController; done: Promise<void> }
  timer?: ReturnType<typeof setTimeout>
  invalidatedAt?: number
  retryDelay?: number
}

/**
 * A new record counts as looked at now, so ensureFresh leaves it alone for the first 30 seconds
 * unless it is invalidated.
 */
function createWatchedFile(key: string, partition: string, reference: FileReference, now: number): WatchedFile {
  const binding = { partition, target: fileReferenceTarget(reference), query: { scope: reference.scope } }
  return { key, reference, binding, holders: new Set(), waiting: new Set(), inspectedAt: now, dirty: false }
}

function watchKey(partition: string, reference: FileReference): string {
  return JSON.stringify([partition, fileReferenceRevisionKey(reference)])
}

function stopTimer(file: WatchedFile): void {
  clearTimeout(file.timer)
  file.timer = file.invalidatedAt = undefined
}
