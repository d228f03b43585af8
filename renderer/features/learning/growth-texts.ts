import { timeFormat } from '../../shell/text/time-text.ts'
import { type MessageKey, type TextParams, translate } from '../../shell/text/translate.ts'

type KeyBelow<Key> = Key extends `desktop.vnext.learning.growth.${infer Rest}` ? Rest : never
export type GrowthText = KeyBelow<MessageKey>

/** The texts of the growth page, by the end of their key. */
export function growthText(key: GrowthText, params?: TextParams): string {
  return translate(`desktop.vnext.learning.growth.${key}`, params)
}

type PulseKeyBelow<Key> = Key extends `desktop.vnext.conversation.landing.pulse.${infer Rest}` ? Rest : never

/** And those of the card where a new conversation begins. */
export function pulseText(key: PulseKeyBelow<MessageKey>, params?: TextParams): string {
  return translate(`desktop.vnext.conversation.landing.pulse.${key}`, params)
}

const FORMATS = {
  clock: { hour: 'numeric', minute: '2-digit' },
  day: { month: 'short', day: 'numeric' },
  weekday: { weekday: 'narrow' },
  moment: { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' },
} as const satisfies Record<string, Intl.DateTimeFormatOptions>

/** On the user's clock and in the language of the page, for example "Mar 10, 3:10 PM". */
export function formatGrowthTime(time: string, format: keyof typeof FORMATS = 'moment'): string {
  return timeFormat(FORMATS[format]).format(new Date(time))
}
