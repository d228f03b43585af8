import { AgentRuntimeDeviceCommandError } from './command-error.ts'

/** The page that sent the command, as the bridge has written it into the payload. */
export function normalizedSenderId(value: unknown): number {
  if (isPageId(value)) return value
  throw new AgentRuntimeDeviceCommandError('INVALID_RECORD_SUBSCRIPTION_SENDER')
}

export function isPageId(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1
}
