/*
 * Supplies the functions that the start-up phases call, joining work done here with work handed in
 * by the caller. The phases share state through the owner slots: preparing the local state fills
 * one, while the workspace migration and the device start read the domains at the moment they run.
 * Those two therefore need the domains to be in place first and throw if they are not. Progress
 * goes out as renderer events, and each recorded phase runs inside a diagnostic context that
 * carries the trace id of this start.
 */
import path from 'node:path'
import type { BrowserSessionStore } from '@quillstead/native-device-host/browser-use/browser-session-store'
import { diagnosticStep, withDiagnosticContext } from '@quillstead/native-device-host/diagnostics/diagnostic-context'
import type { RecordDiagnostic } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import { applyLoginShellEnvironment } from '../environment/login-shell-environment.ts'
import { prepareQuillsteadRuntimeEnvironmentStorage } from '../environment/runtime-environment.ts'
import { stopwatch } from '../tracing/timing.ts'
import { traceDevice } from './agent-runtime.ts'
import {
  createPreparedDesktopLocalState,
  migrateDefaultWorkspaceForStartup,
  migrateLegacyTavelNamespace,
  prewarmQuillsteadStateDb,
} from './neighbours.ts'
import type { OwnerSlots } from './owner-slots.ts'
import type { QuillsteadStartupContext } from './phase-table.ts'
import type { ShellStart } from './shell-start.ts'

/**
 * These phases are implemented by the caller and pass through untouched; the rest of the context
 * is written below.
 */
export interface PhaseContextDependencies extends Pick<
  QuillsteadStartupContext,
  | 'registerIpcHandler'
  | 'registerWindowProtocols'
  | 'initializeDomains'
  | 'registerCommands'
  | 'initializeProductCapabilities'
  | 'installWindowLifecycle'
  | 'openMainWindow'
  | 'ensureDefaultBrowserSession'
> {
  slots: OwnerSlots
  diagnostic: RecordDiagnostic
  emitToRenderer(event: string, payload: unknown): unknown
  browserSessions: BrowserSessionStore
  /** The start of the device's local core has ended, well or not. */
  onDeviceCoreSettled(): void
}

/** The work of the start-up phases. */
export function createPhaseContext(
  shell: ShellStart,
  { slots, diagnostic, emitToRenderer, browserSessions, onDeviceCoreSettled, ...phases }: PhaseContextDependencies,
): QuillsteadStartupContext {
  const { isDev, logger, runtimeEnv, startupTraceId, ready, process: shellProcess } = shell

  return {
    ...phases,
    logger,
    runtimeEnv,
    startupTraceId,
    emitStartupProgress(stage, message, progress, ok, error) {
      // The error key is left out altogether when there is no error, so a page never receives it
      // as undefined.
      emitToRenderer('startup-progress', { stage, message, progress, ok, ...(error !== undefined && { error }) })
    },
    // The context is opened outside the step, so that whatever the phase records while it runs
    // falls under the same trace id.
    recordPhase: (phase, run) =>
      withDiagnosticContext({ scope: 'process', traceId: startupTraceId }, () =>
        diagnosticStep('app_lifecycle', phase, run, diagnostic),
      ),

    applyLoginShellEnv: () =>
      applyLoginShellEnvironment({
        env: shellProcess.env,
        platform: shellProcess.platform,
        logger,
        // A developer starts the application from a terminal.
        trustInheritedPath: isDev,
        cachePath: path.join(runtimeEnv.userDataRoot, 'startup/login-shell-path.json'),
      }),
    // Hands back the value the shell already holds, so a repeated call waits for the same
    // readiness and starts nothing.
    appReady: () => ready,
    prewarmStateDb: prewarmQuillsteadStateDb,

    async migrateRuntimeStorage() {
      const elapsed = stopwatch()
      const preparation = { logger, migrateLegacyNamespace: migrateLegacyTavelNamespace }
      const storage = await prepareQuillsteadRuntimeEnvironmentStorage(runtimeEnv, preparation)
      const preparedCount = storage.prepared.length
      logger.info('[startup] Quillstead runtime storage prepared', { elapsedMs: elapsed(), preparedCount })
      return storage
    },

    async prepareDesktopLocalState() {
      const { localState, prepared } = await createPreparedDesktopLocalState({ logger, runtimeEnv })
      await browserSessions.initialize()
      // Published only after the browser sessions are initialized. If that step fails, the slot
      // keeps its earlier value and a new attempt creates the local state again.
      slots.localState = localState
      return { localState, prepared }
    },

    async migrateDefaultWorkspace() {
      // Checked at run time because the slot starts as null and the context is created
      // independently of it.
      if (!slots.domains) throw new Error('Agent Runtime Device domain is not initialized')
      const { workspaceDomain: quillsteadWorkspaceDomain } = slots.domains
      return migrateDefaultWorkspaceForStartup({ quillsteadWorkspaceDomain, logger, runtimeEnv })
    },

    async activateAgentRuntimeDevice() {
      if (!slots.domains) throw new Error('Agent Runtime Device owner is not initialized')
      try {
        const status = await slots.domains.agentRuntimeDevice.startLocalCore()
        traceDevice(shell, 'device-local-core', status)
        return Object.freeze({ owner: 'agent-runtime-device', phase: 'local_core_ready', status })
      } finally {
        // Runs once per attempt, so a failed start followed by a retry calls it twice. The check
        // for missing domains stands before the try and doesn't call it. The error of a failed
        // start still reaches the runner.
        onDeviceCoreSettled()
      }
    },
  }
}
