/*
 * Gives each role name a label, the keys to print beside it and an action on the page or window
 * passed in. The table keeps no state: editing, reloading and zooming go to the page's commands,
 * window states to the window, quitting and the about box to callbacks. Looking up a name may
 * yield undefined, which the type makes callers handle.
 */
import type { Page } from '../pages/page.ts'
import type { Window } from '../windows/window.ts'

export interface MenuRole {
  /** A question mark stands for the application's name. */
  label: string
  /** As it is printed; the engine itself listens for these keys. */
  keys?: string
  run(target: { page: Page; window: Window; quit(): void; about(): void }): void
}

/**
 * Must stand above the table, whose edit() calls read it while the module loads; a const further
 * down would throw there.
 */
const COMMAND = process.platform === 'darwin' ? '⌘' : 'Ctrl+'

/** The standard items of an application menu. Those that only a macOS menu bar can serve stand in no menu here. */
export const MENU_ROLES: Record<string, MenuRole | undefined> = {
  about: { label: 'About ?', run: ({ about }) => about() },
  quit: { label: 'Quit', run: ({ quit }) => quit() },
  close: { label: 'Close Window', keys: `${COMMAND}W`, run: ({ page }) => page.commands.close() },

  undo: edit('Undo', 'undo', 'Z'),
  redo: edit('Redo', 'redo', process.platform === 'win32' ? 'Y' : 'Shift+Z'),
  cut: edit('Cut', 'cut', 'X'),
  copy: edit('Copy', 'copy', 'C'),
  paste: edit('Paste', 'paste', 'V'),
  delete: edit('Delete', 'delete'),
  selectAll: edit('Select All', 'selectAll', 'A'),

  reload: { label: 'Reload', keys: `${COMMAND}R`, run: ({ page }) => page.commands.reload(false) },
  forceReload: { label: 'Force Reload', keys: `${COMMAND}Shift+R`, run: ({ page }) => page.commands.reload(true) },
  toggleDevTools: { label: 'Toggle Developer Tools', run: ({ page }) => page.commands.toggleDevTools() },
  resetZoom: { label: 'Actual Size', keys: `${COMMAND}0`, run: ({ page }) => page.commands.zoom('0') },
  zoomIn: { label: 'Zoom In', keys: `${COMMAND}Plus`, run: ({ page }) => page.commands.zoom('+') },
  zoomOut: { label: 'Zoom Out', keys: `${COMMAND}-`, run: ({ page }) => page.commands.zoom('-') },
  togglefullscreen: { label: 'Toggle Full Screen', keys: 'F11', run: ({ window }) => window.toggle('fullscreen') },

  minimize: { label: 'Minimize', run: ({ window }) => window.toggle('minimized') },
  zoom: { label: 'Zoom', run: ({ window }) => window.toggle('maximized') },
  help: { label: 'Help', run() {} },
}

function edit(label: string, command: string, key?: string): MenuRole {
  // Without a key, as for Delete, `keys` stays undefined; with 'Z' it is ⌘Z on macOS and Ctrl+Z
  // elsewhere.
  return { label, keys: key && `${COMMAND}${key}`, run: ({ page }) => page.commands.edit(command) }
}
