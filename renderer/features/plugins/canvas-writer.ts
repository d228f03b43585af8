import { invokeDesktopCommand, isDesktopClient, requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { translate } from '../../shell/text/translate.ts'
import type { CanvasWriterInstallation, CanvasWriterStatus } from './records.ts'

/** Null in a plain browser, where there is no such service. */
export async function getCanvasWriterStatus(): Promise<CanvasWriterStatus | null> {
  if (!isDesktopClient()) return null
  const status = await invokeDesktopCommand<CanvasWriterStatus>('desktop_get_figma_canvas_writer_status')
  return requireCommandResult(status)
}

/** Puts the plug-in for Figma where the user can pick it there. */
export async function installCanvasWriterCompanion(): Promise<CanvasWriterInstallation> {
  if (!isDesktopClient()) {
    const fallback = 'Quillstead Canvas Writer Companion 只能从桌面端安装'
    throw new Error(translate('desktop.skillMarket.plugin.canvasWriter.desktopOnly', {}, fallback))
  }
  const installation = await invokeDesktopCommand<CanvasWriterInstallation>(
    'desktop_install_figma_canvas_writer_companion',
  )
  return requireCommandResult(installation)
}
