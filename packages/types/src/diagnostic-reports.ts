import type { DesktopAgentRuntimeSession } from './agent-runtime-device.ts'

/** What the shell's diagnostic service does for pages. One report is held at a time. */
export interface DiagnosticOperations {
  /** Says for whom the service works. Null: for nobody. */
  bind(request: { session: DesktopAgentRuntimeSession | null }): { accountId: string | null }
  status(): { report: DiagnosticReport | null }
  /** Of the time around an event, or of the last one. */
  collect(request: { windowHours: 1 | 24; occurredAt?: string }): { report: DiagnosticReport }
  read(request: { id: string; offset: number }): { data: string; bytes: number }
  /** Has the user choose where. */
  export(request: { id: string }): { saved: boolean }
  /** Asks the cloud service that takes reports. */
  request(request: DiagnosticServiceRequest): { status: number; data?: unknown }
  discard(): null
  cancel(): null
}

/** A collected report, as pages and the service that takes reports see it. */
export interface DiagnosticReport {
  id: string
  /** Of the archive. */
  size_bytes: number
  product: string
  version: string
  build: string
  eventCount: number
  omissions: readonly string[]
}

export interface DiagnosticServiceRequest {
  kind: 'get' | 'create' | 'upload' | 'withdraw'
  id?: string
  body?: object
  accountId: string
}

/** An operation with what it needs. */
export type DiagnosticRequest = {
  [Op in keyof DiagnosticOperations]: { op: Op } & Parameters<DiagnosticOperations[Op]>[0]
}[keyof DiagnosticOperations]
