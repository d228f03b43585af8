import type { StateMark } from '../../../shell/kit/state-marks.ts'
import type { RemotePlatformStatus } from '../runtime/page-runtime-types.ts'

/** The sign that stands beside each status. */
export const PLATFORM_STATE_MARKS: Record<RemotePlatformStatus, StateMark> = {
  not_released: 'off',
  not_configured: 'open',
  configured: 'open',
  connecting: 'running',
  connected: 'reached',
  degraded: 'attention',
  disabled: 'off',
  error: 'failed',
}
