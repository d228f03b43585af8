/** Code that ran in a sandbox, with what it took and gave. */
export interface ExecutionRecord {
  /** Of the row in the timeline. */
  readonly recordId: string
  readonly executionId: string
  readonly sourceToolCallId?: string
  readonly runId?: string
  readonly occurredAt?: number
  /**
   * Application builds are recorded in the same form as Python runs, so code that reads a record
   * can't assume Python.
   */
  readonly engine: 'python-pyodide' | ApplicationBuildEngine
  readonly status: ExecutionStatus
  readonly source: ExecutionSource
  readonly inputs: readonly ExecutionInput[]
  readonly requestedOutput?: ExecutionRequestedOutput
  readonly stdout: string
  readonly stderr: string
  readonly diagnostics: readonly ExecutionDiagnostic[]
  readonly metrics: ExecutionMetrics
  /**
   * The type ties this neither to the status nor to requestedOutput, so check for it even on a
   * completed run.
   */
  readonly output?: ExecutionOutputFile
  readonly resultHash: string
}

export type ApplicationBuildEngine = 'static-validate' | 'esbuild-wasm'

/**
 * Spelled differently from ToolExecutionStatus, which has "complete" and "canceled": map between
 * the two, never compare them directly.
 */
export type ExecutionStatus = 'completed' | 'failed' | 'cancelled' | 'resource_exceeded'

export interface ExecutionSource {
  readonly kind: 'file' | 'application'
  readonly artifactId?: string
  readonly resourceNodeId?: string
  readonly version?: number
  /**
   * The only required locator of a source; both ids and the version may be absent.
   */
  readonly entrypoint: string
}

export interface ExecutionInput {
  readonly artifactId?: string
  readonly resourceNodeId?: string
  readonly version?: number
  readonly path: string
}

export interface ExecutionRequestedOutput {
  readonly path: string
  readonly mediaType: string
  readonly maximumByteLength?: number
}

export interface ExecutionDiagnostic {
  readonly id: string
  readonly code: string
  readonly severity: 'info' | 'warning' | 'error'
  readonly message: string
  readonly path?: string
  readonly line?: number
  readonly column?: number
}

export interface ExecutionMetrics {
  /**
   * In milliseconds, while the duration of a ToolCallView is in seconds: 1500 here is 1.5 there.
   */
  readonly wallTimeMillis: number
  readonly inputBytes: number
  readonly outputBytes: number
  readonly outputFiles: number
}

export interface ExecutionOutputFile {
  readonly artifactId: string
  readonly artifactVersionId?: string
  /**
   * Required here along with artifactId, though optional for sources and inputs.
   */
  readonly resourceNodeId: string
  readonly version?: number
  readonly filename: string
  readonly mediaType: string
  readonly byteLength: number
  readonly sha256: string
}
