import type { FileCoverage, FileEntry, FileQueryTarget, FileRetractionStatus } from '@quillstead/types/file-reference'
import { fileTargetKey } from '../shell/bridge/file-reference.ts'
import { codeOf } from '../shell/diagnostics/thrown-values.ts'
import { isNetworkError } from '../shell/diagnostics/ui-error.ts'
import { FileListChanged, readFileListing, type FileListPort, type FileListRequest } from './file-listing.ts'
import { FileQueryFailure, isFileAccessRevoked, isFileChanged, longerDelay } from './file-query-failure.ts'
import { fileReferenceRevisionKey } from './file-reference-keys.ts'

/** Which list is meant, and for whom. */
export interface FileQueryBinding {
  /** Names the signed-in identity. */
  partition: string
  target: FileQueryTarget
  query: FileListRequest['query']
}

/** A new one is published with every change. */
export interface FileQueryState {
  readonly entries: readonly FileEntry[]
  /** Null until the list has been read once. */
  readonly revision: string | null
  readonly coverage: FileCoverage | null
  readonly retractionStatus?: FileRetractionStatus
  readonly nextCursor: string | null
  /** Being read, or about to be read once more. */
  readonly loading: boolean
  readonly error: unknown
}

export const emptyFileQueryState: FileQueryState = {
  entries: [],
  revision: null,
  coverage: null,
  nextCursor: null,
  loading: false,
  error: null,
}

/** One view's hold on a list. None of its operations rejects: failures are part of the state. */
export interface FileQueryHandle {
  readonly snapshot: FileQueryState
  /** Reads the list unless it is known to be up to date. */
  ensureFresh(): Promise<void>
  loadMore(): Promise<void>
  retry(): Promise<void>
  release(): void
}

export interface FileQueryOptions {
  now?: () => number
  /** How long a reload waits for further changes. */
  coalesceMs?: number
  maxEntries?: number
  maxInactiveQueries?: number
  /** After this time a list counts as out of date. */
  staleMs?: number
}

/** Equal keys mean the same list, which all its views share. */
export function fileQueryBindingKey({ partition, target, query }: FileQueryBinding): string {
  const { scope, parent, name_query } = query
  const folder = parent ? fileReferenceRevisionKey(parent) : null
  return JSON.stringify([partition, fileTargetKey(target), scope, folder, name_query || null])
}

/** Reads lists of files for the views of the page, keeps them current, and drops them a while after their last view. */
export class FileQueryController {
  readonly #port: FileListPort
  readonly #options: Required<FileQueryOptions>
  readonly #queries = new Map<string, Query>()
  #disposed = false

  constructor(port: FileListPort, options: FileQueryOptions = {}) {
    this.#port = port
    this.#options = { ...DEFAULTS, ...options }
  }

  /** Calls the listener now and with every new state. A list that was never read waits for `ensureFresh`. */
  acquire(binding: FileQueryBinding, listener: (state: FileQueryState) => void): FileQueryHandle {
    if (this.#disposed) throw new Error('File query controller disposed')
    const { partition, target } = binding
    if (!partition || !(target.conversation_id || target.workspace_id)) throw new Error('File query authority required')

    const key = fileQueryBindingKey(binding)
    const query = this.#queries.get(key) ?? createQuery(key, binding)
    this.#queries.set(key, query)
    const hold = { listener }
    query.holds.add(hold)
    listener(query.state)
    this.#planReload(query)
    this.#prune()

    const isHeld = () => query.holds.has(hold)
    return {
      get snapshot() {
        return query.state
      },
      ensureFresh: async () => {
        if (isHeld()) await this.#ensureFresh(query)
      },
      loadMore: async () => {
        await query.load?.done
        if (isHeld() && query.state.nextCursor !== null) await this.#load(query, true)
      },
      retry: async () => {
        if (!isHeld()) return
        query.incompleteReads = 0
        query.conflicts = 0
        await this.#load(query, query.appends)
      },
      release: () => {
        if (!query.holds.delete(hold) || query.holds.size > 0) return
        query.releasedAt = this.#options.now()
        cancel(query)
        this.#prune()
      },
    }
  }

  /** What these lists show may have changed. Those in view are read again soon. */
  invalidate(matches: (binding: FileQueryBinding) => boolean): void {
    const { now, coalesceMs } = this.#options
    for (const query of this.#queries.values()) {
      if (!matches(query.binding)) continue
      query.dirty = true
      query.invalidations++
      query.incompleteReads = 0
      // A list that is being read is read once more afterwards.
      if (query.load) continue
      const since = query.invalidatedAt ?? now()
      cancel(query)
      if (query.holds.size === 0) continue
      query.invalidatedAt = since
      this.#loadLater(query, Math.max(0, Math.min(coalesceMs, since + MAX_BURST_MS - now())))
    }
  }

  /** Ends the lists of an identity that may no longer see them. */
  revoke(partition: string): void {
    for (const query of this.#queries.values()) {
      if (query.binding.partition !== partition) continue
      cancel(query)
      query.dirty = true
      this.#queries.delete(query.key)
      publish(query, { ...emptyFileQueryState, error: new FileQueryFailure('failure.accessEnded') })
    }
  }

  async ensureFreshActive(): Promise<void> {
    const active = [...this.#queries.values()].filter((query) => query.holds.size > 0)
    await Promise.all(active.map((query) => this.#ensureFresh(query)))
  }

  dispose(): void {
    this.#disposed = true
    for (const query of this.#queries.values()) {
      cancel(query)
      publish(query, emptyFileQueryState)
      query.holds.clear()
    }
    this.#queries.clear()
  }

  async #ensureFresh(query: Query): Promise<void> {
    const { now, staleMs } = this.#options
    const isFresh = !query.dirty && query.state.revision !== null && now() - query.updatedAt < staleMs
    if (!isFresh) await this.#load(query)
  }

  /** Never rejects. Whoever asks while the list is being read waits for that. */
  #load(query: Query, append = false): Promise<void> {
    if (query.load) return query.load.done
    if (this.#queries.get(query.key) !== query || query.holds.size === 0) return Promise.resolve()
    stopTimer(query)
    query.appends = append
    const abort = new AbortController()
    const done = this.#read(query, append, abort.signal)
    query.load = { abort, done }
    publish(query, { ...query.state, loading: true, error: null })
    return done
  }

  async #read(query: Query, append: boolean, signal: AbortSignal): Promise<void> {
    const { binding, invalidations, state } = query
    const request: FileListRequest = {
      ...binding,
      atLeast: state.entries.length,
      atMost: this.#options.maxEntries,
      signal,
    }
    const { revision, coverage } = state
    const isWhole = !query.dirty && revision !== null && coverage !== null
    const after = append && isWhole ? { ...state, revision, coverage } : undefined
    try {
      const listing = await readFileListing(this.#port, { ...request, after }).catch((error: unknown) => {
        if (signal.aborted || !isListChanged(error)) throw error
        return readFileListing(this.#port, request)
      })
      if (signal.aborted) return
      query.load = undefined
      query.dirty = query.invalidations !== invalidations
      query.updatedAt = this.#options.now()
      query.refreshDelay = query.networkDelay = undefined
      query.conflicts = 0
      publish(query, { ...listing, loading: false, error: null })
    } catch (error) {
      if (signal.aborted) return
      query.load = undefined
      query.dirty = true
      this.#fail(query, error)
    }
    this.#planReload(query)
  }

  #fail(query: Query, error: unknown): void {
    const { state } = query
    query.refreshDelay = undefined
    if (!isListChanged(error)) {
      publish(query, { ...(isFileAccessRevoked(error) ? emptyFileQueryState : state), loading: false, error })
    } else if (query.conflicts < MAX_CONFLICTS) {
      query.refreshDelay = Math.min(200 * 2 ** query.conflicts++, 2000)
      publish(query, { ...state, loading: true, error: null })
    } else {
      const conflict = new FileQueryFailure('failure.listKeepsChanging', 'file_query_changed')
      publish(query, { ...state, loading: false, error: conflict })
    }
  }

  /** Decides whether the list is read again without anybody asking, and when. */
  #planReload(query: Query): void {
    if (query.holds.size === 0 || query.load || query.timer !== undefined) return
    const { refreshDelay, state } = query
    const { error, retractionStatus, revision } = state
    if (refreshDelay !== undefined || (query.dirty && revision !== null && !error)) {
      this.#loadLater(query, refreshDelay ?? 100)
    } else if (error) {
      if (isNetworkError(error)) {
        query.networkDelay = longerDelay(query.networkDelay, 2000, MAX_DELAY_MS)
        this.#loadLater(query, query.networkDelay, query.appends)
      } else if (codeOf(error) === 'file_query_incomplete' && query.incompleteReads < MAX_INCOMPLETE_READS) {
        this.#loadLater(query, Math.min(2000 * 2 ** query.incompleteReads++, MAX_DELAY_MS))
      }
    } else {
      query.incompleteReads = 0
      query.retractionDelay = retractionStatus?.pending
        ? longerDelay(query.retractionDelay, 2000, MAX_DELAY_MS)
        : undefined
      if (query.retractionDelay !== undefined) this.#loadLater(query, query.retractionDelay)
    }
  }

  #loadLater(query: Query, delay: number, append = false): void {
    query.timer = setTimeout(() => void this.#load(query, append), delay)
  }

  #prune(): void {
    const { now, maxInactiveQueries } = this.#options
    const inactive = [...this.#queries.values()].filter((query) => query.holds.size === 0)
    inactive.sort((a, b) => b.releasedAt - a.releasedAt)
    for (const [index, query] of inactive.entries()) {
      if (index >= maxInactiveQueries || now() - query.releasedAt > INACTIVE_MS) this.#queries.delete(query.key)
    }
  }
}

const DEFAULTS: Required<FileQueryOptions> = {
  now: () => Date.now(),
  coalesceMs: 100,
  maxEntries: 10_000,
  maxInactiveQueries: 32,
  staleMs: 30_000,
}
const INACTIVE_MS = 60_000
const MAX_BURST_MS = 1000
const MAX_DELAY_MS = 30_000
const MAX_CONFLICTS = 4
const MAX_INCOMPLETE_READS = 8

interface Query {
  readonly key: string
  readonly binding: FileQueryBinding
  readonly holds: Set<{ listener: (state: FileQueryState) => void }>
  state: FileQueryState
  /** What is held may be out of date. */
  dirty: boolean
  invalidations: number
  updatedAt: number
  releasedAt: number
  /** Whether the last read asked for one more page. */
  appends: boolean
  load?: { abort: AbortController; done: Promise<void> }
  timer?: ReturnType<typeof setTimeout>
  /** When the changes began for which the timer waits. */
  invalidatedAt?: number
  /** Reads in a row during which the list changed. */
  conflicts: number
  refreshDelay?: number
  networkDelay?: number
  retractionDelay?: number
  /** Reads in a row that didn't find everything. */
  incompleteReads: number
}

function createQuery(key: string, binding: FileQueryBinding): Query {
  return {
    key,
    binding,
    holds: new Set(),
    state: emptyFileQueryState,
    dirty: true,
    invalidations: 0,
    updatedAt: 0,
    releasedAt: 0,
    appends: false,
    conflicts: 0,
    incompleteReads: 0,
  }
}

function cancel(query: Query): void {
  stopTimer(query)
  query.load?.abort.abort()
  query.load = undefined
  if (query.state.loading) publish(query, { ...query.state, loading: false })
}

function stopTimer(query: Query): void {
  clearTimeout(query.timer)
  query.timer = query.invalidatedAt = undefined
}

function publish(query: Query, state: FileQueryState): void {
  query.state = state
  // A listener may bring about the next state, which then is the one to tell.
  for (const { listener } of query.holds) listener(query.state)
}

function isListChanged(error: unknown): boolean {
  return error instanceof FileListChanged || isFileChanged(error) || codeOf(error) === 'resource_revision_conflict'
}
