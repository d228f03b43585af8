import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationEventOutcome } from '../../conversation/domain/event-admission.ts'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import type { FlightRecord, SpanEnd, SpanOptions } from '../../shell/diagnostics/flight-recorder.ts'

/** Hears what open conversations go through, but nothing of what is said in them. */
export interface WorkbenchDiagnostics {
  record(record: WorkbenchDiagnosticRecord): void
  /** Answers how to end the span, which gives its duration. */
  startSpan(name: string, options: SpanOptions): (end?: SpanEnd) => number
}

export interface WorkbenchDiagnosticRecord extends FlightRecord {
  error?: unknown
}

export const NO_DIAGNOSTICS: WorkbenchDiagnostics = { record: () => {}, startSpan: () => () => 0 }

/** What a start was doing when it failed. */
export type StartStage = 'owner.load' | 'snapshot.replace' | 'event.replay' | 'subscription.open'

type SpanName = keyof typeof SPANS

/** Writes the diagnostics of one conversation. */
export class SessionDiagnostics {
  readonly #port: WorkbenchDiagnostics
  readonly #conversationId: string

  constructor(port: WorkbenchDiagnostics, conversationId: string) {
    this.#port = port
    this.#conversationId = conversationId
  }

  startSpan(name: SpanName): (end?: SpanEnd) => number {
    const identity = { conversationId: this.#conversationId }
    return this.#port.startSpan(name, { ...SPANS[name], identity })
  }

  loadStarts(): void {
    this.#record({ stage: 'conversation.load.start', retain: 'always' })
  }

  subscribes(): void {
    const labels = { failureStage: 'subscription.open' }
    this.#record({ stage: 'conversation.subscribe.start', retain: 'always', labels })
  }

  isLive(timelineItemCount: number): void {
    this.#record({ stage: 'conversation.subscribe.live', retain: 'always', metrics: { timelineItemCount } })
  }

  loadFailed(error: ConversationApplicationError, stage: StartStage, cause: unknown): void {
    const originalErrorCode = isJsonObject(cause) && typeof cause.code === 'string' ? cause.code.trim() : ''
    this.#record({
      stage: 'conversation.load.failed',
      severity: 'error',
      retain: 'always',
      labels: {
        reasonCode: error.code,
        failureStage: stage,
        originalErrorName: cause instanceof Error ? cause.name : typeof cause,
        ...(originalErrorCode && { originalErrorCode }),
      },
      error,
    })
  }

  eventReceived(event: ConversationDomainEvent, lagMs: number, runId?: string): void {
    this.#recordEvent(event, { stage: 'conversation.event.received', metrics: { lagMs } }, runId)
  }

  eventRejected(event: ConversationDomainEvent, [first]: ConversationEventOutcome['rejections']): void {
    const labels = { reasonCode: first?.code ?? '' }
    this.#recordEvent(event, { stage: 'conversation.event.rejected', severity: 'error', retain: 'always', labels })
  }

  runProgresses(
    event: ConversationDomainEvent,
    runId: string,
    { gapMs, lagMs, recoveredFromStall }: { gapMs: number; lagMs: number; recoveredFromStall: boolean },
  ): void {
    const record: FlightRecord = {
      stage: 'runtime.long_task.heartbeat',
      severity: recoveredFromStall ? 'warning' : 'info',
      retain: recoveredFromStall ? 'always' : 'sampled',
      labels: { outcome: recoveredFromStall ? 'recovered' : 'progress' },
      metrics: { durationMs: gapMs, lagMs },
    }
    this.#recordEvent(event, record, runId)
  }

  runStalls(runId: string, stalledForMs: number): void {
    this.#record({
      stage: 'runtime.long_task.stalled',
      severity: 'warning',
      retain: 'always',
      identity: { runId },
      labels: { reasonCode: 'owner_progress_stalled' },
      metrics: { durationMs: stalledForMs },
    })
  }

  recovers(): void {
    this.#record({ stage: 'conversation.projection.recovery', severity: 'warning', retain: 'always' })
  }

  cleanupFailed(error: unknown): void {
    this.#record({ stage: 'conversation.outbound.cleanup', severity: 'warning', error })
  }

  #recordEvent(event: ConversationDomainEvent, record: FlightRecord, runId?: string): void {
    const { type, delivery, sequence, sourceSequence } = event
    this.#record({
      ...record,
      identity: withoutAbsent({ runId }),
      labels: { eventType: type, delivery, ...record.labels },
      eventSequence: sequence,
      sourceSequence,
    })
  }

  #record(record: WorkbenchDiagnosticRecord): void {
    this.#port.record({ ...record, identity: { conversationId: this.#conversationId, ...record.identity } })
  }
}

const SPANS = {
  'conversation.snapshot.build': { stage: 'conversation.snapshot.built', slowThresholdMs: 16 },
  'conversation.load': { stage: 'conversation.load.complete', slowThresholdMs: 1000 },
  'conversation.projection.apply': { stage: 'conversation.event.projected', slowThresholdMs: 8 },
  'conversation.publish': { stage: 'conversation.publish.complete', slowThresholdMs: 16 },
}
