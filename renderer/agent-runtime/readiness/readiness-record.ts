import type { AgentRuntimeDeviceStatus, DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import type { DesktopSessionReadinessState, PublishedState } from './published-state.ts'

/** How far the device is ready, and for whom. */
export interface ReadinessRecord {
  readonly state: DesktopSessionReadinessState
  readonly reason: string
  /** Of the device, when it was last found ready. */
  status: AgentRuntimeDeviceStatus | null
  /** For whom it was made ready last. */
  readySession: DesktopAgentRuntimeSession | null
  /** A failure that stands for as long as this session does. */
  fatal: { session: DesktopAgentRuntimeSession; error: unknown } | null
  setState(state: DesktopSessionReadinessState, reason: string): void
}

export function createReadinessRecord(published: Pick<PublishedState, 'changeState'>): ReadinessRecord {
  let state: DesktopSessionReadinessState = 'signed_out'
  let reason = ''
  return {
    get state() {
      return state
    },
    get reason() {
      return reason
    },
    status: null,
    readySession: null,
    fatal: null,
    setState(nextState, nextReason) {
      const previousState = state
      const isChanged = nextState !== state || nextReason !== reason
      state = nextState
      reason = nextReason
      published.changeState(state, reason)
      if (isChanged) logger().info('Desktop session runtime state changed', { previousState, state, reason })
    },
  }
}

export const logger = () => getLogger('DesktopSessionRuntime')
