import { computed, type ComputedRef, type Ref } from 'vue'
import { appI18n } from '../../shell/text/i18n.ts'
import { DISPLAY_LOCALES, normalizeLocale, type DisplayLocale } from '../locales.ts'
import { formatByteSize, formatLocaleNumber } from '../number-format.ts'
import ar from './ar.json'
import de from './de-DE.json'
import english from './en-US.json'
import es from './es-ES.json'
import fr from './fr-FR.json'
import hi from './hi-IN.json'
import id from './id-ID.json'
import ja from './ja-JP.json'
import ko from './ko-KR.json'
import { mergeLocaleCatalogs } from './merge-catalogs.ts'
import pt from './pt-BR.json'
import ru from './ru-RU.json'
import chinese from './zh-CN.json'

/** What the personal agent's screens say in one language. */
export type PersonalAgentCatalog = typeof english

/** A problem that such a screen tells the user. */
export interface PersonalAgentIssue {
  code: string
  /** Names what the problem is about, for the codes that need it. */
  params?: Partial<Record<string, string>>
}

const others = mergeLocaleCatalogs(english, {
  'ja-JP': ja,
  ar,
  'es-ES': es,
  'pt-BR': pt,
  'fr-FR': fr,
  'de-DE': de,
  'ko-KR': ko,
  'hi-IN': hi,
  'id-ID': id,
  'ru-RU': ru,
}) as Record<Exclude<DisplayLocale, 'en-US' | 'zh-CN'>, PersonalAgentCatalog>

/** Where a language has no text yet, English stands in. */
export const PERSONAL_AGENT_CATALOGS: Readonly<Record<DisplayLocale, PersonalAgentCatalog>> = {
  'en-US': english,
  'zh-CN': chinese,
  ...others,
}

/** Only for the exact tag. */
export function getPersonalAgentCatalog(tag: string): PersonalAgentCatalog | undefined {
  const locale = DISPLAY_LOCALES.find((known) => known === tag)
  return locale && PERSONAL_AGENT_CATALOGS[locale]
}

/** Nothing for a code, or for what it names, that has no text. */
export function resolvePersonalAgentIssueText(
  issue: PersonalAgentIssue | null | undefined,
  catalog: PersonalAgentCatalog,
): string | undefined {
  if (!issue) return ''
  const { code, params } = issue
  const [group, key] =
    code === 'operation_unavailable'
      ? [catalog.operations, params?.operation]
      : code === 'scope_mismatch'
        ? [catalog.resources, params?.resource]
        : code === 'capability_unavailable'
          ? [catalog.capabilities, params?.capability]
          : [catalog.issues, code]
  return Object.entries(group).find(([name]) => name === key)?.[1]
}

export interface PersonalAgentCopy {
  /** Everything in the language of the interface. */
  copy: ComputedRef<PersonalAgentCatalog>
  locale: Ref<string>
  number(value: number): string
  fileSize(bytes: number): string
  /** A text of the interface by its key, filled in. */
  ui(key: string, params?: Record<string, unknown>): string
  issueText(issue: PersonalAgentIssue | null | undefined): string | undefined
}

export function usePersonalAgentCopy(): PersonalAgentCopy {
  const { locale, t } = appI18n.global
  const copy = computed(() => PERSONAL_AGENT_CATALOGS[normalizeLocale(locale.value)])
  return {
    copy,
    locale,
    number: (value) => formatLocaleNumber(value, locale.value),
    fileSize: (bytes) => formatByteSize(bytes, locale.value),
    ui: (key, params = {}) => t(`personalAgent.ui.${key}`, params),
    issueText: (issue) => resolvePersonalAgentIssueText(issue, copy.value),
  }
}

/** From now on `translate` finds these texts below "personalAgent" too. */
export function installPersonalAgentMessages(): void {
  for (const locale of DISPLAY_LOCALES) {
    appI18n.global.mergeLocaleMessage(locale, { personalAgent: PERSONAL_AGENT_CATALOGS[locale] })
  }
}
