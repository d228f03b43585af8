import type {
  ComputerUseFrame,
  ComputerUseFrameRequest,
  ComputerUsePermission,
  ComputerUsePermissionReply,
  ComputerUsePermissionRequest,
  ComputerUsePermissionsStatus,
  ComputerUseTargets,
} from '@quillstead/types/computer-use'
import { askDesktop, isDesktopClient } from '../../shell/bridge/desktop-bridge.ts'

// The shell's commands about this computer's screens, and what their answers mean.

export const getComputerUsePermissionsStatus = () =>
  ask<ComputerUsePermissionsStatus>('computer_use_get_permissions_status')

export function missingComputerUsePermissions(status: ComputerUsePermissionsStatus): ComputerUsePermission[] {
  const states = { screen_recording: status.screenRecording, accessibility: status.accessibility }
  return PERMISSIONS.filter((kind) => states[kind].state !== 'granted')
}

/** Has the system ask the user, where it does. */
export function requestComputerUsePermissions(
  options?: ComputerUsePermissionRequest,
): Promise<ComputerUsePermissionReply> {
  const { kinds, openSettings } = options ?? {}
  const request = options && { kinds, open_settings: openSettings, openSettings }
  return ask('computer_use_request_permissions', { request })
}

export const openComputerUsePermissionSettings = (target: ComputerUsePermission | 'all') =>
  ask<void>('computer_use_open_permission_settings', { target })

export const listComputerUseTargets = () => ask<ComputerUseTargets>('computer_use_list_targets')

export function fetchComputerUseFrame(options?: ComputerUseFrameRequest): Promise<ComputerUseFrame> {
  const { scopeType, displayId, windowId, preview } = options ?? {}
  const twice = { scope_type: scopeType, display_id: displayId, window_id: windowId }
  const request = options && { ...twice, scopeType, displayId, windowId, preview }
  return ask('computer_use_capture_frame', { request })
}

/** Empty for a frame whose picture is stored. */
export function computerUseFrameDataUrl({ base64Png, mimeType }: ComputerUseFrame): string {
  return base64Png ? `data:${mimeType?.trim() || 'image/png'};base64,${base64Png}` : ''
}

const PERMISSIONS: readonly ComputerUsePermission[] = ['screen_recording', 'accessibility']

async function ask<Reply>(command: string, payload?: object): Promise<Reply> {
  if (!isDesktopClient()) throw new Error('当前环境不支持 Computer Use 宿主命令，请在桌面端使用')
  return askDesktop<Reply>(command, payload)
}
