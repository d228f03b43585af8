/*
 * Decides whether the message of a failure can be shown as it is. An empty message gives the
 * fallback at once, a 404 and network failures get texts of their own, and the rest must pass a
 * length limit and a list of technical patterns.
 */
import { messageOf, statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { isNetworkError, networkFailureMessage } from '../../shell/diagnostics/ui-error.ts'
import { translate } from '../../shell/text/translate.ts'

/** What a failure says, if that is meant for people, else the fallback. */
export function sanitizeCaseError(error: unknown, fallback: string): string {
  const message = messageOf(error)
  if (!message) return fallback
  if (statusOf(error) === 404) return translate('desktop.chat.caseReadonly.notFound')
  if (isNetworkError(error)) return networkFailureMessage(error)
  return message.length > MAX_LENGTH || TECHNICAL.some((pattern) => pattern.test(message)) ? fallback : message
}

/**
 * A message of exactly 140 characters still passes.
 */
const MAX_LENGTH = 140
const TECHNICAL = [
  /\b[A-Z_]{6,}\b/,
  /\b\d{1,3}(\.\d{1,3}){3}:\d+/,
  /\bat\s+[^\s(]+\s*\(/,
  /^<!doctype html/i,
  /<html[\s>]/i,
  /Error:\s/,
  /^\[object\s+\w+\]$/i,
]
