/*
 * Answers requests for the lazy files of one preview with their checked bytes or with a failure
 * status. `accept` refuses a request at once or puts it into `#pending`, from where `#startReads`
 * begins as many reads as the limits allow. `#serve` reads and checks one file, and `#answer`
 * replies and takes the request off the list, which keeps it to one reply. A deadline for each
 * request and one expiry timer for the preview can answer sooner. Places and bytes in use are
 * given back when a read settles, not when its request is answered.
 */
import { sha256Hex } from '@quillstead/types/digests'
import { inputHashMismatch, type PreviewBundle, type PreviewFile, type ReadPreviewFile } from './preview-bundle.ts'

/** The runner wants the bytes of a lazy file. */
export interface PreviewResourceRequest {
  requestId: string
  sessionId: string
  path: string
}

export interface PreviewResourceReply {
  requestId: string
  sessionId: string
  /** As in HTTP. */
  status: number
  /** With status 200 alone. */
  bytes?: Uint8Array<ArrayBuffer>
}

/**
 * Counts the requests being read as well as those that wait.
 */
const MAX_PENDING = 64
const MAX_ACTIVE = 2
/** Of one file, and of all that are being read. */
const MAX_BYTES = 64 * 1024 * 1024
const MAX_REQUEST_ID_LENGTH = 128
const READ_TIMEOUT_MS = 30_000
const FAILURE_STATUSES = [403, 404, 409, 410, 413, 429, 503, 504]

/**
 * Lives from `accept` until its reply has been sent. An aborted `abort` also tells `#serve` that
 * the reply is somebody else's task.
 */
interface PendingRead {
  request: PreviewResourceRequest
  file: PreviewFile
  abort: AbortController
  deadline: ReturnType<typeof setTimeout>
  hasStarted: boolean
}

/** Gives the runner the lazy files of one preview, each byte checked, until the preview ends. */
export class PreviewResourceServer {
  readonly #bundle: PreviewBundle
  readonly #read: ReadPreviewFile
  /** The reply's bytes are handed over with it. */
  readonly #send: (reply: PreviewResourceReply) => void
  readonly #files: ReadonlyMap<string, PreviewFile>
  /** In the order in which they came. */
  readonly #pending = new Map<string, PendingRead>()
  readonly #expiry: ReturnType<typeof setTimeout>
  /**
   * `#active` and `#activeBytes` may count a read whose request is already answered: after a
   * timeout its memory may still be in use until the reader settles.
   */
  #active = 0
  #activeBytes = 0
  #isClosed = false

  constructor(bundle: PreviewBundle, read: ReadPreviewFile, send: (reply: PreviewResourceReply) => void) {
    this.#bundle = bundle
    this.#read = read
    this.#send = send
    this.#files = new Map(bundle.files.map((file) => [file.path, file]))
    this.#expiry = setTimeout(() => this.close(), bundle.expiresAt - Date.now())
  }

  accept(request: PreviewResourceRequest): void {
    const { requestId, sessionId, path } = request
    const isStrange = requestId.length > MAX_REQUEST_ID_LENGTH || sessionId !== this.#bundle.sessionId
    // No reply goes out here: for an id that is still open, it would be taken for the answer to
    // the earlier request.
    if (isStrange || this.#pending.has(requestId)) return
    const file = this.#files.get(path)
    // The clock is asked too, since a timer can fire late.
    if (this.#isClosed || this.#isExpired()) return this.#refuse(request, 410)
    if (!file || file.bytes) return this.#refuse(request, 404)
    // Such a file would never fit in `#startReads` and would wait in vain for its deadline.
    if (file.byteLength > MAX_BYTES) return this.#refuse(request, 413)
    if (this.#pending.size >= MAX_PENDING) return this.#refuse(request, 429)

    const abort = new AbortController()
    // The 30 seconds run from here, so time spent waiting for a place counts.
    const deadline = setTimeout(() => this.#giveUp(requestId), READ_TIMEOUT_MS)
    this.#pending.set(requestId, { request, file, abort, deadline, hasStarted: false })
    this.#startReads()
  }

  /** Whatever is open is answered with 410. */
  close(): void {
    if (this.#isClosed) return
    // Set before the answers go out, so that reads settling later start no new ones.
    this.#isClosed = true
    clearTimeout(this.#expiry)
    for (const read of this.#pending.values()) {
      read.abort.abort()
      this.#answer(read, 410)
    }
  }

  /** A large file that has to wait doesn't hold up the small ones behind it. */
  #startReads(): void {
    if (this.#isClosed) return
    for (const read of this.#pending.values()) {
      if (this.#active >= MAX_ACTIVE) return
      const { byteLength } = read.file
      // Goes on to the next instead of stopping: with 40 MiB being read, another 40 MiB has to
      // wait, but 5 bytes behind it can start.
      if (read.hasStarted || this.#activeBytes + byteLength > MAX_BYTES) continue
      read.hasStarted = true
      this.#active++
      this.#activeBytes += byteLength
      void this.#serve(read).finally(() => {
        this.#active--
        this.#activeBytes -= byteLength
        this.#startReads()
      })
    }
  }

  async #serve(read: PendingRead): Promise<void> {
    const { file, abort } = read
    const { signal } = abort
    let bytes: Uint8Array<ArrayBuffer> | undefined
    try {
      bytes = await this.#read(file.path, signal)
      // The reader may ignore the signal and still give bytes.
      signal.throwIfAborted()
      if (bytes.length !== file.byteLength) throw new Error('preview_resource_integrity')
      if ((await sha256Hex(bytes)) !== file.sha256) throw inputHashMismatch()
      // The digest is computed asynchronously, so the request may have been given up meanwhile.
      signal.throwIfAborted()
      // This read is still pending, so `close` answers it with 410 along with the others.
      if (this.#isExpired()) this.close()
      else this.#answer(read, 200, bytes)
    } catch (error) {
      if (!signal.aborted) this.#answer(read, statusOf(error))
    } finally {
      // What was handed over is empty here.
      if (bytes?.length) bytes.fill(0)
    }
  }

  #giveUp(requestId: string): void {
    // The entry is there, because `#answer` clears the deadline whenever it removes one.
    const read = this.#pending.get(requestId)!
    read.abort.abort()
    this.#answer(read, 504)
    this.#startReads()
  }

  #answer(read: PendingRead, status: number, bytes?: Uint8Array<ArrayBuffer>): void {
    const { requestId, sessionId } = read.request
    // Compares the entry and not just the id, which may be in use again after an earlier reply.
    if (this.#pending.get(requestId) !== read) return
    // Sent before the entry is removed: if sending the bytes throws, `#serve` can still answer
    // with a failure.
    this.#send({ requestId, sessionId, status, ...(bytes && { bytes }) })
    clearTimeout(read.deadline)
    this.#pending.delete(requestId)
  }

  #refuse({ requestId, sessionId }: PreviewResourceRequest, status: number): void {
    this.#send({ requestId, sessionId, status })
  }

  #isExpired(): boolean {
    return Date.now() >= this.#bundle.expiresAt
  }
}

function statusOf(error: unknown): number {
  // Anything can be thrown, even null or undefined, which ends up as 503.
  const { status, code, message } = (error ?? {}) as { status?: unknown; code?: unknown; message?: unknown }
  // A status outside the list, such as 500, is not passed on; the code and message then decide.
  // `file_access_denied`, for example, gives 403.
  const known = FAILURE_STATUSES.find((failure) => failure === status)
  if (known) return known
  const reason = String(code)
  if (/denied|forbidden/.test(reason)) return 403
  return /changed|hash/.test(reason) || message === 'preview_resource_integrity' ? 409 : 503
}
