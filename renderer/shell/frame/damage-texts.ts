import type { DamageReport } from '@quillstead/types/damage-reports'
import { interfaceLocale } from '../text/i18n.ts'
import { translate } from '../text/translate.ts'

export interface DamageTexts {
  title: string
  outcome: string
  /** What is missing, what is there, and what can be done. */
  facts: { label: string; text: string }[]
}

const TEXTS = 'desktop.vnext.system.recovery'
const MAX_TITLES = 4

/** One of several doesn't say what is still there, since it knows nothing of the others. */
export function describeDamage(report: DamageReport, isOneOfSeveral = false): DamageTexts {
  const { of, extent } = report
  const isAllLost = extent === 'all'
  const remedy = remedyOf(report)
  return {
    title: translate(`${TEXTS}.${of}.title`),
    outcome: translate(isAllLost ? `${TEXTS}.${of}.begunAnew` : `${TEXTS}.rest`),
    facts: [
      { label: translate(`${TEXTS}.missing`), text: missingOf(report) },
      ...(isOneOfSeveral ? [] : [{ label: translate(`${TEXTS}.stillHere`), text: stillHereAfter(report) }]),
      ...(remedy ? [{ label: translate(`${TEXTS}.whatToDo`), text: remedy }] : []),
    ],
  }
}

function stillHereAfter({ of, extent }: DamageReport): string {
  const isWithoutAny = of === 'conversations' && extent === 'all'
  return translate(isWithoutAny ? `${TEXTS}.conversations.stillHereWithoutAny` : `${TEXTS}.${of}.stillHere`)
}

function missingOf({ of, extent, conversations = [] }: DamageReport): string {
  if (extent === 'all' || of === 'models') return translate(`${TEXTS}.${of}.all`)
  if (of !== 'conversations') return translate(`${TEXTS}.${of}.some`)
  if (conversations.length === 0) return translate(`${TEXTS}.conversations.others`)
  const named = conversations.slice(0, MAX_TITLES).map((title) => translate(`${TEXTS}.conversations.quoted`, { title }))
  const count = conversations.length - named.length
  if (count > 0) named.push(translate(`${TEXTS}.conversations.more`, { count }))
  const titles = new Intl.ListFormat(interfaceLocale.value).format(named)
  return translate(`${TEXTS}.conversations.some`, { titles })
}

function remedyOf({ of, extent }: DamageReport): string | null {
  if (of === 'conversations') return null
  return translate(extent === 'all' || of === 'models' ? `${TEXTS}.${of}.whatToDo` : `${TEXTS}.${of}.whatToDoForSome`)
}
