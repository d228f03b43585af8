import type { ProductArtifact, ProductArtifactPage } from '@quillstead/types/artifacts'
import type { ConversationLifecycle, ProductConversationSummary } from '@quillstead/types/conversations'
import { changeTimeOf, NOTHING_SEEN, type SeenConversationsStore } from './seen-conversations.ts'

export interface ArtifactWorkspaceReconciler {
  /** Looks through what has changed at once, and again after each pause. */
  start(): void
  /** Resolves when the step under way has ended. */
  stop(): Promise<void>
}

export interface ArtifactWorkspaceReconcilerOptions {
  productPort: ArtifactCatalog
  materialize(payload: { conversationId: string; artifactId: string }): Promise<unknown>
  logger?: Partial<Pick<Console, 'warn'>>
  /** Of each artifact the version that needs nothing more. The next reconciler of the same account takes it over. */
  delivered?: Map<string, string>
  /** Lasts over restarts. */
  seen?: SeenConversationsStore
  intervalMs?: number
  now?: () => number
}

interface ArtifactCatalog {
  listConversations(options: { lifecycle: ConversationLifecycle; page_size: number; after?: object }): Promise<{
    conversations: readonly ListedConversation[]
    next_cursor?: object
  }>
  listArtifacts(
    conversationId: string,
    options: { limit: number; beforeArtifactId?: string },
  ): Promise<
    Pick<ProductArtifactPage, 'has_more' | 'next_before_artifact_id'> & { artifacts: readonly ListedArtifact[] }
  >
}

type ListedConversation = Pick<ProductConversationSummary, 'conversation_id' | 'workspace_id' | 'has_active_run'> &
  Partial<Pick<ProductConversationSummary, 'latest_cursor' | 'updated_at'>>
type ListedArtifact = Pick<ProductArtifact, 'artifact_id' | 'kind' | 'current_version'>

/**
 * Brings new presentations into their workspaces while nobody looks. It finds its work in the device's own lists, so
 * what an earlier run has left undone is found too.
 */
export function createArtifactWorkspaceReconciler(
  options: ArtifactWorkspaceReconcilerOptions,
): ArtifactWorkspaceReconciler {
  const { productPort, materialize, logger, delivered = new Map(), seen } = options
  const { intervalMs = 10_000, now = Date.now } = options
  const failures = new Map<string, { code: string; retryAt: number }>()
  /** Why the artifacts of a conversation couldn't be read. */
  const unreadable = new Map<string, string>()
  /** The revision up to which a conversation holds nothing new. */
  const seenRevisions = new Map<string, string>()
  /** Something is left to do there, or the agent is at work. */
  const unfinished = new Set<string>()
  let upTo: number | undefined
  let isStopped = true
  let timer: NodeJS.Timeout | undefined
  let running: Promise<void> | null = null

  function tick(): void {
    if (isStopped || running) return
    running = scan()
      .catch((error: unknown) => {
        if (!isStopped)
          warn('Artifact workspace scan failed', { code: codeOf(error, 'ARTIFACT_WORKSPACE_SCAN_FAILED') })
      })
      .finally(() => {
        running = null
        if (!isStopped) timer = setTimeout(tick, intervalMs).unref()
      })
  }

  async function scan(): Promise<void> {
    if (upTo === undefined) await recall()
    const start = upTo ?? 0
    let latest = start
    const met = new Set<string>()
    for (const lifecycle of ['active', 'archived'] as const) {
      let after: object | undefined
      do {
        if (isStopped) return
        const page = await productPort.listConversations({ lifecycle, page_size: 100, ...(after && { after }) })
        for (const conversation of page.conversations) {
          if (isStopped) return
          // Files of conversations without a workspace come when the user opens them.
          if (conversation.workspace_id) await tryToVisit(conversation)
          met.add(conversation.conversation_id)
          latest = Math.max(latest, changeTimeOf(conversation))
        }
        // The newest change comes first.
        const oldest = page.conversations.at(-1)
        after = oldest && changeTimeOf(oldest) < start ? undefined : page.next_cursor
      } while (after)
    }
    for (const id of unfinished) {
      if (!met.has(id)) await tryToVisit({ conversation_id: id, has_active_run: false })
    }
    if (isStopped) return
    upTo = latest
    await seen?.write({ upTo, unfinished: [...unfinished] })
  }

  async function recall(): Promise<void> {
    const known = (await seen?.read()) ?? NOTHING_SEEN
    for (const id of known.unfinished) unfinished.add(id)
    upTo = known.upTo
  }

  /** One that can't be read doesn't keep the others from their files. */
  async function tryToVisit(conversation: Omit<ListedConversation, 'workspace_id'>): Promise<void> {
    const id = conversation.conversation_id
    try {
      await visit(conversation)
      unreadable.delete(id)
    } catch (error) {
      if (isStopped) return
      const code = codeOf(error, 'ARTIFACT_WORKSPACE_SCAN_FAILED')
      if (code === GONE) {
        unfinished.delete(id)
        return
      }
      unfinished.add(id)
      if (unreadable.get(id) !== code) warn('Artifact workspace scan failed', { conversationId: id, code })
      unreadable.set(id, code)
    }
  }

  async function visit(conversation: Omit<ListedConversation, 'workspace_id'>): Promise<void> {
    const { conversation_id, latest_cursor, updated_at, has_active_run } = conversation
    const revision = latest_cursor || updated_at
    if (!has_active_run && revision && seenRevisions.get(conversation_id) === revision) return
    let isComplete = true
    let beforeArtifactId: string | undefined
    do {
      if (isStopped) return
      const page = await productPort.listArtifacts(conversation_id, {
        limit: 100,
        ...(beforeArtifactId && { beforeArtifactId }),
      })
      for (const artifact of page.artifacts) {
        if (isStopped) return
        if (artifact.kind === 'presentation' && !(await deliver(conversation_id, artifact))) isComplete = false
      }
      beforeArtifactId = page.has_more ? page.next_before_artifact_id : undefined
    } while (beforeArtifactId)
    if (isStopped) return
    // What is left to do has to be found again, although the conversation itself stands still.
    if (isComplete && revision) seenRevisions.set(conversation_id, revision)
    else seenRevisions.delete(conversation_id)
    if (isComplete && !has_active_run) unfinished.delete(conversation_id)
    else unfinished.add(conversation_id)
  }

  /** False when the artifact needs another try. */
  async function deliver(conversationId: string, artifact: ListedArtifact): Promise<boolean> {
    const { artifact_id: artifactId, current_version: version } = artifact
    if (delivered.get(artifactId) === version) return true
    const failure = failures.get(artifactId)
    if (failure && failure.retryAt > now()) return false
    try {
      await materialize({ conversationId, artifactId })
    } catch (error) {
      if (isStopped) return false
      const code = codeOf(error, 'ARTIFACT_WORKSPACE_DELIVERY_FAILED')
      if (code !== failure?.code) warn('Artifact workspace delivery failed', { artifactId, code })
      if (!SETTLING_CODES.has(code)) {
        failures.set(artifactId, { code, retryAt: now() + RETRY_MS })
        return false
      }
    }
    delivered.set(artifactId, version)
    failures.delete(artifactId)
    return true
  }

  function warn(message: string, fields: object): void {
    logger?.warn?.(message, fields)
  }

  return {
    start() {
      if (!isStopped) return
      isStopped = false
      tick()
    },
    async stop() {
      isStopped = true
      clearTimeout(timer)
      await running
    },
  }
}

/** What the reconcilers of the last account have delivered. One follows the other with each process of the device. */
export function createDeliveryMemory(): (account: string) => Map<string, string> {
  let lastAccount = ''
  let delivered = new Map<string, string>()
  return (account) => {
    if (account !== lastAccount) delivered = new Map()
    lastAccount = account
    return delivered
  }
}

const RETRY_MS = 60_000

/** What the user has done with a delivered file: trying again would read the whole presentation for nothing. */
const SETTLING_CODES: ReadonlySet<string> = new Set([
  'ARTIFACT_WORKSPACE_FILE_MISSING',
  'ARTIFACT_WORKSPACE_FILE_INVALID',
  'ARTIFACT_WORKSPACE_RECEIPT_CONFLICT',
])

/** The device no longer knows the conversation. */
const GONE = 'CONVERSATION_NOT_FOUND'

function codeOf(error: unknown, fallback: string): string {
  const { code } = (error ?? {}) as { code?: unknown }
  return typeof code === 'string' && code ? code : fallback
}
