import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { AgentRuntimeDeviceCommandError } from '../command-error.ts'
import { COMMANDS } from '../command-names.ts'
import type { Routes, SharedFileExports, SharedProjectClients } from '../handler-state.ts'

export interface HostedProjectRouteDependencies {
  clients: SharedProjectClients
  exports: SharedFileExports
  runtime: { runtimeServiceClient(): RuntimeServiceClient }
}

/** Projects shared with other people, their files that users save, and messaging channels. */
export function hostedProjectRoutes({ clients, exports, runtime }: HostedProjectRouteDependencies): Routes {
  return [
    [COMMANDS.HOSTED_CLIENT_OPEN, (p) => clients.open(p.senderWebContentsId)],
    [COMMANDS.HOSTED_CLIENT_STATUS, (p) => clients.status(p.senderWebContentsId, p.connectionHandle)],
    [COMMANDS.HOSTED_CLIENT_EXECUTE, (p) => clients.execute(p.senderWebContentsId, p.connectionHandle, p.request)],
    [
      COMMANDS.HOSTED_EDIT_REVEAL,
      (p) =>
        clients.revealWorkspaceEdit(p.senderWebContentsId, p.connectionHandle, p.projectHandle, p.consentId, p.editId),
    ],
    [COMMANDS.HOSTED_CLIENT_RECEIVE, (p) => clients.receive(p.senderWebContentsId, p.connectionHandle, p.laneHandle)],
    [
      COMMANDS.HOSTED_CLIENT_CLOSE,
      async ({ senderWebContentsId, connectionHandle }) => {
        // Without a handle the owner would close whatever the page has.
        if (typeof connectionHandle !== 'string') {
          throw new AgentRuntimeDeviceCommandError('INVALID_HOSTED_CLIENT_HANDLE')
        }
        await clients.close(senderWebContentsId, connectionHandle)
        return null
      },
    ],
    [COMMANDS.HOSTED_EXPORT_OPEN, (p) => exports.open(p.senderWebContentsId, p.name, p.contentByteLength)],
    [COMMANDS.HOSTED_EXPORT_WRITE, (p) => exports.write(p.senderWebContentsId, p.exportHandle, p.offset, p.bytes)],
    [COMMANDS.HOSTED_EXPORT_COMMIT, (p) => exports.commit(p.senderWebContentsId, p.exportHandle)],
    [COMMANDS.HOSTED_EXPORT_ABORT, (p) => exports.abort(p.senderWebContentsId, p.exportHandle)],
    [
      COMMANDS.CHANNEL_BINDING_CREATE,
      ({ request }) => runtime.runtimeServiceClient().channelCreate(request as ChannelRequest),
    ],
  ]
}

type ChannelRequest = Parameters<RuntimeServiceClient['channelCreate']>[0]
