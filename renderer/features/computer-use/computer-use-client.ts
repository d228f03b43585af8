/*
 * Wraps the desktop commands for permissions, targets and screen pictures, and reads their
 * answers. Calls go through `ask`, which refuses outside the desktop client, so callers get a
 * rejected promise there. Two helpers work on answers already received and ask nothing.
 */
import type {
  ComputerUseFrame,
  ComputerUseFrameRequest,
  ComputerUsePermission,
  ComputerUsePermissionReply,
  ComputerUsePermissionRequest,
  ComputerUsePermissionsStatus,
} from '@quillstead/types/computer-use'
import { askDesktop, isDesktopClient } from '../../shell/bridge/desktop-bridge.ts'

// The shell's commands about this computer's screens, and what their answers mean.

export const getComputerUsePermissionsStatus = () => ask('computer_use_get_permissions_status')

export function missingComputerUsePermissions(status: ComputerUsePermissionsStatus): ComputerUsePermission[] {
  const states = { screen_recording: status.screenRecording, accessibility: status.accessibility }
  // Any state but 'granted' counts as missing. The result keeps the order of `PERMISSIONS`, not
  // that of the status.
  return PERMISSIONS.filter((kind) => states[kind].state !== 'granted')
}

/** Has the system ask the user, where it does. */
export function requestComputerUsePermissions(
  options?: ComputerUsePermissionRequest,
): Promise<ComputerUsePermissionReply> {
  return ask('computer_use_request_permissions', { request: options })
}

export const openComputerUsePermissionSettings = (target: ComputerUsePermission | 'all') =>
  ask('computer_use_open_permission_settings', { target })

export const listComputerUseTargets = () => ask('computer_use_list_targets')

export function fetchComputerUseFrame(options?: ComputerUseFrameRequest): Promise<ComputerUseFrame> {
  return ask('computer_use_capture_frame', { request: options })
}

/** Empty for a frame whose picture is stored. */
export function computerUseFrameDataUrl({ base64Png, mimeType }: ComputerUseFrame): string {
  // A blank type counts as PNG: 'AAAA' without one gives 'data:image/png;base64,AAAA'.
  return base64Png ? `data:${mimeType?.trim() || 'image/png'};base64,${base64Png}` : ''
}

const PERMISSIONS: readonly ComputerUsePermission[] = ['screen_recording', 'accessibility']

/**
 * Being async, it turns the error below into a rejection, so callers need no separate `try` around
 * the call itself.
 */
const ask: typeof askDesktop = async (command, ...payload) => {
  if (!isDesktopClient()) throw new Error('当前环境不支持 Computer Use 宿主命令，请在桌面端使用')
  return askDesktop(command, ...payload)
}
