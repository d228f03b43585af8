/*
 * Defines what the sharing code needs from the device, and implements it with the desktop runtime.
 * Code that takes the interface can run against another implementation, as the tests do with a
 * sample device.
 */
import { create } from '@bufbuild/protobuf'
import { LocalHostedSharingReplySchema } from '@quillstead/agent-protocol/local_hosted_sharing'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import { desktopAgentRuntimeClient, desktopSessionRuntime, invokeAgentCommand } from '../../../agent-runtime/runtime.ts'
import { type HostedProjectCodec, loadHostedProjectCodec } from '../hosted/hosted-codec-loader.ts'
import type { SharingTransport } from './sharing-requests.ts'

/** What sharing needs of this device, which is the home of the projects that its owner shares. */
export interface SharingDevice {
  /** Waits until the device answers. */
  ready(scope: `project_sharing:${string}`): Promise<unknown>
  send: SharingTransport
  invoke: InvokeCommand
  loadCodec(): Promise<HostedProjectCodec>
  listConversations: typeof desktopAgentRuntimeClient.listConversationCatalogV2
}

export const desktopSharingDevice: SharingDevice = {
  // Called through its object, as is the catalog below, so that the method keeps its this.
  ready: (scope) => desktopSessionRuntime.ensureControlPlaneReadyForRead(scope),
  async send(request) {
    const reply = await invokeAgentCommand('agent_runtime_hosted_sharing', { request })
    // Turns what the command returned into a message of the schema, the type that SharingTransport
    // promises.
    return create(LocalHostedSharingReplySchema, reply)
  },
  invoke: invokeAgentCommand,
  loadCodec: loadHostedProjectCodec,
  listConversations: (options) => desktopAgentRuntimeClient.listConversationCatalogV2(options),
}
