import { ConversationCommandGateway } from '../../../renderer/agent-runtime/commands/command-gateway.ts'
import type { ConversationEventObserver } from '../../../renderer/agent-runtime/commands/conversation-command.ts'
import { ConversationWorkbenchSession } from '../../../renderer/agent-runtime/open-conversation/workbench-session.ts'
import type { ConversationDomainEvent } from '../../../renderer/conversation/domain/events.ts'
import type { ConversationSnapshot } from '../../../renderer/conversation/domain/snapshot.ts'
import { projectChatEntries } from '../../../renderer/conversation/projections/chat-entries.ts'
import { projectConversationEntries } from '../../../renderer/conversation/projections/conversation-entries.ts'
import { projectTimelineRows } from '../../../renderer/conversation/projections/timeline-rows.ts'
import { TimelineRowMetrics } from '../../../renderer/conversation/workbench/timeline/row-metrics.ts'
import { TimelineRowUnitProjector } from '../../../renderer/conversation/workbench/timeline/row-units.ts'
import { createMarkdownParser } from '../../../renderer/shell/markdown/markdown-parser.ts'
import { buildPerformanceConversation, buildPerformanceStreamEvent, TIMELINE_ITEMS } from './fixtures.ts'
import { collectGarbage, heapBytes, percentile95 } from './probe-run.ts'

const STREAM_EVENTS = 500
const MARKDOWN_CHARACTERS = 100_000
/** The median of so many runs counts, each with a conversation of which nothing is known yet. */
const INNER_RUNS = 5

export type ConversationBenchmark = Awaited<ReturnType<typeof collectConversationBenchmark>>

/** How long the page works on a conversation of 10,000 messages, without drawing it. */
export async function collectConversationBenchmark() {
  const heapBefore = heapBytes()
  const fixture = buildPerformanceConversation()
  const timeline_compose_10k_ms = await medianOf(() => {
    const snapshot = buildPerformanceConversation()
    return timeOf(() => composeRows(snapshot))
  })
  const conversation_open_10k_ms = await medianOf(async () => {
    const snapshot = buildPerformanceConversation()
    const start = performance.now()
    const { session } = await startPerformanceHarness(snapshot)
    const duration = performance.now() - start
    session.close()
    return duration
  })
  const workbench_snapshot_10k_ms = await medianOf(async () => {
    const snapshot = buildPerformanceConversation()
    const { session, emit } = await startPerformanceHarness(snapshot)
    const event = buildPerformanceStreamEvent(0, snapshot)
    // What is known of an unchanged conversation isn't built again, and a changed one is built as soon as it comes.
    const duration = timeOf(() => emit(event))
    session.close()
    return duration
  })
  const { session, emit } = await startPerformanceHarness(fixture)
  const events = Array.from({ length: STREAM_EVENTS }, (_, index) => buildPerformanceStreamEvent(index, fixture))
  const eventTimes = events.map((event) => timeOf(() => emit(event)))
  const rows = composeRows(session.snapshot.conversation)
  const units = new TimelineRowUnitProjector()
  units.project(rows, 'full')
  let mounted = 0
  const presentation_window_10k_ms = timeOf(() => {
    const metrics = new TimelineRowMetrics()
    metrics.sync(units.metricRows)
    mounted = metrics.buildWindow(metrics.totalSize, innerHeight, OVERSCAN_PX).items.length
  })
  const markdown_stream_parse_100k_ms = timeOf(parseGrowingMarkdown)
  return {
    schema: 'quillstead.desktop.conversation-benchmark.v1',
    captured_at: new Date().toISOString(),
    environment: { user_agent: navigator.userAgent, processors: navigator.hardwareConcurrency },
    fixture: {
      implementation: 'conversation-workbench-session',
      timeline_items: TIMELINE_ITEMS,
      stream_events: STREAM_EVENTS,
      inner_runs: INNER_RUNS,
      snapshot_builds: INNER_RUNS,
      markdown_characters: MARKDOWN_CHARACTERS,
      gc_available: collectGarbage !== undefined,
    },
    metrics: {
      conversation_open_10k_ms,
      timeline_compose_10k_ms,
      event_stream_500_append_ms: eventTimes.reduce((sum, time) => sum + time, 0),
      stream_event_p95_ms: percentile95(eventTimes),
      workbench_snapshot_10k_ms,
      presentation_window_10k_ms,
      virtual_dom_rows_10k_count: mounted,
      markdown_stream_parse_100k_ms,
      retained_heap_10k_bytes: Math.max(0, heapBytes() - heapBefore),
    },
  }
}

export interface PerformanceHarness {
  session: ConversationWorkbenchSession
  /** Delivers an event as if its owner had sent it. */
  emit(event: ConversationDomainEvent): void
}

/** An open conversation whose owner answers at once. */
export async function startPerformanceHarness(snapshot: ConversationSnapshot): Promise<PerformanceHarness> {
  let observer: ConversationEventObserver | undefined
  const gateway = new ConversationCommandGateway({
    commands: {
      execute: async ({ commandId }) => ({
        commandId,
        status: 'accepted',
        owner: 'agent-runtime-device',
        ownerCommandId: String(commandId),
        acceptedAt: Date.now(),
      }),
    },
    reads: {
      load: async () => ({ snapshot, events: [], cursor: snapshot.replay.cursor, hasMore: false }),
      async subscribe(_query, given) {
        observer = given
        return { close() {} }
      },
    },
    scheduler: { now: Date.now, schedule: () => ({ cancel() {} }) },
  })
  const session = new ConversationWorkbenchSession(gateway, snapshot.id, {
    reconcileIntervalMs: 60_000,
    clock: { now: Date.now },
    scheduler: { schedule: () => () => {} },
    presentationScheduler: {
      schedule(callback) {
        const frame = requestAnimationFrame(callback)
        return () => cancelAnimationFrame(frame)
      },
    },
  })
  await session.start()
  return {
    session,
    emit(event) {
      if (!observer) throw new Error('Performance harness subscription is not live')
      observer.next(event)
    },
  }
}

/** As the timeline draws them around its view. */
const OVERSCAN_PX = 700

function composeRows(snapshot: ConversationSnapshot) {
  return projectTimelineRows(projectChatEntries(snapshot, projectConversationEntries(snapshot)))
}

function parseGrowingMarkdown(): void {
  const paragraph = '## A heading\n\nSome **words** with `code`, and a list:\n\n- one\n- two\n\n'
  const text = paragraph.repeat(Math.ceil(MARKDOWN_CHARACTERS / paragraph.length)).slice(0, MARKDOWN_CHARACTERS)
  const parser = createMarkdownParser()
  for (let length = 1000; length <= text.length; length += 1000) {
    parser.parse(text.slice(0, length), { final: length === text.length })
  }
}

function timeOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

async function medianOf(run: () => number | Promise<number>): Promise<number> {
  const times: number[] = []
  while (times.length < INNER_RUNS) times.push(await run())
  return times.toSorted((a, b) => a - b)[Math.floor(INNER_RUNS / 2)]!
}
