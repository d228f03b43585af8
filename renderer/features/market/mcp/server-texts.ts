import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type { McpServerRecord } from '../../plugins/index.ts'

/** What records say in English, in the user's language. */

export function sourceOf({ origin, source }: McpServerRecord): string {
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
  const reason = memberOf(memberOf(error, 'details'), 'reason')
  const refusal = typeof reason === 'string' && translateValue('desktop.skillMarket.mcp.failure', reason, {}, '')
  if (refusal) return refusal
  if (codeOf(error) === 'RUNTIME_CONFLICT') return translate('desktop.skillMarket.mcp.access.conflict')
  if (codeOf(error) === 'RESOURCE_NOT_FOUND') return translate('desktop.skillMarket.mcp.access.removed')
  return describeError(error, translate('desktop.skillMarket.operationFailed'))
}
