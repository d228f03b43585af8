import type { IconName } from './icons.ts'

/**
 * How something is: reached, not begun, switched off, under way, in need of the user, or failed. Those without an icon
 * have a ring.
 */
export const STATE_MARKS = {
  reached: 'check',
  open: undefined,
  off: 'minus',
  running: undefined,
  attention: 'warning',
  failed: 'alert',
} as const satisfies Record<string, IconName | undefined>

export type StateMark = keyof typeof STATE_MARKS
