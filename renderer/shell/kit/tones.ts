import type { IconName } from './icons.ts'

/** What a message is about. It decides its glyph and how urgently it is read out. */
export type Tone = 'info' | 'success' | 'warning' | 'error'

export const TONE_ICONS: Record<Tone, IconName> = {
  info: 'info',
  success: 'check',
  warning: 'warning',
  error: 'alert',
}

export interface Announcement {
  role: 'alert' | 'status'
  'aria-live': 'assertive' | 'polite'
}

export function announcement(urgent: boolean): Announcement {
  return urgent ? { role: 'alert', 'aria-live': 'assertive' } : { role: 'status', 'aria-live': 'polite' }
}
