/*
 * Turns a damage report into translated texts: a title, an outcome and up to three labelled lists
 * of facts. One helper builds each list, and an empty list drops its label too. Keys are put
 * together from the report's own values, so a new kind of damage or part needs matching
 * translations.
 */
import type { DamageReport } from '@quillstead/types/damage-reports'
import { interfaceLocale } from '../text/i18n.ts'
import { translate } from '../text/translate.ts'

export interface DamageTexts {
  title: string
  outcome: string
  /** What is missing, what is there, and what can be done: only what was seen. */
  facts: { label: string; texts: string[] }[]
}

const TEXTS = 'desktop.vnext.system.recovery'
const MAX_TITLES = 4

export function describeDamage(report: DamageReport): DamageTexts {
  const { of, extent } = report
  // These names also end the keys of the labels, and their order is the order of the result.
  const facts = { missing: missingOf(report), stillHere: stillHereAfter(report), whatToDo: remediesOf(report) }
  return {
    title: translate(`${TEXTS}.${of}.title`),
    outcome: translate(extent === 'all' ? `${TEXTS}.${of}.begunAnew` : `${TEXTS}.rest`),
    facts: Object.entries(facts)
      .filter(([, texts]) => texts.length > 0)
      .map(([name, texts]) => ({ label: translate(`${TEXTS}.${name as keyof typeof facts}`), texts })),
  }
}

function missingOf({ of, extent, conversations = [], parts = [] }: DamageReport): string[] {
  if (extent === 'all') return [translate(`${TEXTS}.${of}.all`)]
  const names = parts.map((part) => translate(`${TEXTS}.parts.${part}`))
  return [
    ...(conversations.length > 0 ? [messagesIn(conversations)] : []),
    ...(names.length > 0 ? [translate(`${TEXTS}.some`, { parts: listOf(names) })] : []),
  ]
}

/**
 * Six titles give four quoted ones and a count of 2; with four or fewer there is no count.
 */
function messagesIn(conversations: string[]): string {
  const named = conversations.slice(0, MAX_TITLES).map((title) => translate(`${TEXTS}.conversations.quoted`, { title }))
  const count = conversations.length - named.length
  if (count > 0) named.push(translate(`${TEXTS}.conversations.more`, { count }))
  return translate(`${TEXTS}.conversations.some`, { titles: listOf(named) })
}

const listOf = (names: string[]): string => new Intl.ListFormat(interfaceLocale.value).format(names)

/** Each recovery has seen its own data alone. */
function stillHereAfter({ of, extent }: DamageReport): string[] {
  return of === 'conversations' && extent === 'some' ? [translate(`${TEXTS}.conversations.stillHere`)] : []
}

function remediesOf({ of, extent, parts = [] }: DamageReport): string[] {
  if (of === 'conversations') return []
  // For models the advice is the same whether all or only some of the data is gone.
  if (extent === 'all' || of === 'models') return [translate(`${TEXTS}.${of}.whatToDo`)]
  // Partly damaged settings come with advice only if the workspaces are among the parts.
  if (of === 'settings' && !parts.includes('workspaces')) return []
  return [translate(`${TEXTS}.${of}.whatToDoForSome`)]
}
