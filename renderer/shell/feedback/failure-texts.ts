import { configureFailureWords } from '../diagnostics/failure-words.ts'
import { interfaceLocale } from '../text/i18n.ts'
import { translate } from '../text/translate.ts'

/** From now on failures are worded in the language of the interface. */
export function installFailureTexts(): void {
  configureFailureWords((name) => (interfaceLocale.value === 'zh-CN' ? undefined : translate(`errors.failure.${name}`)))
}
