import type { HostApp, MenuItem } from '../host/desktop-host.ts'

export interface ApplicationMenuOptions {
  appName?: string
  isMac: boolean
  openNewWindow(): void
  exportDiagnostics(): void
}

export function installQuillsteadApplicationMenu(app: Pick<HostApp, 'setMenu'>, options: ApplicationMenuOptions): void {
  app.setMenu(buildQuillsteadApplicationMenuTemplate(options))
}

export function buildQuillsteadApplicationMenuTemplate({
  appName = 'Quillstead',
  isMac,
  openNewWindow,
  exportDiagnostics,
}: ApplicationMenuOptions): MenuItem[] {
  const menus: MenuItem[] = [
    {
      label: 'File',
      submenu: [{ label: 'New Window', click: openNewWindow }, SEPARATOR, ...roles(isMac ? 'close' : 'quit')],
    },
    {
      label: 'Edit',
      submenu: [...roles('undo', 'redo'), SEPARATOR, ...roles('cut', 'copy', 'paste', 'delete', 'selectAll')],
    },
    {
      label: 'View',
      submenu: [
        ...roles('reload', 'forceReload', 'toggleDevTools'),
        SEPARATOR,
        ...roles('resetZoom', 'zoomIn', 'zoomOut'),
        SEPARATOR,
        ...roles('togglefullscreen'),
      ],
    },
    {
      label: 'Window',
      submenu: [...roles('minimize', 'zoom'), ...(isMac ? [SEPARATOR, ...roles('front')] : [])],
    },
  ]
  if (isMac) {
    menus.unshift({
      label: appName,
      submenu: [
        ...roles('about'),
        SEPARATOR,
        ...roles('services'),
        SEPARATOR,
        ...roles('hide', 'hideOthers', 'unhide'),
        SEPARATOR,
        ...roles('quit'),
      ],
    })
  }
  menus.push({ role: 'help', submenu: [{ label: 'Export Diagnostic Logs…', click: exportDiagnostics }] })
  return menus
}

const SEPARATOR: MenuItem = { separator: true }

/** The host's standard items, with its labels and keys. */
function roles(...names: string[]): MenuItem[] {
  return names.map((role) => ({ role }))
}
