import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type HostedProjectExecuteRequestSchema,
  type HostedProjectExecuteResponse,
  HostedProjectExecuteResponseSchema,
} from '@quillstead/agent-protocol/local_hosted_client'
import { desktopSessionRuntime } from '../../../../agent-runtime/runtime.ts'
import { invokeDesktopCommand } from '../../../../shell/bridge/desktop-bridge.ts'
import { connectionError } from '../connection-error.ts'

/** Something that the device does for this page's client. */
export type HostedAction = NonNullable<MessageInitShape<typeof HostedProjectExecuteRequestSchema>['action']>
export type ExecuteHostedAction = (action: HostedAction) => Promise<HostedProjectExecuteResponse>

/** The shell's end of this page's client of shared projects, whose handle every call but the first one names. */
export interface LocalHostedBridge {
  /** Waits until there is a device. What it answers, as `status` does, is for the caller to check. */
  open(signal: AbortSignal): Promise<unknown>
  status(connectionHandle: string): Promise<unknown>
  execute(connectionHandle: string, action: HostedAction): Promise<HostedProjectExecuteResponse>
  /** None when nothing has come for a while. */
  receive(connectionHandle: string, laneHandle: string): Promise<Uint8Array[]>
  revealWorkspaceEdit(connectionHandle: string, projectHandle: string, consentId: string, editId: string): Promise<void>
  close(connectionHandle: string): Promise<void>
}

export const localHostedBridge: LocalHostedBridge = {
  async open(signal) {
    await desktopSessionRuntime.ensureControlPlaneReadyForRead('project_client:open')
    signal.throwIfAborted()
    return invokeDesktopCommand('agent_runtime_hosted_client_open')
  },

  status: (connectionHandle) => invokeDesktopCommand('agent_runtime_hosted_client_status', { connectionHandle }),

  async execute(connectionHandle, action) {
    const request = { connectionHandle, request: { action } }
    const answer = await invokeDesktopCommand('agent_runtime_hosted_client_execute', request)
    return create(HostedProjectExecuteResponseSchema, answer)
  },

  async receive(connectionHandle, laneHandle) {
    const request = { connectionHandle, laneHandle }
    const { records } = await invokeDesktopCommand('agent_runtime_hosted_client_receive', request)
    if (Array.isArray(records) && records.every((record) => record instanceof Uint8Array)) return records
    throw connectionError('recordInvalid')
  },

  revealWorkspaceEdit: (connectionHandle, projectHandle, consentId, editId) =>
    invokeDesktopCommand('agent_runtime_hosted_edit_reveal', { connectionHandle, projectHandle, consentId, editId }),

  close: (connectionHandle) => invokeDesktopCommand('agent_runtime_hosted_client_close', { connectionHandle }),
}
