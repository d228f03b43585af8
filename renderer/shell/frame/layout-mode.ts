import type { SidebarMode } from '../state/app-preferences.ts'

/** How the frame makes use of a window of some width. */
export interface DesktopShellLayoutMode {
  width: 'wide' | 'medium' | 'narrow' | 'compact'
  navigation: 'expanded' | 'rail'
  /** Whether what opens beside the screen has a place of its own there, or lies over it. */
  surface: 'docked' | 'overlay'
  /** In pixels. */
  surfaceMaxWidth: number
}

/** Only in a wide window does the user's choice for the navigation count. */
export function resolveDesktopShellLayoutMode(width: number, sidebar: SidebarMode): DesktopShellLayoutMode {
  if (width >= 1360) {
    const navigation = sidebar === 'compact' ? 'rail' : 'expanded'
    return { width: 'wide', navigation, surface: 'docked', surfaceMaxWidth: 400 }
  }
  if (width >= 1120) return { width: 'medium', navigation: 'rail', surface: 'docked', surfaceMaxWidth: 340 }
  if (width >= 1040) return { width: 'narrow', navigation: 'rail', surface: 'overlay', surfaceMaxWidth: 380 }
  const surfaceMaxWidth = Math.min(Math.max(width - 80, 280), 380)
  return { width: 'compact', navigation: 'rail', surface: 'overlay', surfaceMaxWidth }
}
