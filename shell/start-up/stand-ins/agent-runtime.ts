/*
 * Gives the shell an agent runtime handler that takes on no command, and a diagnostics setting for
 * terminal sessions that stays off. Both factories ignore their options, so nothing passed in is
 * called or kept. Only mutateDeviceProcessBootstrap runs work that its caller hands over; the
 * handler's other methods resolve at once with a fixed answer. No state is shared between calls.
 */
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { DeviceToolDescriptor } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { HandledEnvelope } from '../../registry/command-results.ts'
import type { ArtifactMaterializer } from './artifacts.ts'

export interface AgentRuntimeDeviceCommandHandlerOptions {
  runtime: BackgroundDeviceRuntime
  controlPlane: DeviceProductControlPlane
  listProjectWorkspaces(): Promise<readonly WorkspaceRecord[]>
  revealSharedEditorDirectory(senderId: number, directory: string): Promise<void>
  pickSharedExportDestination(senderId: number, name: string, kind: string): Promise<string | null>
  deliverArtifactsToWorkspace: boolean
  artifactMaterializer: ArtifactMaterializer
  resolveDeviceProviderDescriptors(): Promise<readonly DeviceToolDescriptor[]>
  terminalDiagnostics: { enabled: boolean }
  logger: Pick<Console, 'info' | 'warn' | 'error'>
  /** Answers false when the page is gone. */
  sendToRenderer(senderWebContentsId: number, event: string, payload: unknown): boolean
  resolveSurfaceRenderer(): number | null
}

export interface AgentRuntimeDeviceCommandHandler {
  readonly commands: readonly string[]
  handleCommand(command: string, payload: unknown): Promise<HandledEnvelope>
  releaseSender(senderWebContentsId: number): Promise<unknown>
  /** Runs a change of what device processes are told at their start. */
  mutateDeviceProcessBootstrap<Value>(
    mutation: () => Promise<Value>,
    options: { reason: string },
  ): Promise<{ value: Value; runtimeReloaded: boolean }>
  reloadDeviceProviders(): Promise<boolean>
  reloadDeviceProcessCapabilities(): Promise<boolean>
  disposeArtifactPublications(): Promise<unknown>
  disposeSharedFileExports(): Promise<unknown>
}

/** Serves no command, but lets changes pass: without that no workspace could be registered. */
export function createAgentRuntimeDeviceCommandHandler(
  _options: AgentRuntimeDeviceCommandHandlerOptions,
): AgentRuntimeDeviceCommandHandler {
  // The freeze is shallow: no member can be replaced, but the commands array itself is not frozen.
  return Object.freeze({
    commands: [],
    // Resolves instead of throwing, so a caller has to look at handled to learn that nothing was
    // done.
    handleCommand: async () => ({ handled: false }),
    releaseSender: async () => undefined,
    // Awaits the mutation before it answers, so a rejection reaches the caller and no result is
    // made. A mutation that resolves to 5 gives { value: 5, runtimeReloaded: false }. The reason
    // in the second argument is not read.
    mutateDeviceProcessBootstrap: async <Value>(mutation: () => Promise<Value>) => ({
      value: await mutation(),
      runtimeReloaded: false,
    }),
    // False tells the caller that no reload took place; it does not count as an error.
    reloadDeviceProviders: async () => false,
    reloadDeviceProcessCapabilities: async () => false,
    disposeArtifactPublications: async () => undefined,
    disposeSharedFileExports: async () => undefined,
  })
}

export function createTerminalSessionDiagnostics(_options: { logRoot: string; enabled: boolean }): {
  enabled: boolean
} {
  // The flag passed in has no effect: asking for true still gives false.
  return { enabled: false }
}
