import { randomUUID } from 'node:crypto'
import { isSafeFileName } from '@quillstead/types/safe-file-name'
import { HostedProjectFailure, requirePageId } from './hosted-project-failure.ts'
import { stageExport, type StagedExport } from './staged-export.ts'

/** Asks the user where to save. Null when they don't want to. */
export type PickDestination = (pageId: number, name: string, kind: 'archive' | 'content') => Promise<string | null>

interface SharedExport {
  readonly page: number
  readonly handle: string
  /** Null for an archive, whose length nobody knows before its end. */
  readonly expectedBytes: number | null
  offset: number
  isCancelled: boolean
  staged: StagedExport | null
  /** Opening, one write, or the commit. */
  task: Promise<unknown> | null
  closing: Promise<void> | null
  idleTimer: NodeJS.Timeout | undefined
}

const MAX_EXPORTS = 4
const MAX_ARCHIVE_BYTES = 64 * 1024 ** 3 + 512 * 1024 ** 2
const MAX_CONTENT_BYTES = 256 * 1024 ** 2
const MAX_WRITE_BYTES = 32 * 1024
const IDLE_MS = 5 * 60_000
const TAR_BLOCK_BYTES = 512

/**
 * Writes what pages read from shared projects to where the user wants it, one file a page. Pages check the content; here
 * only its place and its length count. Values of pages are foreign, whatever their type.
 */
export class HostedProjectExportOwner {
  readonly #pickDestination: PickDestination | undefined
  readonly #exports = new Map<number, SharedExport>()
  #isClosed = false
  /** Something of a member's project may still lie on the disk: nothing more is put there. */
  #cleanupFailure: { error: unknown } | null = null

  constructor(pickDestination?: PickDestination) {
    this.#pickDestination = pickDestination
  }

  /** Null when the user cancels. */
  async open(pageId: unknown, name: unknown, contentByteLength: unknown): Promise<{ exportHandle: string } | null> {
    const page = requirePageId(pageId, 'PROJECT_EXPORT_SENDER_INVALID')
    const isFull = this.#exports.has(page) || this.#exports.size >= MAX_EXPORTS
    ensure(!this.#isClosed && !this.#cleanupFailure && !isFull, 'PROJECT_EXPORT_CAPACITY')
    const expectedBytes = contentByteLength === undefined ? null : readContentLength(contentByteLength)
    const fits = expectedBytes === null ? isArchiveName : isSafeFileName
    ensure(typeof name === 'string' && fits(name), 'PROJECT_EXPORT_NAME_INVALID')

    const opened: SharedExport = {
      page,
      handle: randomUUID(),
      expectedBytes,
      offset: 0,
      isCancelled: false,
      staged: null,
      task: null,
      closing: null,
      idleTimer: undefined,
    }
    this.#exports.set(page, opened)
    await this.#carryOut(opened, () => this.#stage(opened, name))
    if (opened.isCancelled || !opened.staged) {
      await this.#close(opened)
      return null
    }
    this.#restartIdleTimer(opened)
    return { exportHandle: opened.handle }
  }

  async write(pageId: unknown, handle: unknown, offset: unknown, bytes: unknown): Promise<{ written: string }> {
    const { entry, staged } = this.#requireOpen(pageId, handle)
    await this.#carryOut(entry, async () => {
      ensure(offset === `${entry.offset}` && bytes instanceof Uint8Array, 'PROJECT_EXPORT_RANGE_INVALID')
      const end = entry.offset + bytes.length
      const fits = end <= (entry.expectedBytes ?? MAX_ARCHIVE_BYTES)
      ensure(bytes.length > 0 && bytes.length <= MAX_WRITE_BYTES && fits, 'PROJECT_EXPORT_RANGE_INVALID')
      const copy = bytes.slice()
      try {
        await staged.write(entry.offset, copy, () => entry.isCancelled)
      } finally {
        copy.fill(0)
      }
      entry.offset = end
    })
    this.#restartIdleTimer(entry)
    return { written: `${entry.offset}` }
  }

  async commit(pageId: unknown, handle: unknown): Promise<{ committed: true }> {
    const { entry, staged } = this.#requireOpen(pageId, handle)
    await this.#carryOut(
      entry,
      async () => {
        ensure(isWhole(entry), 'PROJECT_EXPORT_INCOMPLETE')
        clearTimeout(entry.idleTimer)
        await staged.commit(() => entry.isCancelled)
      },
      'PROJECT_EXPORT_INCOMPLETE',
    )
    // The file is in its place, whatever becomes of the rest. The next export hears of that.
    await this.#close(entry).catch(() => {})
    return { committed: true }
  }

  async abort(pageId: unknown, handle: unknown): Promise<void> {
    const entry = this.#exports.get(requirePageId(pageId, 'PROJECT_EXPORT_SENDER_INVALID'))
    if (!entry) return
    ensure(entry.handle === handle, 'PROJECT_EXPORT_UNAVAILABLE')
    await this.#close(entry)
  }

  async releaseSender(pageId: number): Promise<void> {
    const entry = this.#exports.get(pageId)
    if (entry) await this.#close(entry)
  }

  async releaseAll(): Promise<void> {
    await Promise.allSettled([...this.#exports.values()].map((entry) => this.#close(entry)))
    if (this.#cleanupFailure) throw this.#cleanupFailure.error
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.releaseAll()
  }

  async #stage(entry: SharedExport, name: string): Promise<void> {
    ensure(this.#pickDestination, 'PROJECT_EXPORT_UNAVAILABLE')
    const kind = entry.expectedBytes === null ? 'archive' : 'content'
    const destination = await this.#pickDestination(entry.page, name, kind)
    if (destination && !entry.isCancelled) entry.staged = await stageExport(destination)
  }

  #requireOpen(pageId: unknown, handle: unknown): { entry: SharedExport; staged: StagedExport } {
    const entry = this.#exports.get(requirePageId(pageId, 'PROJECT_EXPORT_SENDER_INVALID'))
    const isOpen = entry?.handle === handle && !entry?.isCancelled
    ensure(!this.#isClosed && isOpen && entry?.staged, 'PROJECT_EXPORT_UNAVAILABLE')
    return { entry, staged: entry.staged }
  }

  /** One task at a time. Whatever fails, or comes while another one runs, ends the export. */
  async #carryOut(entry: SharedExport, work: () => Promise<void>, busyCode = 'PROJECT_EXPORT_RANGE_INVALID') {
    try {
      ensure(!entry.task, busyCode)
      const task = work()
      entry.task = task
      await task.finally(() => (entry.task = null))
    } catch (error) {
      // A failure to clean up is kept; the caller hears what went wrong first.
      await this.#close(entry).catch(() => {})
      throw error
    }
  }

  #close(entry: SharedExport): Promise<void> {
    entry.isCancelled = true
    entry.closing ??= this.#closeNow(entry)
    return entry.closing
  }

  async #closeNow(entry: SharedExport): Promise<void> {
    clearTimeout(entry.idleTimer)
    // Whoever asked for the task hears of its failure.
    await entry.task?.catch(() => {})
    try {
      await entry.staged?.discard()
    } catch (error) {
      this.#cleanupFailure ??= { error }
      throw error
    } finally {
      if (this.#exports.get(entry.page) === entry) this.#exports.delete(entry.page)
    }
  }

  #restartIdleTimer(entry: SharedExport): void {
    clearTimeout(entry.idleTimer)
    if (entry.isCancelled) return
    // A failure to clean up is kept for the next export.
    entry.idleTimer = setTimeout(() => void this.#close(entry).catch(() => {}), IDLE_MS)
    entry.idleTimer.unref()
  }
}

function readContentLength(text: unknown): number {
  const length = typeof text === 'string' && /^(0|[1-9]\d{0,8})$/.test(text) ? Number(text) : NaN
  ensure(length <= MAX_CONTENT_BYTES, 'PROJECT_EXPORT_RANGE_INVALID')
  return length
}

function isArchiveName(name: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}\.tar$/.test(name)
}

function isWhole({ offset, expectedBytes }: SharedExport): boolean {
  if (expectedBytes !== null) return offset === expectedBytes
  return offset >= 2 * TAR_BLOCK_BYTES && offset % TAR_BLOCK_BYTES === 0
}

function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw new HostedProjectFailure(code)
}
