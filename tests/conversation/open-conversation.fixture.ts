import { startRandomLife } from '@quillstead/agent-device/src/projection/random-life.fixture'
import { ConversationId } from '../../renderer/conversation/domain/identifiers.ts'
import { type ConversationSnapshot, orderedTimelineItems } from '../../renderer/conversation/domain/snapshot.ts'
import type { ConversationEventObserver } from '../../renderer/agent-runtime/commands/conversation-command.ts'
import type { AgentRuntimeProductPort } from '../../renderer/agent-runtime/port/product-port.ts'
import { RuntimeConversationSession } from '../../renderer/agent-runtime/session/conversation-session.ts'
import { NEVER_CANCELLED } from '../../renderer/shell/support/cancellation-token.ts'

export type RandomLife = Awaited<ReturnType<typeof startRandomLife>>

/** A page that has a conversation of the device open, whatever happens to the device. */
export class OpenConversation {
  readonly #id: ConversationId
  readonly #session: RuntimeConversationSession
  readonly #context = { deadlineAt: Infinity, cancellation: NEVER_CANCELLED }
  #snapshot: ConversationSnapshot | undefined
  #changed = Promise.withResolvers<void>()

  constructor(life: RandomLife, { windowLimit }: { windowLimit?: number } = {}) {
    this.#id = ConversationId(life.conversationId)
    this.#session = new RuntimeConversationSession(life.conversationId, portOf(life, windowLimit), {
      idempotencyPrefix: 'test',
      crypto: { randomUuid: () => crypto.randomUUID(), sha256: () => Promise.reject(new Error('Nothing is sent')) },
      attachmentImporter: { import: () => Promise.resolve([]) },
      interactionResponseAuthority: 'device_user_presence',
    })
  }

  async open(): Promise<void> {
    await this.#load('initial')
    const observer: ConversationEventObserver = {
      next: (event) => {
        if (event.type === 'conversation.snapshot.replaced') this.#show(event.payload.snapshot)
      },
      error: (error) => this.#changed.reject(error),
    }
    await this.#session.subscribe({ conversationId: this.#id, afterCursor: 0, timeoutMs: 1 }, observer, this.#context)
  }

  /** Comes back when both pages show the same moment. */
  async meet(other: OpenConversation): Promise<void> {
    for (;;) {
      const [own, others] = [this.#cursor, other.#cursor]
      if (own === others) return
      await (own < others ? this : other).#changed.promise
    }
  }

  /** Answers whether there was anything to load. */
  async loadOlder(): Promise<boolean> {
    const { hasMore, olderCursor } = await this.#load('initial')
    if (hasMore) await this.#load('older', olderCursor)
    return hasMore
  }

  /** What the user sees. Answers to questions are only remembered by those who were there. */
  rows(): object[] {
    const snapshot = this.#snapshot!
    return orderedTimelineItems(snapshot)
      .filter(({ kind, status }) => (kind !== 'approval' && kind !== 'interaction') || status === 'pending')
      .map(({ id, kind, status, text, tool, runId, activityId, participantId, occurredAt }) => ({
        id,
        kind,
        status,
        text,
        activityId,
        participantId,
        occurredAt,
        run: runId && snapshot.runs.get(runId),
        // Only the event tells why a call has failed.
        tool: tool && { ...tool, errorCode: undefined, detail: undefined },
      }))
  }

  close(): void {
    this.#session.close()
  }

  get #cursor(): number {
    return this.#snapshot!.replay.cursor
  }

  async #load(direction: 'initial' | 'older', pageCursor?: string) {
    const query = { conversationId: this.#id, afterCursor: 0, direction, limit: 2, timeoutMs: 1 } as const
    const loaded = await this.#session.load({ ...query, ...(pageCursor && { pageCursor }) }, this.#context)
    this.#show(loaded.snapshot)
    return loaded
  }

  #show(snapshot: ConversationSnapshot): void {
    this.#snapshot = snapshot
    this.#changed.resolve()
    this.#changed = Promise.withResolvers()
  }
}

/** Goes to the device that lives at that moment. A killed one breaks off what it is asked. */
function portOf(life: RandomLife, windowLimit: number | undefined): AgentRuntimeProductPort {
  const limited = (options: object = {}) => ({ ...options, ...(windowLimit && { limit: windowLimit }) })
  const port = () => life.device().port
  return {
    getConversation: (id, options) => port().getConversation(id, options),
    getConversationReadBootstrap: (id, options) => port().getConversationReadBootstrap(id, limited(options)),
    getConversationProjectionWindow: (id, options) => port().getConversationProjectionWindow(id, limited(options)),
    listRecords: (id, cursor, limit, options) => port().listRecords(id, cursor, limit, options),
    readContent: (reference, signal, id) => port().readContent(reference, signal, id),
    async *subscribeRecords(id, cursor, signal, options) {
      const killed = new AbortController()
      const device = life.device()
      const timer = setInterval(() => life.device() === device || killed.abort(), 1)
      try {
        const end = AbortSignal.any([signal, killed.signal])
        yield* device.port.subscribeRecords(id, cursor, end, options) as AsyncIterable<never>
      } finally {
        clearInterval(timer)
      }
    },
  } as Partial<AgentRuntimeProductPort> as AgentRuntimeProductPort
}
