import type { ProductProjection } from '@quillstead/types/projection'
import { createFileQueryContext, type FileQueryContext } from '../../../workspace-files/file-query-context.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'

export type HostedFilesPort = Pick<
  SharedProjectConnection,
  'fileQueries' | 'files' | 'subscribe' | 'stopped' | 'closedReason'
>

/** What one view holds of the files that the page knows of a shared project. */
export interface HostedFileLease {
  readonly context: FileQueryContext
  /** Looks whether the conversation's files may have changed. */
  observe(snapshot: ProductProjection): void
  /** Whether the view is on the screen. */
  setActive(isActive: boolean): void
  release(): void
}

/** The first lease of a connection begins to follow its files, and the end of the last one ends that. */
export function acquireHostedFiles(port: HostedFilesPort): HostedFileLease {
  let files = contexts.get(port)
  if (!files) {
    files = new HostedFileViewContext(port, () => contexts.delete(port))
    contexts.set(port, files)
  }
  return files.lease()
}

const HEAD_EVERY_MS = 15_000
const MAX_CONVERSATIONS = 64

const contexts = new Map<HostedFilesPort, HostedFileViewContext>()

/** Keeps the files of one connection up to date, as long as somebody looks at them. */
class HostedFileViewContext {
  readonly #port: HostedFilesPort
  readonly #onDispose: () => void
  readonly #context: FileQueryContext
  /** Whether each view is on the screen. */
  readonly #leases = new Map<symbol, boolean>()
  /** By conversation, the one seen last at the end. */
  readonly #fingerprints = new Map<string, string>()
  readonly #listening = new AbortController()
  readonly #unsubscribe: () => void
  readonly #timer: ReturnType<typeof setInterval>
  #revision: bigint | undefined
  #checkedAt = Number.NEGATIVE_INFINITY
  #isChecking = false

  constructor(port: HostedFilesPort, onDispose: () => void) {
    this.#port = port
    this.#onDispose = onDispose
    this.#context = createFileQueryContext(port.fileQueries)
    this.#context.reset(crypto.randomUUID())
    this.#unsubscribe = port.subscribe((conversationId) => {
      if (!conversationId) this.#context.invalidate(() => true)
    })
    this.#timer = setInterval(() => void this.#checkHead(), HEAD_EVERY_MS)
    const { signal } = this.#listening
    window.addEventListener('focus', () => this.#freshen(), { signal })
    document.addEventListener('visibilitychange', () => this.#freshen(), { signal })
    void port.stopped.then(() => this.#dispose())
  }

  lease(): HostedFileLease {
    const id = Symbol('files of a shared project')
    this.#leases.set(id, false)
    return {
      context: this.#context,
      observe: (snapshot) => this.#observe(snapshot),
      setActive: (isActive) => {
        if (!this.#leases.has(id)) return
        this.#leases.set(id, isActive)
        if (isActive) this.#freshen()
      },
      release: () => {
        if (this.#leases.delete(id) && this.#leases.size === 0) this.#dispose()
      },
    }
  }

  #isVisible(): boolean {
    return !this.#listening.signal.aborted && !document.hidden && [...this.#leases.values()].includes(true)
  }

  #freshen(): void {
    if (!this.#isVisible()) return
    void this.#context.ensureFresh()
    void this.#checkHead()
  }

  async #checkHead(): Promise<void> {
    if (!this.#isVisible() || this.#isChecking || performance.now() - this.#checkedAt < HEAD_EVERY_MS) return
    this.#isChecking = true
    this.#checkedAt = performance.now()
    try {
      const { headRevision } = await this.#port.files.head()
      if (this.#revision !== undefined && this.#revision !== headRevision) this.#context.invalidate(() => true)
      this.#revision = headRevision
    } catch {
      // The next check may succeed, unless there is nobody left to ask.
      if (this.#port.closedReason) this.#dispose()
    } finally {
      this.#isChecking = false
    }
  }

  #observe(snapshot: ProductProjection): void {
    const { conversation_id: id } = snapshot
    const before = this.#fingerprints.get(id)
    const now = fingerprintOf(snapshot)
    this.#fingerprints.delete(id)
    this.#fingerprints.set(id, now)
    if (this.#fingerprints.size > MAX_CONVERSATIONS) {
      this.#fingerprints.delete(this.#fingerprints.keys().next().value!)
    }
    if (before === undefined || before === now) return
    this.#context.invalidate(({ target, query }) => target.conversation_id === id || query.scope === 'project')
  }

  #dispose(): void {
    if (this.#listening.signal.aborted) return
    this.#listening.abort()
    clearInterval(this.#timer)
    this.#unsubscribe()
    this.#fingerprints.clear()
    this.#context.dispose()
    this.#onDispose()
  }
}

/** Tells apart what files a conversation has, whatever is said in it. */
function fingerprintOf({ home_epoch, messages, artifacts, tool_timeline }: ProductProjection): string {
  return JSON.stringify([
    home_epoch,
    messages.flatMap(({ message_id, attachment_refs }) =>
      attachment_refs.length > 0 ? [[message_id, attachment_refs]] : [],
    ),
    artifacts,
    tool_timeline.flatMap(({ status, invocation_id, result_ref }) =>
      status === 'completed' ? [[invocation_id, result_ref]] : [],
    ),
  ])
}
