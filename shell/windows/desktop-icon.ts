/*
 * Looks up the application's icon file and hands its path to new windows and to the dock. Both
 * uses share one lookup that asks the disk on every call, so a missing icon leads to empty window
 * options and to a dock answer of false.
 */
import { statSync } from 'node:fs'
import type { HostApp } from '../host/desktop-host.ts'

export interface DesktopIconDependencies {
  app: Pick<HostApp, 'setDockIcon'>
  isMac: boolean
  /** Joins segments below the application's resources. */
  resourcePath(...segments: string[]): string
  iconResourcePath?: string
}

export interface DesktopIconController {
  /** Null when the application comes without an icon file. */
  resolveDesktopIconPath(): string | null
  desktopWindowIconOptions(): { icon?: string }
  /** Answers whether the dock shows the icon now. */
  applyDesktopDockIcon(): boolean
}

export function createQuillsteadDesktopIconController({
  app,
  isMac,
  resourcePath,
  iconResourcePath = 'resources/icons/icon.png',
}: DesktopIconDependencies): DesktopIconController {
  function resolveDesktopIconPath(): string | null {
    const iconPath = resourcePath(...iconResourcePath.split('/'))
    // A folder at this path counts as no icon too.
    return statSync(iconPath, { throwIfNoEntry: false })?.isFile() ? iconPath : null
  }

  return {
    resolveDesktopIconPath,
    desktopWindowIconOptions() {
      const icon = resolveDesktopIconPath()
      return icon ? { icon } : {}
    },
    applyDesktopDockIcon() {
      const icon = isMac ? resolveDesktopIconPath() : null
      // Off the Mac the icon is null, so setDockIcon isn't called.
      return icon !== null && app.setDockIcon(icon)
    },
  }
}
