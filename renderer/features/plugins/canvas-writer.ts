import type { CanvasWriterInstallation, CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import { askDesktop, isDesktopClient } from '../../shell/bridge/desktop-bridge.ts'
import { codeOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'

/** Null in a plain browser, where there is no such service. */
export async function getCanvasWriterStatus(): Promise<CanvasWriterStatus | null> {
  if (!isDesktopClient()) return null
  return askDesktop('desktop_get_figma_canvas_writer_status')
}

/** Puts the plug-in for Figma where the user can pick it there. */
export async function installCanvasWriterCompanion(): Promise<CanvasWriterInstallation> {
  if (!isDesktopClient()) {
    const fallback = 'Quillstead Canvas Writer Companion 只能从桌面端安装'
    throw new Error(translate('desktop.skillMarket.plugin.canvasWriter.desktopOnly', {}, fallback))
  }
  try {
    return await askDesktop('desktop_install_figma_canvas_writer_companion')
  } catch (error) {
    throw codeOf(error) === 'CAPABILITY_UNAVAILABLE' ? canvasWriterMissing(error) : error
  }
}

/** Not every version of the application can draw in Figma. */
export function canvasWriterMissing(cause?: unknown): Error {
  const fallback = '此版本不包含画布写入服务。可以选择“Figma 桌面端读取”来读取设计稿。'
  return new Error(translate('desktop.skillMarket.plugin.canvasWriter.missing', {}, fallback), { cause })
}
