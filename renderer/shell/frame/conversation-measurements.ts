import { firstTextLatencySampler, type AnswerIdentity } from '../diagnostics/first-text-latency.ts'
import { conversationFlightRecorder } from '../diagnostics/flight-recorder.ts'
import { rendererProfiler } from '../diagnostics/renderer-profiler.ts'
import type { MarkdownCommitRecord } from '../markdown/surface-types.ts'

/** How a change of a text came to the screen, and the diagnostic id of the surface that shows it. */
export type MarkdownCommit = MarkdownCommitRecord & { diagnosticId: string }

/** How a change of a conversation came to the screen. */
export interface TimelineCommitSample {
  conversationId: string
  /** Of the last entry. */
  runId?: string
  /** Counts the changes that this timeline has drawn. */
  sequence: number
  /** Milliseconds since the epoch. */
  latestUpdatedAt: number
  totalRows: number
  domRows: number
}

export function recordMarkdownCommit(commit: MarkdownCommit): void {
  const { diagnosticId, renderPath, streaming, sourceSequence } = commit
  conversationFlightRecorder.observeTiming('renderer.markdown.commit', commit.totalLatencyMs, {
    stage: 'renderer.markdown.commit',
    identity: { streamId: diagnosticId },
    labels: { renderPath, streamMode: streaming ? 'streaming' : 'complete' },
    metrics: {
      textLength: commit.contentLength,
      eventCount: commit.stableBlockCount,
      queueDepth: commit.queueDelayMs,
    },
    sourceSequence,
    slowThresholdMs: 50,
  })
}

export function recordTimelineCommit(sample: TimelineCommitSample): void {
  const { conversationId, runId, sequence, latestUpdatedAt, totalRows, domRows } = sample
  const end = conversationFlightRecorder.startSpan('renderer.timeline.commit', {
    stage: 'renderer.timeline.commit',
    identity: { conversationId },
    metrics: { totalRows, domRows, lagMs: Math.max(0, Date.now() - latestUpdatedAt) },
    sourceSequence: sequence,
    slowThresholdMs: 16,
  })
  end()
  rendererProfiler.getInstance().markCounter('timeline.flush.session.count')
  if (runId) followFirstText({ conversationId, runId })
}

/** The text of an answer that has just arrived is in the document now, and soon on the screen. */
function followFirstText(answer: AnswerIdentity): void {
  if (firstTextLatencySampler.committed(answer)) {
    requestAnimationFrame(() => firstTextLatencySampler.paintOpportunity(answer))
  }
}

/** From now on the way from a command to the first text of its answer is measured. */
export function measureFirstTexts(): void {
  firstTextLatencySampler.configure({
    now: () => performance.now(),
    record: (metric, from, to, identity) =>
      conversationFlightRecorder.observeTiming(`conversation.${metric}`, to - from, { identity }),
  })
}
