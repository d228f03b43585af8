/*
 * Maps commands about shared projects, file exports and channel bindings to their owners. The
 * project and export commands put the sender's page id first, so the owner can tell which page is
 * asking, and then pass the payload's fields by position. Creating a channel binding is the
 * exception: it goes to the runtime service client and names no page.
 */
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { AgentRuntimeDeviceCommandError } from '../command-error.ts'
import type { Routes, SharedFileExports, SharedProjectClients } from '../handler-state.ts'

export interface HostedProjectRouteDependencies {
  clients: SharedProjectClients
  exports: SharedFileExports
  runtime: { runtimeServiceClient(): RuntimeServiceClient }
}

/** Projects shared with other people, their files that users save, and messaging channels. */
export function hostedProjectRoutes({ clients, exports, runtime }: HostedProjectRouteDependencies): Routes {
  return {
    agent_runtime_hosted_client_open: (p) => clients.open(p.senderWebContentsId),
    agent_runtime_hosted_client_status: (p) => clients.status(p.senderWebContentsId, p.connectionHandle),
    agent_runtime_hosted_client_execute: (p) => clients.execute(p.senderWebContentsId, p.connectionHandle, p.request),
    agent_runtime_hosted_edit_reveal: (p) =>
      clients.revealWorkspaceEdit(p.senderWebContentsId, p.connectionHandle, p.projectHandle, p.consentId, p.editId),
    agent_runtime_hosted_client_receive: (p) =>
      clients.receive(p.senderWebContentsId, p.connectionHandle, p.laneHandle),
    // Being async, this route reports a bad handle as a rejected promise rather than a synchronous
    // throw. It answers null after a successful close, whatever the owner's `close` resolves to.
    agent_runtime_hosted_client_close: async ({ senderWebContentsId, connectionHandle }) => {
      // Without a handle the owner would close whatever the page has.
      if (typeof connectionHandle !== 'string') {
        throw new AgentRuntimeDeviceCommandError('INVALID_HOSTED_CLIENT_HANDLE')
      }
      await clients.close(senderWebContentsId, connectionHandle)
      return null
    },
    agent_runtime_hosted_export_open: (p) => exports.open(p.senderWebContentsId, p.name, p.contentByteLength),
    agent_runtime_hosted_export_write: (p) => exports.write(p.senderWebContentsId, p.exportHandle, p.offset, p.bytes),
    agent_runtime_hosted_export_commit: (p) => exports.commit(p.senderWebContentsId, p.exportHandle),
    agent_runtime_hosted_export_abort: (p) => exports.abort(p.senderWebContentsId, p.exportHandle),
    // The client is asked for on each command, not once when the table is built, so the table can
    // be built before a client is needed.
    agent_runtime_channel_binding_create: ({ request }) =>
      runtime.runtimeServiceClient().channelCreate(request as ChannelRequest),
  }
}

/**
 * Taken from the client's own signature, so the cast above follows when `channelCreate` changes.
 * It checks nothing at run time.
 */
type ChannelRequest = Parameters<RuntimeServiceClient['channelCreate']>[0]
