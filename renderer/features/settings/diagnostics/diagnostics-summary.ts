/*
 * Turns what the caller knows about the computer, the agent's device and the workspaces into one
 * object of counts and snapshots, ready to be written as JSON. The shell's status first becomes a
 * list of services, and the totals are taken over that list; the settings page uses the same list
 * for its own counts. Sources may be absent: system sections then become null, counts become 0,
 * and the two recorder sections are taken from the running application.
 */
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { DesktopSystemInformation } from '@quillstead/types/system-information'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { conversationFlightRecorder } from '../../../shell/diagnostics/flight-recorder.ts'
import { rendererProfiler } from '../../../shell/diagnostics/renderer-profiler.ts'

/** How the application is doing, without a word of what the user works on. */
export interface DiagnosticsSummary extends Record<keyof DesktopSystemInformation, object | null> {
  formatVersion: 3
  generatedAt: string
  localServices: { running: number; healthy: number; longestIdleMs: number; restartCount: number }
  workspaces: { total: number; default: number; local: number }
  conversationExperience: object
  rendererPerformance: object
}

/**
 * The two unknown fields must pass through numberOr0 before they are used in sums or comparisons.
 */
export interface LocalService {
  running: boolean
  healthy: boolean
  idleForMs?: unknown
  restartCount?: unknown
}

/**
 * Everything is optional, so a summary can be built before, or without, a successful answer from
 * the shell.
 */
export interface SummarySources {
  runtimeStatus?: RuntimeStatus | null
  generatedAt?: string
  systemInformation?: Partial<DesktopSystemInformation> | null
  workspaces?: readonly Pick<WorkspaceRecord, 'kind'>[]
  conversationExperience?: object
  rendererPerformance?: object
}

/** As the shell answers it; how often the process was started again comes with it. */
export type RuntimeStatus = Pick<AgentRuntimeDeviceStatus, 'ready'> & {
  process: Pick<AgentRuntimeDeviceStatus['process'], 'pid'> & { restartCount?: unknown }
}

/** There is one, the agent's device. */
export function localServicesOf(status: RuntimeStatus | null | undefined): LocalService[] {
  // No status gives no services, so running and healthy both count 0.
  if (!status) return []
  const { ready, process } = status
  // A pid decides whether it runs, ready whether it is healthy: pid 7 with ready false is running
  // but not healthy. No idle time is given, so it adds 0 to the longest one.
  return [{ running: process.pid !== null, healthy: ready, restartCount: process.restartCount }]
}

/**
 * Absent values fall back field by field. The leading 0 in Math.max is needed because an empty
 * list of services would otherwise give -Infinity, which JSON can't hold.
 */
export function buildDiagnosticsSummary(sources: SummarySources): DiagnosticsSummary {
  const { systemInformation, workspaces = [] } = sources
  const services = localServicesOf(sources.runtimeStatus)
  // The total is the length of the list, not the sum of these two counts.
  const kinds = (wanted: WorkspaceRecord['kind']) => workspaces.filter(({ kind }) => kind === wanted).length
  return {
    formatVersion: 3,
    generatedAt: sources.generatedAt ?? new Date().toISOString(),
    application: systemInformation?.application ?? null,
    system: systemInformation?.system ?? null,
    hardware: systemInformation?.hardware ?? null,
    localServices: {
      running: services.filter(({ running }) => running).length,
      healthy: services.filter(({ healthy }) => healthy).length,
      longestIdleMs: Math.max(0, ...services.map(({ idleForMs }) => numberOr0(idleForMs))),
      restartCount: services.reduce((sum, { restartCount }) => sum + numberOr0(restartCount), 0),
    },
    workspaces: { total: workspaces.length, default: kinds('default'), local: kinds('local') },
    conversationExperience: sources.conversationExperience ?? conversationFlightRecorder.buildSnapshot(),
    rendererPerformance: sources.rendererPerformance ?? rendererProfiler.getInstance().buildPublicSnapshot(),
  }
}

/**
 * Undefined, strings and NaN count as 0, so one bad value can't spoil a whole sum.
 */
function numberOr0(value: unknown): number {
  return typeof value === 'number' && !Number.isNaN(value) ? value : 0
}
