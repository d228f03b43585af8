import { PROVIDER_SAYS, RUN_REASONS } from '@quillstead/types/run-reasons'
import { translate } from '../../shell/text/translate.ts'

const TEXTS = 'desktop.vnext.conversation.timeline.runReasons'

/** Why the agent can't go on, in the user's language. What a provider has said itself stays in its own words. */
export function runReasonText(message: string): string {
  const [reason = '', ...said] = message.split(PROVIDER_SAYS)
  const [tokens = ''] = /\d[\d,]*(?= tokens )/.exec(reason) ?? []
  const key = KEYS.get(tokens ? reason.replace(tokens, '{tokens}') : reason)
  if (!key) return message
  const text = translate(`${TEXTS}.${key}`, { tokens })
  return said.length > 0 ? translate(`${TEXTS}.withWords`, { reason: text, words: said.join(PROVIDER_SAYS) }) : text
}

const KEYS = new Map<string, keyof typeof RUN_REASONS>(
  Object.entries(RUN_REASONS).map(([key, sentence]) => [sentence, key as keyof typeof RUN_REASONS]),
)
