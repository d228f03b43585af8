import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type LocalHostedSharingReply,
  LocalHostedSharingReplySchema,
  type LocalHostedSharingRequest,
  LocalHostedSharingRequestSchema,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { desktopAgentRuntimeClient, desktopSessionRuntime, invokeAgentCommand } from '../../../agent-runtime/runtime.ts'
import { type HostedProjectCodec, loadHostedProjectCodec } from '../hosted/hosted-codec-loader.ts'
import { requireIdentifier } from '../hosted/require-identifier.ts'

export type SharingTransport = (request: LocalHostedSharingRequest) => Promise<LocalHostedSharingReply>
export type SharingAction = NonNullable<MessageInitShape<typeof LocalHostedSharingRequestSchema>['action']>

/** What sharing needs of this device, which is the home of the projects that its owner shares. */
export interface SharingDevice {
  /** Waits until the device answers. */
  ready(scope: `project_sharing:${string}`): Promise<unknown>
  send: SharingTransport
  invoke(command: string, payload?: object): Promise<unknown>
  loadCodec(): Promise<HostedProjectCodec>
  listConversations: typeof desktopAgentRuntimeClient.listConversationCatalogV2
}

export const desktopSharingDevice: SharingDevice = {
  ready: (scope) => desktopSessionRuntime.ensureControlPlaneReadyForRead(scope),
  async send(request) {
    const reply = await invokeAgentCommand<object>('agent_runtime_hosted_sharing', { request })
    return create(LocalHostedSharingReplySchema, reply)
  },
  invoke: invokeAgentCommand,
  loadCodec: loadHostedProjectCodec,
  listConversations: (options) => desktopAgentRuntimeClient.listConversationCatalogV2(options),
}

export function sharingRequest(
  workspaceId: string,
  operationId: string | undefined,
  action: SharingAction,
): LocalHostedSharingRequest {
  return create(LocalHostedSharingRequestSchema, {
    workspaceId: { value: requireIdentifier(workspaceId) },
    operationId: operationId === undefined ? undefined : { value: requireIdentifier(operationId) },
    action,
  })
}
