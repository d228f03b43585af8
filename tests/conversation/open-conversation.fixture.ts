/*
 * Runs the page's conversation session against a test device that may be replaced at any moment,
 * and keeps the latest snapshot it was given. Opening loads a first window and then subscribes;
 * from then on every replaced snapshot is stored and wakes whoever waits for a change. Two such
 * pages can be brought to the same cursor with meet or loadAll, after which their rows can be
 * compared. The port at the end looks up the living device for each request, so the session itself
 * outlasts a killed one.
 */
import { startRandomLife } from '@quillstead/agent-device/src/projection/random-life.fixture'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import { ConversationId } from '../../renderer/conversation/domain/identifiers.ts'
import { type ConversationSnapshot, orderedTimelineItems } from '../../renderer/conversation/domain/snapshot.ts'
import type { ConversationEventObserver } from '../../renderer/agent-runtime/commands/conversation-command.ts'
import { RuntimeConversationSession } from '../../renderer/agent-runtime/session/conversation-session.ts'
import { NEVER_CANCELLED } from '../../renderer/shell/support/cancellation-token.ts'
import { nextTask } from '../../renderer/shell/support/work-pauses.ts'

export type RandomLife = Awaited<ReturnType<typeof startRandomLife>>

/** A page that has a conversation of the device open, whatever happens to the device. */
export class OpenConversation {
  readonly #id: ConversationId
  readonly #session: RuntimeConversationSession
  /**
   * Neither a deadline nor a cancellation ends a request, so only the device or closing can.
   */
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
      // A record that fails makes the page read everything anew, after which nobody sees the failure.
      logger: {
        info: (message, data) => {
          // Passes the hidden failure on to whoever is waiting in meet.
          if (message.includes('projection recovered')) this.#changed.reject(new Error(JSON.stringify(data)))
        },
      },
    })
  }

  async open(): Promise<void> {
    // A snapshot has to be there first: rows and the cursor read it without checking, so nothing
    // else may be called before open is done.
    this.#show((await this.#load('initial')).snapshot)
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
      // A record that shows already is told a task later.
      for (let task = 0; task < 2; task++) await nextTask()
      // With cursors 7 and 9, the page at 7 is waited for, and then both are compared anew, since
      // either may have moved. Nothing is awaited between reading the cursors and taking the
      // promise, so no change slips through in between.
      const [own, others] = [this.#cursor, other.#cursor]
      if (own === others) return
      await (own < others ? this : other).#changed.promise
    }
  }

  /** Loads piece by piece what there is, up to the moment that the other page shows. */
  async loadAll(other: OpenConversation): Promise<void> {
    for (;;) {
      await this.meet(other)
      const { hasMore, olderCursor, cursor } = await this.#load('initial')
      // Fetches one older piece and goes round again; the next initial load tells whether more is
      // left.
      if (hasMore) await this.#load('older', olderCursor)
      else if (cursor === this.#cursor && cursor === other.#cursor) return
    }
  }

  /** What the user sees. Answers to questions are only remembered by those who were there. */
  rows(): object[] {
    const snapshot = this.#snapshot!
    // Two pages with different histories should give equal rows. So approvals and interactions
    // count only while pending, and fields that depend on having been there are blanked. Runs and
    // artifacts are put in by value, not by id, so that a difference in them shows too.
    return orderedTimelineItems(snapshot)
      .filter(({ kind, status }) => (kind !== 'approval' && kind !== 'interaction') || status === 'pending')
      .map(({ id, kind, status, text, tool, runId, activityId, participantId, occurredAt, artifactIds }) => ({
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
        artifacts: artifactIds.map((artifactId) => ({ ...snapshot.artifacts.get(artifactId), updatedAt: undefined })),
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
    // The page cursor is left out altogether when there is none, rather than passed as undefined.
    return this.#session.load({ ...query, ...(pageCursor && { pageCursor }) }, this.#context)
  }

  /**
   * The snapshot is set before the promise resolves, so whoever wakes up sees the new one. Each
   * promise serves one change and is replaced at once for the next.
   */
  #show(snapshot: ConversationSnapshot): void {
    this.#snapshot = snapshot
    this.#changed.resolve()
    this.#changed = Promise.withResolvers()
  }
}

/** Goes to the device that lives at that moment. A killed one breaks off what it is asked. */
function portOf(life: RandomLife, windowLimit: number | undefined): AgentRuntimeProductPort {
  // The window limit goes last and so wins over a limit in the options. Without one, or with 0,
  // the options stay as they are.
  const limited = (options: object = {}) => ({ ...options, ...(windowLimit && { limit: windowLimit }) })
  const port = () => life.device().port
  // Only these methods exist, whatever the cast says; calling another one throws.
  return {
    getConversation: (id, options) => port().getConversation(id, options),
    getConversationReadBootstrap: (id, options) => port().getConversationReadBootstrap(id, limited(options)),
    getConversationProjectionWindow: (id, options) => port().getConversationProjectionWindow(id, limited(options)),
    listRecords: (id, cursor, limit, options) => port().listRecords(id, cursor, limit, options),
    readContent: (reference, signal, id) => port().readContent(reference, signal, id),
    async *subscribeRecords(id, cursor, signal, options) {
      const device = life.device()
      const killed = new AbortController()
      // Looks every millisecond whether another device has taken over, and then ends the
      // subscription to the old one.
      const timer = setInterval(() => life.device() === device || killed.abort(), 1)
      try {
        const end = AbortSignal.any([signal, killed.signal])
        for await (const record of device.port.subscribeRecords(id, cursor, end, options)) {
          // A record of the old device can still arrive before the timer notices; it is dropped.
          if (life.device() !== device) return
          yield record as ProductLedgerRecord
        }
      } finally {
        // Runs also when the reader stops early or the stream fails; the timer would go on
        // otherwise.
        clearInterval(timer)
      }
    },
  } as Partial<AgentRuntimeProductPort> as AgentRuntimeProductPort
}
