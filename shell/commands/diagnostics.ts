import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { DiagnosticService } from '@quillstead/native-device-host/diagnostics/report-service'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import type { CommandRegistration } from '../registry/command-registry.ts'

export interface DiagnosticsCommandDependencies {
  diagnosticService: DiagnosticService
  controlPlane: Pick<DeviceProductControlPlane, 'configureSession' | 'clearSession' | 'establishDiagnosticAccount'>
  productApiOrigin: string
  isDev: boolean
}

/**
 * Registered on its own before the start begins, so that a report can be made while everything else is stuck. The
 * page binds its session first; reports use the device's own account session instead of a second store of secrets.
 */
export function registerDiagnosticsCommands(
  registry: CommandRegistration,
  { diagnosticService, controlPlane, productApiOrigin, isDev }: DiagnosticsCommandDependencies,
): void {
  async function bind(
    session: Partial<DesktopAgentRuntimeSession> | null | undefined,
  ): Promise<{ accountId: string | null }> {
    if (session === null) {
      await diagnosticService.close()
      controlPlane.clearSession()
      return { accountId: null }
    }
    // The session's tokens go to this origin, so it has to be the product's. A developer runs a service of his own.
    const url = typeof session?.apiOrigin === 'string' ? URL.parse(session.apiOrigin) : null
    if (!url || !(url.origin === productApiOrigin || (isDev && isLoopback(url)))) {
      throw Object.assign(new Error('INVALID_DIAGNOSTIC_ORIGIN'), { code: 'INVALID_DIAGNOSTIC_ORIGIN' })
    }
    controlPlane.configureSession(session as DesktopAgentRuntimeSession)
    return controlPlane.establishDiagnosticAccount()
  }

  registry.register('desktop_diagnostic_report', (payload) =>
    payload.op === 'bind'
      ? bind(payload.session as Partial<DesktopAgentRuntimeSession> | null | undefined)
      : diagnosticService.call(payload),
  )
}

function isLoopback({ protocol, hostname }: URL): boolean {
  return /^https?:$/.test(protocol) && ['127.0.0.1', 'localhost', '[::1]'].includes(hostname)
}
