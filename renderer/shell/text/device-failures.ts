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
  if (!find.value) loadDeviceFailures().catch((error: unknown) => reportError(error))
  const known = find.value?.(message)
  if (!known) return message
  const { path, values } = known
  const { reason } = values
  const told = reason === undefined ? values : { ...values, reason: deviceFailureText(reason) }
  return translateValue('desktop.deviceFailures', path, told, message)
}

/** From then on the device's sentences are known. */
export async function loadDeviceFailures(): Promise<void> {
  loading ??= CATALOG_LOADERS[DEFAULT_LOCALE]().then(({ default: english }) => {
    find.value = createSentenceFinder(english.desktop.deviceFailures)
  })
  await loading
}

const find = shallowRef<ReturnType<typeof createSentenceFinder>>()
let loading: Promise<void> | undefined
