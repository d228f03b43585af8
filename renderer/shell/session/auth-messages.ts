import { memberOf } from '../diagnostics/thrown-values.ts'
import { translate } from '../text/translate.ts'

/** What the user reads about a refusal: the most telling text that the reply offers. */
export function authErrorMessage(reply: unknown, fallback: string): string {
  const primary = messageIn(memberOf(reply, 'detail')) ?? messageIn(memberOf(reply, 'message'))
  const errors = memberOf(memberOf(memberOf(reply, 'data'), 'details'), 'errors')
  const firstValidation = Array.isArray(errors) ? messageIn(memberOf(errors[0], 'msg')) : undefined
  const isTelling = primary !== undefined && !GENERIC_TEXTS.includes(primary)
  const chosen = isTelling ? primary : (firstValidation ?? primary ?? fallback)
  return sanitizeAuthMessage(chosen, fallback)
}

/** Spares the user what mail servers say to one another. */
export function sanitizeAuthMessage(text: unknown, fallback: string): string {
  const message = messageIn(text) ?? fallback
  return MAIL_FAILURE.test(message)
    ? translate(
        'dashboard.errors.authEmailDelivery',
        {},
        'The verification email could not be sent. Check the address or try again later.',
      )
    : message
}

const GENERIC_TEXTS = ['请求参数验证失败', '数据验证失败']
const MAIL_FAILURE =
  /external service|aws ses|ses smtp|message rejected|email address is not verified|smtp|ap-southeast|554/i

/** A text, or the one in a record. */
function messageIn(value: unknown): string | undefined {
  if (typeof value === 'string') return value.trim() || undefined
  if (typeof value !== 'object' || value === null) return undefined
  return messageIn(memberOf(value, 'message')) ?? messageIn(memberOf(value, 'detail'))
}
