import { DesktopIpcCommandError } from '../../shell/bridge/desktop-bridge.ts'
import type { InvokeCommand } from './device-commands.ts'

const MAX_TRIES = 40
const PAUSE_MS = 250

/** For a moment the shell begins no run, since the agent is getting other tools. What the user says waits for that. */
export function patientInvoke(invoke: InvokeCommand): InvokeCommand {
  return async (command, ...payload) => {
    for (let tries = 1; ; tries++) {
      try {
        return await invoke(command, ...payload)
      } catch (error) {
        const isSwitching =
          error instanceof DesktopIpcCommandError && error.code === 'DEVICE_PROVIDER_GENERATION_SWITCHING'
        if (!isSwitching || tries === MAX_TRIES) throw error
        await new Promise((resolve) => setTimeout(resolve, error.retryAfterMs ?? PAUSE_MS))
      }
    }
  }
}
