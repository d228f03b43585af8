import { shallowRef } from 'vue'
import { CATALOG_LOADERS } from '../../locales/desktop/load-catalog.ts'
import { createSentenceFinder } from '../../locales/known-sentences.ts'
import { DEFAULT_LOCALE } from '../../locales/locales.ts'
import { interfaceLocale } from './i18n.ts'
import { translateValue } from './translate.ts'

/**
 * What the agent's device says of a failure, in the user's language. It speaks English, for the model reads it too. Until
 * its sentences are there, which few pages need, the message stays as it is; whoever shows it follows.
 */
export function deviceFailureText(message: string): string {
  if (message === '' || interfaceLocale.value === DEFAULT_LOCALE) return message
  askForSentences()
  const known = find.value?.(message)
  if (!known) return message
  const { path, values } = known
  const { reason } = values
  const told = reason === undefined ? values : { ...values, reason: deviceFailureText(reason) }
  return translateValue('desktop.deviceFailures', path, told, message)
}

const find = shallowRef<ReturnType<typeof createSentenceFinder>>()
let isAsked = false

/** Once: whatever is shown would ask again each time that it is drawn. */
function askForSentences(): void {
  if (isAsked) return
  isAsked = true
  CATALOG_LOADERS[DEFAULT_LOCALE]()
    .then(({ default: english }) => (find.value = createSentenceFinder(english.desktop.deviceFailures)))
    .catch((error: unknown) => reportError(error))
}
