import { conversationFlightRecorder } from '../../shell/diagnostics/flight-recorder.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import type { WorkbenchDiagnosticRecord, WorkbenchDiagnostics } from './session-diagnostics.ts'

/** Keeps what conversations go through for a report, and logs what matters of it. */
export const conversationHistoryDiagnostics: WorkbenchDiagnostics = {
  record(record) {
    conversationFlightRecorder.record(record)
    if (record.retain === 'always' || record.severity === 'error') log(record)
  },
  startSpan: (name, options) => conversationFlightRecorder.startSpan(name, options),
}

function log({ stage, severity, identity, labels = {}, metrics, error }: WorkbenchDiagnosticRecord): void {
  const fields = { stage, ...identity, ...labels, ...metrics }
  const { failureStage, reasonCode } = labels
  const logger = getLogger('ConversationHistoryRead')
  if (severity !== 'error') return logger.info(`Conversation history session ${stage}`, fields)
  const cause = error instanceof Error ? error : new Error(reasonCode ?? 'conversation history read failed')
  logger.error(`Conversation history session failed at ${failureStage ?? stage}`, cause, fields)
}
