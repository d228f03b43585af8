import { formatLocaleList } from '../../locales/number-format.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { translate } from '../../shell/text/translate.ts'
import type { LeftOut } from './word-blocks.ts'

/** Says what of a document can't be shown. Empty when everything shows. */
export function wordLeftOut(parts: readonly (LeftOut | 'wholeDiagrams')[]): string {
  if (parts.length === 0) return ''
  const names = parts.map((part) => translate(`desktop.shared.artifacts.parser.leftOutParts.${part}`))
  return translate('desktop.shared.artifacts.parser.leftOut', { parts: formatLocaleList(names, interfaceLocale.value) })
}
