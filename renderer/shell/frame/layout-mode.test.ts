/*
 * Checks the layout on both sides of each width limit, and that the user's choice counts only when
 * wide.
 */
import { expect, test } from 'vitest'
import type { SidebarMode } from '../state/app-preferences.ts'
import { resolveDesktopShellLayoutMode } from './layout-mode.ts'

// In compact windows the last number is the width less 80, kept within 280 and 380: 400 gives 320,
// 300 gives 280.
test.each<[number, SidebarMode, string]>([
  [1360, 'auto', 'wide expanded docked 400'],
  [1500, 'compact', 'wide rail docked 400'],
  [1359, 'expanded', 'medium rail docked 340'],
  [1120, 'auto', 'medium rail docked 340'],
  [1119, 'auto', 'narrow rail overlay 380'],
  [1040, 'auto', 'narrow rail overlay 380'],
  [1039, 'expanded', 'compact rail overlay 380'],
  [400, 'auto', 'compact rail overlay 320'],
  [300, 'auto', 'compact rail overlay 280'],
])('%i pixels with the navigation on "%s" are %s', (width, sidebar, expected) => {
  const mode = resolveDesktopShellLayoutMode(width, sidebar)
  expect(Object.values(mode).join(' ')).toBe(expected)
})
