/*
 * Turns a failure event and its ledger record into what a page shows. The error is read in two
 * ways: leniently, member by member, for the message and the details, and as a whole by
 * normalizeRuntimeFailureInfo, whose result decides whether terminalFailure is there. Values that
 * are missing travel as undefined until withoutAbsent drops them.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { RunFailure } from '@quillstead/types/run-records'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { withoutAbsent } from './product-record.ts'
import { failureWord, normalizeRuntimeFailureInfo } from './runtime-failure.ts'

/** How a page shows the failure of a run. */
export interface RuntimeFailureDisplay {
  /** Only of a failure that is told completely. */
  terminalFailure?: RunFailure
  displayMessage: string
  details: {
    code?: string
    category?: string
    safe_message: string
    retryable?: boolean
    dependency_ref?: string
    diagnostic_ref?: string
    run_id?: string
    ledger_record_id: string
    correlation_id: string
    conversation_seq: string
  }
}

/** Never fails: what an event leaves out is missing in the display too. */
export function runtimeFailureDisplay(
  record: Pick<ProductLedgerRecord, 'record_id' | 'correlation_id' | 'conversation_seq' | 'run_id'>,
  event: JsonObject,
): RuntimeFailureDisplay {
  const error = isJsonObject(event.error) ? event.error : {}
  // An empty text is passed over like a missing one, so the message is never empty.
  const message = textOrEmpty(error.safe_message) || textOrEmpty(event.reason) || 'Agent Runtime 执行失败'
  // ERROR_CODE_DEPENDENCY_TIMEOUT becomes dependency_timeout. An empty word turns into undefined,
  // so that it is dropped and not shown as a blank code.
  const code = failureWord(error.code) || undefined
  const diagnostic = textOrEmpty(error.diagnostic_ref) || undefined
  // Gives nothing for an incomplete error; terminalFailure then falls away, while the details
  // still hold the members that were readable.
  const info = normalizeRuntimeFailureInfo(event.error)
  const { record_id, correlation_id, conversation_seq } = record
  return withoutAbsent<RuntimeFailureDisplay>({
    terminalFailure: info && {
      error: info,
      ledger_record_id: record_id,
      correlation_id,
      conversation_sequence: conversation_seq,
    },
    displayMessage: message + suffix(code && `错误码：${code}`, diagnostic && `诊断 ID：${diagnostic}`),
    details: withoutAbsent<RuntimeFailureDisplay['details']>({
      code,
      category: failureWord(error.category) || undefined,
      safe_message: message,
      retryable: typeof error.retryable === 'boolean' ? error.retryable : undefined,
      dependency_ref: textOrEmpty(error.dependency_ref) || undefined,
      diagnostic_ref: diagnostic,
      run_id: record.run_id,
      ledger_record_id: record_id,
      correlation_id,
      conversation_seq,
    }),
  })
}

/**
 * With only the diagnostic d-1 the result is （诊断 ID：d-1）. Parts that are undefined leave no stray
 * comma behind.
 */
function suffix(...parts: (string | undefined)[]): string {
  const text = parts.filter(Boolean).join('，')
  // Without parts the text is empty and is returned as it is, so no empty brackets follow the
  // message.
  return text && `（${text}）`
}
