import { vi } from 'vitest'
import {
  aConversation,
  aParticipant,
  CONVERSATION,
  type ConversationParts,
} from '../../conversation/domain/conversation.fixture.ts'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import { ConversationEventId, ParticipantId } from '../../conversation/domain/identifiers.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { ScriptedScheduler } from '../commands/commands.fixture.ts'
import type {
  ConversationApplicationPort,
  ConversationCommand,
  ConversationCommandAck,
  ConversationEventObserver,
  ConversationLoadResult,
} from '../commands/conversation-command.ts'
import type { PendingCommandStore } from './pending-command-store.ts'
import type { PendingOutboundEntry } from './pending-outbound.ts'
import { ConversationWorkbenchSession } from './workbench-session.ts'

export const USER = ParticipantId('user')

/** An owner of conversations that answers as a test wants it. */
export class ScriptedApplication {
  /** What the owner holds at the moment. */
  snapshot = aConversation()
  observer: ConversationEventObserver | undefined
  readonly closeSubscription = vi.fn<() => void>()
  readonly load = vi.fn<ConversationApplicationPort['load']>(async () => this.loaded())
  readonly subscribe = vi.fn<ConversationApplicationPort['subscribe']>(async (_, observer) => {
    this.observer = observer
    return { close: this.closeSubscription }
  })
  readonly execute = vi.fn<ConversationApplicationPort['execute']>(async (command) => ackOf(command))

  loaded(more: Partial<ConversationLoadResult> = {}): ConversationLoadResult {
    return { snapshot: this.snapshot, events: [], cursor: this.snapshot.replay.cursor, hasMore: false, ...more }
  }

  hold(parts: ConversationParts, cursor = 1): void {
    const participants = [aParticipant(), aParticipant({ id: USER, kind: 'user' })]
    const replay = { cursor, recentEventIds: [] }
    this.snapshot = aConversation({ participants, ...parts }, { replay, sync: { status: 'live', cursor } })
  }

  /** The conversation has changed, and the page hears of it. */
  tell(parts: ConversationParts, delivery: 'durable' | 'transient' = 'durable'): void {
    this.hold(parts, this.snapshot.replay.cursor + (delivery === 'durable' ? 1 : 0))
    this.observer!.next(replacedBy(this.snapshot, delivery))
  }
}

export function ackOf({ commandId }: ConversationCommand): ConversationCommandAck {
  return { commandId, status: 'accepted', owner: 'owner', ownerCommandId: 'run', acceptedAt: 50 }
}

export class MemoryStore implements PendingCommandStore<PendingOutboundEntry> {
  readonly values = new Map<string, PendingOutboundEntry>()
  readonly load = vi.fn(async () => [...this.values.values()])
  readonly save = vi.fn(async (id: string, value: PendingOutboundEntry) => void this.values.set(id, value))
  readonly remove = vi.fn(async (id: string) => void this.values.delete(id))
}

/** A session for which time passes when the test says so. */
export function openSession(application = new ScriptedApplication(), store = new MemoryStore()) {
  const time = new ScriptedScheduler()
  const session = new ConversationWorkbenchSession(application, CONVERSATION, {
    clock: time,
    scheduler: {
      schedule(delayMs, callback) {
        const timer = time.schedule(delayMs, callback)
        return () => timer.cancel()
      },
    },
    presentationScheduler: { schedule: () => () => {} },
    pendingStore: store,
  })
  return { session, application, store, time }
}

function replacedBy(snapshot: ConversationSnapshot, delivery: 'durable' | 'transient'): ConversationDomainEvent {
  const { cursor: snapshotCursor, recentEventIds } = snapshot.replay
  return {
    eventId: ConversationEventId(`change-${snapshotCursor}`),
    conversationId: snapshot.id,
    type: 'conversation.snapshot.replaced',
    sequence: delivery === 'durable' ? snapshotCursor : 0,
    sourceSequence: Math.max(1, snapshotCursor),
    delivery,
    occurredAt: 1,
    payload: { snapshot, snapshotCursor, recentEventIds },
  }
}
