import { WINDOW_HOST_NAME, windowHostVariable } from '../host/host-name.ts'
import { resolveStartupTraceId, traceStartupMilestone, type StartupTraceFields } from '../tracing/startup-trace.ts'

export interface StartTrace {
  startupTraceId: string
  trace(milestone: Omit<StartupTraceFields, 'startupTraceId'>): void
}

/** Tells the log when this start began, and pages and child processes by which id. */
export function beginStartTrace(
  env: NodeJS.ProcessEnv,
  logger: Pick<Console, 'info'>,
  processStartedAtMs: number,
): StartTrace {
  const startupTraceId = resolveStartupTraceId(env)
  env.QUILLSTEAD_STARTUP_TRACE_ID = startupTraceId
  const trace: StartTrace['trace'] = (milestone) => {
    traceStartupMilestone(logger, { startupTraceId, ...milestone })
  }
  const entry = { generation: 1, blocking: true }
  const launchedAtMs = launchTime(env, processStartedAtMs)
  trace({ ...entry, component: `${WINDOW_HOST_NAME}-main-entry`, state: 'ready', startedAtMs: launchedAtMs })
  trace({ ...entry, component: 'desktop-main', state: 'starting', startedAtMs: processStartedAtMs })
  return { startupTraceId, trace }
}

/** When the launcher started the window host, as far as it has told. */
function launchTime(env: NodeJS.ProcessEnv, processStartedAtMs: number): number {
  const told = env[windowHostVariable('LAUNCHED_AT_MS')] || env[windowHostVariable('LAUNCHED_AT_MS', 'TAVEL')]
  const launchedAtMs = Number(told?.trim() || NaN)
  const isPlausible = Number.isSafeInteger(launchedAtMs) && launchedAtMs >= 0 && launchedAtMs <= processStartedAtMs
  return isPlausible ? launchedAtMs : processStartedAtMs
}
