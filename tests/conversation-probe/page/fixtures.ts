import {
  type ConversationSnapshotReplacedEvent,
  snapshotReplacedEvent,
} from '../../../renderer/agent-runtime/session/snapshot-event.ts'
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import {
  ConversationId,
  ParticipantId,
  RunId,
  TimelineItemId,
} from '../../../renderer/conversation/domain/identifiers.ts'
import { PersistentOverlayMap } from '../../../renderer/conversation/domain/overlay-map.ts'
import {
  type ConversationParticipant,
  type ConversationSnapshot,
  type ConversationTimelineItem,
  createEmptyConversationSnapshot,
} from '../../../renderer/conversation/domain/snapshot.ts'
import {
  buildTimelinePreviewEntries,
  PREVIEW_BASE_TIME,
  type Translate,
} from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'

export const TIMELINE_ITEMS = 10_000
/** The entries of the workbench's conversation, with the one that is being written. */
export const HISTORY_SIZE = 400
/** The entry that grows. */
export const STREAM_BLOCK_ID = 'packaged-workbench-stream'
export const STREAM_BEGINNING = '正在验证完整生产对话页的流式响应。'

const BASE_TIME = Date.UTC(2026, 6, 25, 8)

/** A conversation of so many messages that it would be slow if anything went through all of them. */
export function buildPerformanceConversation(): ConversationSnapshot {
  const id = ConversationId('conversation-performance-gate')
  const participants = [
    participant('user', 'User', 'user'),
    participant('agent', 'Agent', 'agent:performance'),
  ] as const
  const items = Array.from({ length: TIMELINE_ITEMS }, (_, index): ConversationTimelineItem => {
    const position = index + 1
    return {
      id: TimelineItemId(`message-${index}`),
      kind: 'message',
      status: position === TIMELINE_ITEMS ? 'streaming' : 'completed',
      participantId: participants[index % 2]!.id,
      artifactIds: [],
      text: `Deterministic conversation performance message ${index}`,
      order: position,
      occurredAt: position,
      updatedAt: position,
    }
  })
  return {
    ...createEmptyConversationSnapshot(id, 'Conversation performance gate'),
    revision: TIMELINE_ITEMS,
    participants: new Map(participants.map((each) => [each.id, each])),
    timeline: new Map(items.map((item) => [item.id, item])),
    timelineOrder: items.map((item) => item.id),
    sync: { status: 'live', cursor: TIMELINE_ITEMS },
    replay: { cursor: TIMELINE_ITEMS, recentEventIds: [] },
  }
}

function participant(kind: 'user' | 'agent', displayName: string, executionScopeKey: string): ConversationParticipant {
  const id = ParticipantId(`participant-${kind}`)
  return { id, kind, displayName, executionScopeKey, capabilities: ['message.send'], active: true, updatedAt: 1 }
}

/** The last message says something else. As in the application, the whole conversation comes with it. */
export function buildPerformanceStreamEvent(
  index: number,
  snapshot: ConversationSnapshot,
): ConversationSnapshotReplacedEvent {
  const cursor = TIMELINE_ITEMS + 1 + index
  const last = snapshot.timeline.get(snapshot.timelineOrder.at(-1)!)!
  const text = `Sustained stream frame ${index} ${'x'.repeat(index % 32)}`
  const next: ConversationSnapshot = {
    ...snapshot,
    revision: cursor,
    timeline: PersistentOverlayMap.set(snapshot.timeline, last.id, { ...last, text, updatedAt: cursor }),
    sync: { status: 'live', cursor, lastSyncedAt: cursor },
    replay: { cursor, recentEventIds: [] },
  }
  return snapshotReplacedEvent(next, { kind: 'record' }, new Date(cursor).toISOString())
}

/** A long record of short turns, a few steps of every kind near its end, and an answer that is being written. */
export function buildWorkbenchHistory(translate: Translate): ConversationEntry[] {
  const turns = Array.from({ length: HISTORY_SIZE - 1 }, (_, index) => finishedMessage(index))
  const steps = buildTimelinePreviewEntries(translate).map((entry) => ({
    ...entry,
    occurredAt: entry.occurredAt - PREVIEW_BASE_TIME + BASE_TIME,
    updatedAt: entry.updatedAt - PREVIEW_BASE_TIME + BASE_TIME,
  }))
  const streaming = messageOf('agent', {
    id: STREAM_BLOCK_ID,
    status: 'streaming',
    text: STREAM_BEGINNING,
    runId: RunId('packaged-workbench-active-run'),
    runStatus: 'running',
    occurredAt: BASE_TIME,
  })
  return [...turns.toSpliced(Math.max(0, turns.length - steps.length), 0, ...steps), streaming]
}

function finishedMessage(index: number): ConversationEntry {
  const turn = Math.floor(index / 2)
  const message = {
    id: `packaged-workbench-history-${index}`,
    status: 'completed',
    occurredAt: BASE_TIME - (HISTORY_SIZE - index) * 1000,
  } as const
  if (index % 2 === 0) {
    return messageOf('user', { ...message, text: `第 ${turn + 1} 轮：继续检查长会话的页面响应和恢复状态。` })
  }
  return messageOf('agent', {
    ...message,
    text: `已完成第 ${turn + 1} 轮检查，时间线保持增量更新。`,
    runId: RunId(`packaged-workbench-run-${turn}`),
    runStatus: 'completed',
  })
}

function messageOf(
  participantKind: 'user' | 'agent',
  message: Pick<ConversationEntry, 'id' | 'status' | 'text' | 'occurredAt'> & Partial<ConversationEntry>,
): ConversationEntry {
  return {
    kind: 'message',
    participantName: participantKind === 'user' ? '用户' : 'Nova',
    participantKind,
    ...(message.runId && { runAttempt: 1 }),
    approvalChoices: [],
    artifacts: [],
    updatedAt: message.occurredAt,
    ...message,
  }
}
