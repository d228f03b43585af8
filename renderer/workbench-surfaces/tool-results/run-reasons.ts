import { PROVIDER_SAYS, RUN_REASONS } from '@quillstead/types/run-reasons'
import { deviceFailureText } from '../../shell/text/device-failures.ts'
import { translate } from '../../shell/text/translate.ts'

const TEXTS = 'desktop.vnext.conversation.timeline.runReasons'

/**
 * Why the agent can't go on, or a step of it has failed, in the user's language. What a provider has said itself stays
 * in its own words.
 */
export function runReasonText(message: string): string {
  const [reason = '', ...said] = message.split(PROVIDER_SAYS)
  const known = SENTENCES.find(({ pattern }) => pattern.test(reason))
  if (!known) return deviceFailureText(message)
  const text = translate(`${TEXTS}.${known.key}`, known.pattern.exec(reason)!.groups)
  return said.length > 0 ? translate(`${TEXTS}.withWords`, { reason: text, words: said.join(PROVIDER_SAYS) }) : text
}

const SENTENCES = Object.entries(RUN_REASONS).map(([key, sentence]) => {
  const pattern = sentence.replaceAll('.', String.raw`\.`).replaceAll(/\{(\w+)\}/g, '(?<$1>[^]*)')
  return { key: key as keyof typeof RUN_REASONS, pattern: new RegExp(`^${pattern}$`) }
})
