import { unavailable } from '../errors.ts'
import type { RecordDiagnostic } from './diagnostic-event.ts'
import type { RecorderHealth } from './recorder.ts'

export interface DiagnosticServiceOptions {
  root: string
  bootId: string
  recorderHealth: () => RecorderHealth
  product: string
  version: string
  build: string
  account: () => string | null
  flush: () => Promise<void>
  record: RecordDiagnostic
  request: (command: object, signal: AbortSignal) => Promise<{ status: number; data: unknown }>
  runtime: () => 'ready' | 'unknown'
  runtimeSnapshot: () => object | null
  /** Answers the chosen path, or null when the user cancels. */
  saveDialog: (defaultName: string) => Promise<string | null>
  sources: () => readonly DiagnosticSource[]
}

export interface DiagnosticSource {
  source: 'desktop' | 'runtime'
  path: string
}

export interface DiagnosticService {
  call(payload: DiagnosticReportRequest): Promise<unknown>
  /** Ends what runs and drops a collected report, also when the user signs out; the next call begins afresh. */
  close(): Promise<void>
}

export interface DiagnosticReportRequest {
  op: string
  [field: string]: unknown
}

/** Collects, sends and saves diagnostic reports. */
export function createDiagnosticService(_options: DiagnosticServiceOptions): DiagnosticService {
  return { call: unavailable('Diagnostic reports'), close: async () => {} }
}
