/*
 * Sets up the diagnostic recorder and the service that builds reports from it and from the log
 * files. The recorder comes first, since the service and the export action both depend on it. What
 * appears or changes later in the start, such as the account, the device, its slot and the main
 * window, is reached through functions that look again at each call, so the setup doesn't need
 * them to exist.
 */
import path from 'node:path'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { readBuildRevision } from '@quillstead/native-device-host/diagnostics/build-revision'
import { createDiagnosticsExportAction } from '@quillstead/native-device-host/diagnostics/export-action'
import { observeApplicationLifecycle } from '@quillstead/native-device-host/diagnostics/lifecycle-observer'
import { createDiagnosticRecorder, type DiagnosticRecorder } from '@quillstead/native-device-host/diagnostics/recorder'
import {
  createDiagnosticService,
  type DiagnosticService,
  type DiagnosticSource,
} from '@quillstead/native-device-host/diagnostics/report-service'
import type { HostWindow } from '../host/desktop-host.ts'
import type { OwnerSlots } from './owner-slots.ts'
import { readPageLanguage } from './page-language.ts'
import type { ShellStart } from './shell-start.ts'

export interface Diagnostics {
  recorder: DiagnosticRecorder
  service: DiagnosticService
  /** For the menu. */
  exportReport(): void
}

/** Stands before anything can go wrong, and works without what hasn't been built yet. */
export function createDiagnostics(
  { host, runtimeEnv, logger }: ShellStart,
  slots: OwnerSlots,
  controlPlane: Pick<DeviceProductControlPlane, 'diagnosticAccount' | 'diagnosticRequest'>,
  getMainWindow: () => HostWindow | null,
): Diagnostics {
  const { userDataRoot, runtimeRoot } = runtimeEnv
  const root = path.join(userDataRoot, 'diagnostics')
  const recorder = createDiagnosticRecorder({ root })
  observeApplicationLifecycle(host.app, recorder.record)

  const language = () => readPageLanguage(getMainWindow())
  const service = createDiagnosticService({
    startedAt: performance.timeOrigin,
    bootId: recorder.bootId,
    recorderHealth: recorder.health,
    product: 'quillstead',
    version: host.app.version,
    build: readBuildRevision(host.app.appRoot),
    account: () => controlPlane.diagnosticAccount(),
    flush: recorder.flush,
    request: controlPlane.diagnosticRequest,
    // Null until the domains have been built.
    deviceStatus: () => slots.domains?.agentRuntimeDevice.status() ?? null,
    async saveDialog(defaultPath) {
      const name = FILE_TYPE[await language()]
      return host.dialogs.save(null, { defaultPath, filters: [{ name, extensions: ['zip'] }] })
    },
    sources() {
      // Before a device slot is known, the logs are sought in a fixed place: with a runtimeRoot of
      // /r that is /r/agent-runtime-device/state/state/logs, as state/logs is added to either
      // root.
      const deviceRoot = slots.deviceSlot?.runtimeRoot ?? path.join(runtimeRoot, 'agent-runtime-device/state')
      const deviceLogs = path.join(deviceRoot, 'state/logs')
      return [
        ...rotatedLog('desktop', root, 'desktop.jsonl'),
        ...rotatedLog('runtime', deviceLogs, 'background-host.log'),
      ]
    },
  })
  const exportReport = createDiagnosticsExportAction({
    call: service.call,
    dialogs: host.dialogs,
    record: recorder.record,
    language,
  })
  return {
    recorder,
    service,
    exportReport() {
      // The name means the constant above, not this method, so it doesn't call itself. The menu
      // gets no promise to wait for, so a failure is caught here instead of becoming an unhandled
      // rejection.
      exportReport().catch((error) => logger.warn('[diagnostics] export failed', error))
    },
  }
}

const FILE_TYPE = { en: 'Diagnostic logs', zh: '诊断日志' }

/** The newest file first. */
function rotatedLog(source: DiagnosticSource['source'], folder: string, name: string): DiagnosticSource[] {
  // For desktop.jsonl this gives desktop.jsonl, desktop.jsonl.1, desktop.jsonl.2 and
  // desktop.jsonl.3, without checking that they exist.
  return ['', '.1', '.2', '.3'].map((suffix) => ({ source, path: path.join(folder, name + suffix) }))
}
