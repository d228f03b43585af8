/*
 * Turns the application's menu template into numbered entries, shows them in a panel over a page,
 * and runs the action whose number comes back. Setting a template only stores it; toggling a
 * window's menu draws it afresh, so a change shows at the next opening. One open panel is shared
 * by all windows, so opening the menu in one closes it in another.
 */
import type { MenuItem } from '../../../shell/host/desktop-host.ts'
import type { MenuEntry } from '../in-page/wire.ts'
import type { OpenPanel } from '../pages/panels.ts'
import type { Window } from '../windows/window.ts'
import { MENU_ROLES, type MenuRole } from './menu-roles.ts'

export interface ApplicationMenu {
  set(template: MenuItem[]): void
  /** Or takes it away again. */
  toggle(window: Window): void
}

export interface ApplicationMenuDependencies {
  name(): string
  quit(): void
  about(window: Window): void
}

/** The engine's windows have no menu bar: the menu is drawn over the page when it is asked for. */
export function createApplicationMenu({ name, quit, about }: ApplicationMenuDependencies): ApplicationMenu {
  let template: MenuItem[] = []
  let open: { window: Window; panel: OpenPanel } | null = null

  function close(): void {
    open?.panel.close()
    open = null
  }

  // Functions stay on this side, and entries carry only their index in `actions`. Submenus push
  // into the same array, so the numbers stay unique through the whole tree.
  function draw(items: MenuItem[], actions: ((window: Window) => void)[]): MenuEntry[] {
    const entries: MenuEntry[] = []
    for (const item of items) {
      if (item.separator) {
        entries.push({ label: '' })
        continue
      }
      const role = item.role ? MENU_ROLES[item.role] : undefined
      const label = item.label ?? role?.label.replace('?', name())
      if (!label) continue
      if (item.submenu) {
        entries.push({ label, entries: draw(item.submenu, actions) })
      } else {
        entries.push({ label, keys: role?.keys, action: actions.length })
        actions.push(item.click ? () => item.click?.() : (window) => runRole(role, window))
      }
    }
    return withoutLooseSeparators(entries)
  }

  function runRole(role: MenuRole | undefined, window: Window): void {
    role?.run({ page: window.page, window, quit, about: () => about(window) })
  }

  return {
    set: (items) => void (template = items),
    toggle(window) {
      // Read before close() clears `open`; otherwise a second toggle would open the menu again
      // instead of closing it.
      const wasOpen = open?.window === window
      close()
      const actions: ((window: Window) => void)[] = []
      const entries = draw(template, actions)
      if (wasOpen || entries.length === 0) return
      const panel = window.page.openPanel({ kind: 'menu', entries }, (answer) => {
        close()
        if ('action' in answer) actions[answer.action]?.(window)
      })
      open = { window, panel }
    },
  }
}

/** Left over where items have no place here. */
function withoutLooseSeparators(entries: MenuEntry[]): MenuEntry[] {
  // Of File, '', '', Edit the second blank goes, since a blank stands before it; leading and
  // trailing blanks go too.
  return entries.filter(({ label }, index) => {
    return label || (entries[index - 1]?.label && entries.slice(index).some((next) => next.label))
  })
}
