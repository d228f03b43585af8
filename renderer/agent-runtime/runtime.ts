import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { AgentCommands } from '@quillstead/types/desktop-commands/agent'
import {
  DesktopIpcCommandError,
  invokeDesktopCommand,
  isDesktopClient,
  listenDesktopEvent,
} from '../shell/bridge/desktop-bridge.ts'
import { getLocalServiceApiOrigin } from '../shell/http/api-origin.ts'
import { handleAuthExpiry } from '../shell/session/auth-expiry.ts'
import { useAuthStore } from '../shell/session/auth-store.ts'
import { createStandingGoalPort } from './goals/product-standing-goal.ts'
import { createStandingGoalOperations } from './goals/standing-goal-client.ts'
import { createDesktopAgentRuntimeClient } from './port/desktop-client.ts'
import { createDeviceCommands, type InvokeCommand } from './port/device-commands.ts'
import { failureCodeOf } from './port/errors.ts'
import { publishedState } from './readiness/published-state.ts'
import { createDesktopSessionRuntime } from './readiness/session-runtime.ts'

/** What the page has of its agent, each once. It is loaded when somebody first needs the agent. */

/** All commands to the agent go this way: they are the first to notice that it has died, or that the sign-in is over. */
export const invokeAgentCommand: InvokeCommand = async <Name extends keyof AgentCommands>(
  command: Name,
  ...payload: PayloadOf<Name>
) => {
  const asked = publishedState.readiness.value
  for (let isRepeated = false; ; isRepeated = true) {
    try {
      return (await invokeDesktopCommand(command, ...payload)) as AnswerOf<Name>
    } catch (error) {
      const code = failureCodeOf(error)
      const isUnsent = NO_RUNTIME.has(code)
      if (isUnsent) desktopSessionRuntime.markRuntimeLost()
      const mayAskAgain = !LIFECYCLE.test(command) && (isUnsent || (READ.test(command) && isCutOff(error)))
      if (mayAskAgain && !isRepeated && (await isBack(command))) continue
      // Until the device is ready, whoever starts it sees to that. Late answers may speak of an earlier sign-in.
      const { state, generation } = publishedState.readiness.value
      if (code === 'AUTH_SESSION_EXPIRED' && state === 'ready' && generation === asked.generation) {
        void desktopSessionRuntime.handleRuntimeAuthExpired(command, error)
      }
      throw error
    }
  }
}

/** With these nothing has been sent yet, so that it can be asked once more. */
const NO_RUNTIME: ReadonlySet<string> = new Set(['RUNTIME_NOT_READY', 'PRODUCT_AUTHORITY_NOT_READY'])
/** What starts and ends the device can't wait for it. */
const LIFECYCLE = /^agent_runtime_(device_|product_readiness$)/
/** These change nothing, so the next device can be asked what the last one hasn't answered any more. */
const READ = /_(get|inspect|list|open_file|read)(_|$)/

/** The device has ended while it was asked, or the way to it. */
function isCutOff(error: unknown): boolean {
  return error instanceof DesktopIpcCommandError && error.runtimeCategory === 'TRANSPORT'
}

/** Starts the device again when it is gone, and waits for it. */
async function isBack(command: string): Promise<boolean> {
  try {
    await desktopSessionRuntime.ensureControlPlaneReadyForRead(`once_more:${command}`)
    return true
  } catch {
    return false
  }
}

export const desktopSessionRuntime = createDesktopSessionRuntime({
  isDesktopClient,
  signIn: useAuthStore,
  apiOrigin: getLocalServiceApiOrigin,
  device: createDeviceCommands(invokeAgentCommand),
  published: publishedState,
  expireSignIn: handleAuthExpiry,
})

const standingGoals = createStandingGoalOperations({ invoke: invokeAgentCommand, runtime: desktopSessionRuntime })

export const {
  standingGoalList,
  standingGoalGet,
  standingGoalEnsureDraft,
  standingGoalChangeStatus,
  standingGoalBindRun,
  standingGoalConfirmCompletion,
  standingGoalReplace,
  standingGoalDelete,
} = standingGoals

export const desktopAgentRuntimeClient = createDesktopAgentRuntimeClient({
  invoke: invokeAgentCommand,
  listen: listenDesktopEvent,
  standingGoals: createStandingGoalPort(standingGoals),
})
