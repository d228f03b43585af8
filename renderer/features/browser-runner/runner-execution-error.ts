/** Nobody knows what has become of a job. */
export class BrowserRunnerExecutionError extends Error {
  override readonly name = 'BrowserRunnerExecutionError'
  readonly code: 'runner_reloaded' | 'job_ack_timeout' | 'terminal_receipt_unconfirmed' | 'cancel_ack_timeout'
  /** The job may have run: never send it again by itself. */
  readonly dispatched: boolean

  constructor(code: BrowserRunnerExecutionError['code'], dispatched: boolean, message: string) {
    super(message)
    this.code = code
    this.dispatched = dispatched
  }
}
