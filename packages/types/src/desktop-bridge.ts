/** What a page and the shell know of each other. The page finds the bridge as `window.__QUILLSTEAD_DESKTOP__`. */

export interface DesktopBridge {
  /** Rejects with the message of a failed command. */
  invoke(command: string, payload?: unknown): Promise<unknown>
  /** Answers a failed command with a `DesktopIpcFailure`. */
  invokeResult(command: string, payload?: unknown): Promise<unknown>
  /** Answers how to stop listening. */
  on(event: string, handler: (event: DesktopBridgeEvent) => void): () => void
  /** The operating system, as Node names it. */
  readonly platform: string
  readonly startupTraceId: string | null
  reportShellInteractive(): void
  reportConversationPerformanceProbe(payload: unknown): void
  reportConversationPerformanceProbeProgress(payload: unknown): void
}

export interface DesktopBridgeEvent {
  event: string
  payload: unknown
}

export const DESKTOP_IPC_FAILURE_VERSION = 'quillstead.desktop.ipc-failure.v1'

/**
 * A failed command as a value. Of a rejection only the message would reach the page, but it also needs the codes,
 * retry hints and details of a runtime failure.
 */
export interface DesktopIpcFailure {
  readonly schemaVersion: typeof DESKTOP_IPC_FAILURE_VERSION
  readonly ok: false
  readonly error: {
    readonly name: string
    readonly message: string
    readonly code: string
    readonly runtimeCode: string | null
    readonly runtimeCategory: string | null
    readonly retryable: boolean
    readonly retryAfterMs: number | null
    readonly correlationId: string | null
    readonly resourceRef: unknown
    readonly details: unknown
    readonly startupFailure: unknown
  }
}

export function isDesktopIpcFailure(value: unknown): value is DesktopIpcFailure {
  const failure = value as Partial<DesktopIpcFailure> | null | undefined
  return (
    failure?.schemaVersion === DESKTOP_IPC_FAILURE_VERSION &&
    failure.ok === false &&
    typeof failure.error === 'object' &&
    failure.error !== null
  )
}

/** An expected defect of a command, such as an invalid payload, arrives as an ordinary answer. */
export interface CommandErrorResult {
  error: { code: string; message: string }
}
