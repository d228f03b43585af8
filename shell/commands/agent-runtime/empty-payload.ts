import { AgentRuntimeDeviceCommandError } from './command-error.ts'

/** For commands that take nothing. A payload that they would ignore hides a mistake of its sender. */
export function assertEmptyPayload(payload: unknown): void {
  const isRecord = typeof payload === 'object' && payload !== null && isPlain(Object.getPrototypeOf(payload))
  if (!isRecord || Object.keys(payload).length > 0) {
    throw new AgentRuntimeDeviceCommandError('INVALID_AGENT_RUNTIME_DEVICE_COMMAND_PAYLOAD')
  }
}

function isPlain(prototype: unknown): boolean {
  return prototype === null || prototype === Object.prototype
}
