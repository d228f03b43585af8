import { inBothForms, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type {
  ComputerUseDisplayTarget,
  ComputerUseTargets,
  ComputerUseWindowTarget,
} from '@quillstead/types/computer-use'
import type { CaptureSource } from '../host/desktop-host.ts'
import type { ComputerUseDisplayInfo } from './display-information.ts'

/** What the host alone knows of the windows. */
export function windowsOfSources(sources: readonly CaptureSource[]): Fields[] {
  return sources
    .filter(({ id }) => id.startsWith('window:'))
    .map(({ id, name }) =>
      inBothForms({
        id,
        appName: name,
        title: name,
        bundleId: null,
        processId: null,
        monitorId: null,
        x: 0,
        y: 0,
        width: 0,
        height: 0,
        isMinimized: false,
        isMaximized: false,
        isFocused: false,
      }),
    )
}

/** Each application once. Their "process ids" are their places in this list. */
export function appsOfWindows(windows: readonly Fields[]): Fields[] {
  const names = new Set(windows.map(({ appName }) => appName).filter(Boolean))
  return [...names].map((appName, processId) =>
    inBothForms({
      appName,
      bundleId: null,
      processId,
      isFrontmost: false,
      isHidden: false,
      activationPolicy: null,
    }),
  )
}

export function captureTargets(
  displays: readonly ComputerUseDisplayInfo[],
  windows: readonly Fields[],
  generatedAt: string,
): ComputerUseTargets {
  return inBothForms({
    generatedAt,
    desktopTargetId: 'desktop',
    displays: displays.map(displayTarget),
    windows: windows.map(windowTarget),
    apps: [],
    cdpEndpoints: [],
  })
}

function displayTarget(display: ComputerUseDisplayInfo): ComputerUseDisplayTarget {
  const { id, name, x, y, width, height, isPrimary, isBuiltin, scaleFactor } = display
  const scale = scaleFactor > 0 ? scaleFactor : 1
  const rect = { x, y, width: width / scale, height: height / scale }
  const target = {
    targetId: `display:${id}`,
    kind: 'display' as const,
    displayId: id,
    name,
    isPrimary,
    isBuiltin,
    scaleFactor,
  }
  return { ...display, ...inBothForms({ ...target, rect }) }
}

function windowTarget(window: Fields): ComputerUseWindowTarget {
  const { id, appName, title } = window as { id: string; appName: string; title: string }
  const { bundleId, processId, monitorId, x, y, width, height } = window
  const { isFocused, isMinimized, isMaximized } = window
  return inBothForms({
    targetId: `window:${id}`,
    kind: 'window' as const,
    windowId: id,
    appName,
    bundleId,
    processId,
    windowTitle: title,
    monitorId,
    isFocused,
    isMinimized,
    isMaximized,
    rect: { x, y, width, height },
  })
}
