import { resolveLocaleFormat } from '../../locales/locales.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'

/** For example "14:32". */
export function describeClock(time: Date): string {
  const { numberLocale } = resolveLocaleFormat(interfaceLocale.value)
  return new Intl.DateTimeFormat(numberLocale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }).format(time)
}
