/*
 * Puts what is known of a server into marks and into the user's language. Texts from the record
 * are handed to the translation along with the key, and failures are explained from the most
 * specific reason to the most general.
 */
import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type { StateMark } from '../../../shell/kit/state-marks.ts'
import type { McpServerRecord } from '../../plugins/index.ts'
import type { ServerHealth, ServerStatus } from './server-health.ts'

/**
 * `Record` demands a mark for each status, so a new one doesn't compile until it has its own.
 */
export const STATUS_MARKS: Record<ServerStatus, StateMark> = {
  connected: 'reached',
  disabled: 'off',
  available: 'open',
  attention: 'attention',
}
export const HEALTH_MARKS: Record<ServerHealth, StateMark> = {
  ready: 'reached',
  connectedEmpty: 'reached',
  connecting: 'running',
  awaitingAuth: 'open',
  notReady: 'open',
  notConnected: 'open',
  failed: 'failed',
}

// What records say in English, in the user's language.

export function sourceOf({ origin, source }: McpServerRecord): string {
  // Only for the user's own servers is the source translated. Others show it as the record has it.
  return origin === 'custom' ? translate('desktop.skillMarket.mcp.sourceCustom', {}, source) : source
}

export function descriptionOf({ origin, description }: McpServerRecord): string {
  if (origin === 'custom') return translate('desktop.skillMarket.mcp.description.custom', {}, description)
  return translate('desktop.skillMarket.mcp.description.managed', {}, description)
}

/** Why the server can't be used, and what helps. */
export function lastErrorOf({ lastErrorCode, lastError }: McpServerRecord): string {
  return translateValue('desktop.skillMarket.mcp.failure', lastErrorCode, {}, lastError)
}

/** Why something that was asked of a server has failed. */
export function describeServerFailure(error: unknown): string {
  // Fits failures shaped like `{ details: { reason: 'server_moved' } }`.
  const reason = memberOf(memberOf(error, 'details'), 'reason')
  // A reason that isn't a string gives `false`, and the code of the failure decides.
  const refusal = typeof reason === 'string' && translateValue('desktop.skillMarket.mcp.failure', reason, {}, '')
  if (refusal) return refusal
  // Comes after the reason, so a conflict with a known reason gets the more exact text.
  if (codeOf(error) === 'RUNTIME_CONFLICT') return translate('desktop.skillMarket.mcp.access.conflict')
  if (codeOf(error) === 'RESOURCE_NOT_FOUND') return translate('desktop.skillMarket.mcp.access.removed')
  return describeError(error, translate('desktop.skillMarket.operationFailed'))
}
