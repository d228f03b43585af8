import { diagnosticError } from './diagnostic-error.ts'
import type { RecordDiagnostic } from './diagnostic-event.ts'
import type { DiagnosticService } from './report-service.ts'

export interface DiagnosticsExportOptions {
  call: DiagnosticService['call']
  dialogs: { notice(owner: null, options: { title: string; text: string }): void }
  record: RecordDiagnostic
  /** Of the interface. */
  language(): Promise<'en' | 'zh'>
}

/** The menu's way to save a report of the last day. It tells the user of a failure and never rejects. */
export function createDiagnosticsExportAction(options: DiagnosticsExportOptions): () => Promise<void> {
  const { call, dialogs, record, language } = options
  return async () => {
    try {
      const { report } = (await call({ op: 'collect', windowHours: 24 })) as { report: { id: string } }
      await call({ op: 'export', id: report.id })
    } catch (error) {
      record({ event: 'diagnostic_report', stage: 'export', phase: 'failed', ...diagnosticError(error) })
      dialogs.notice(null, FAILED[await language()])
    }
  }
}

const FAILED = {
  en: { title: 'Diagnostic logs', text: "The diagnostic logs can't be exported at the moment." },
  zh: { title: '诊断日志', text: '暂时无法导出诊断日志。' },
}
