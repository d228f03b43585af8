/** What pages and the shell tell each other of this computer's screens. Names of several words also come in snake_case. */

export type ComputerUsePermission = 'accessibility' | 'screen_recording'

export interface ComputerUsePermissionsStatus {
  /** Of the operating system, as Node names it. */
  platform: string
  screenRecording: ComputerUsePermissionState
  accessibility: ComputerUsePermissionState
  observeAllowed: boolean
  controlAllowed: boolean
  supportsDisplayCapture: true
  supportsWindowCapture: true
  supportsOcr: false
}

export interface ComputerUsePermissionState {
  state: 'granted' | 'denied' | 'unknown'
  canPrompt: boolean
}

export interface ComputerUsePermissionRequest {
  kinds: readonly ComputerUsePermission[]
  /** Also shows the system's settings for what is missing. */
  openSettings?: boolean
}

export interface ComputerUsePermissionReply {
  requested: ComputerUsePermission[]
  openedSettings: ComputerUsePermission[]
  status: ComputerUsePermissionsStatus
}

export interface ComputerUseTargets {
  displays: ComputerUseDisplayTarget[]
  windows: ComputerUseWindowTarget[]
}

export interface ComputerUseDisplayTarget {
  kind: 'display'
  targetId: string
  displayId: string
  name: string
  isPrimary: boolean
}

export interface ComputerUseWindowTarget {
  kind: 'window'
  targetId: string
  windowId: string
  appName: string
  windowTitle: string
}

export interface ComputerUseFrameRequest {
  scopeType?: 'display' | 'window'
  displayId?: string
  windowId?: string
  /** The frame comes with its picture and isn't stored. */
  preview?: boolean
}

export interface ComputerUseFrame {
  mimeType?: string
  base64Png?: string
  /** Of the stored picture. */
  frameUrl?: string
}

/** What the page over the screen draws for one action. Its coordinates begin at the corner of the frame. */
export interface ComputerUseOverlayPayload {
  /** The same for the marks before and after one action. */
  id: string
  frame: { width: number; height: number }
  targetId: unknown
  targetKind: unknown
  appName: string
  bundleId: string
  windowId: string
  blocking: boolean
  /** 0: until the next one. */
  hideAfterMs: number
  event: ComputerUseOverlayEvent
}

export interface ComputerUseOverlayEvent {
  /** The action's name and a time. */
  key: string
  kind: ComputerUseMarkKind
  point: ComputerUsePoint
  fromPoint: ComputerUsePoint | null
  toPoint: ComputerUsePoint | null
  rect: unknown
  deltaX: number
  deltaY: number
  label: string
  backendLabel: string
  nativeFallback: boolean
  focusLocked: boolean
  cursorRestored: boolean
}

export type ComputerUseMarkKind = 'click' | 'point' | 'drag' | 'scroll' | 'text' | 'key' | 'focus'

export interface ComputerUsePoint {
  x: number
  y: number
}
