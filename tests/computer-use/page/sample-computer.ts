import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import type {
  ComputerUseMarkKind,
  ComputerUseOverlayEvent,
  ComputerUseOverlayPayload,
} from '@quillstead/types/computer-use'

const PANEL_STATES = ['ready', 'permission', 'failed', 'waiting'] as const
export type PanelState = (typeof PANEL_STATES)[number]
export const isPanelState = (value: unknown): value is PanelState => PANEL_STATES.some((state) => state === value)

const SCREEN = `<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="1000"><rect width="1600" height="1000"
  fill="#3a6ea5"/><rect x="180" y="120" width="1240" height="760" rx="12" fill="#fff"/><rect x="180" y="120"
  width="300" height="760" fill="#eceff1"/><rect x="1160" y="790" width="220" height="50" rx="8" fill="#dbe4e8"/></svg>`

/** What a shell with one screen and two windows answers. */
export function computerAnswers(state: PanelState, isChinese: boolean): Record<string, () => unknown> {
  const granted = { state: 'granted', canPrompt: true }
  const window = (windowId: string, appName: string, windowTitle: string) => {
    return { kind: 'window', targetId: `window:${windowId}`, windowId, appName, windowTitle }
  }
  const display = { kind: 'display', targetId: 'display:1', displayId: '1', isPrimary: true }
  return {
    computer_use_get_permissions_status: () => ({
      screenRecording: granted,
      accessibility: state === 'permission' ? { state: 'denied', canPrompt: true } : granted,
    }),
    computer_use_list_targets: () => ({
      displays: [{ ...display, name: isChinese ? '内建显示器' : 'Built-in display' }],
      windows: [window('1', 'Labels', 'Guests 2026'), window('2', 'Notes', '')],
    }),
    computer_use_capture_frame() {
      if (state === 'failed') throw new Error(isChinese ? '显示器已断开' : 'The display has been disconnected')
      if (state === 'waiting') return new Promise(() => {})
      return { mimeType: 'image/svg+xml', base64Png: btoa(SCREEN) }
    },
  }
}

export function playComputer(state: PanelState, isChinese: boolean): void {
  const answers = computerAnswers(state, isChinese)
  const bridge: Partial<DesktopBridge> = {
    invokeResult: async (command) => answers[command]?.() ?? null,
    on: () => () => {},
  }
  Object.assign(globalThis, { __QUILLSTEAD_DESKTOP__: bridge })
}

/** The mark of one action, as the shell would tell it. */
export function sampleMark(
  frame: ComputerUseOverlayPayload['frame'],
  kind: ComputerUseMarkKind,
  action: string,
  event: Partial<ComputerUseOverlayEvent> = {},
): ComputerUseOverlayPayload {
  return {
    id: action,
    frame,
    targetId: null,
    targetKind: 'display',
    appName: 'Labels',
    bundleId: '',
    windowId: '',
    blocking: false,
    hideAfterMs: 0,
    event: {
      key: `${action}:1`,
      kind,
      point: { x: frame.width / 2, y: frame.height / 2 },
      fromPoint: null,
      toPoint: null,
      rect: null,
      deltaX: 0,
      deltaY: 0,
      label: action,
      backendLabel: 'x11_xtest',
      nativeFallback: false,
      focusLocked: false,
      cursorRestored: false,
      ...event,
    },
  }
}
