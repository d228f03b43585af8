/** Why the channel service didn't do what it was asked for, or that its answer can't be read. */
export class ChannelControlApiError extends Error {
  override readonly name = 'ChannelControlApiError'
  /** Of the reply; 0 when there was none. */
  readonly status: number
  readonly code: string
  readonly retryable: boolean

  constructor(status: number, code: string, message: string, retryable = false) {
    super(message)
    this.status = status
    this.code = code
    this.retryable = retryable
  }
}

/** The answer, or what was to be sent, isn't as page and service have agreed. */
export function contractError(message: string): ChannelControlApiError {
  return new ChannelControlApiError(502, 'channel_control_response_invalid', message)
}
