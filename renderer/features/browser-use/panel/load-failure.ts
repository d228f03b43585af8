import type { BrowserUseSession } from '@quillstead/types/device-surfaces'
import { memberOf, messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'

const ENGINE_REASON = /\bERR_[A-Z\d_]+/
const NETWORK_WORDS = /network|fetch|connection|timeout|closed/i

/** Why a page or a command failed, as the user should read it. */
export function browserFailureText(failure: unknown): string {
  const message = messageOf(failure)
  const reason = ENGINE_REASON.exec(message)?.[0]
  if (reason === 'ERR_BLOCKED_BY_CLIENT') return translate('desktop.browser.panel.ledInside')
  if (reason) return translate('desktop.browser.panel.loadFailedWithReason', { reason })
  return message && !NETWORK_WORDS.test(message) ? message : translate('desktop.browser.panel.loadFailed')
}

/** A reply may tell of a failure where a session should be: that is thrown. */
export function sessionIn(reply: BrowserUseSession): BrowserUseSession {
  const failure = memberOf(reply, 'error')
  if (failure) throw new Error(messageOf(failure) || String(memberOf(failure, 'code') ?? ''), { cause: failure })
  return reply
}
