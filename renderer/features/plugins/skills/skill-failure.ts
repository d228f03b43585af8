import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translateValue } from '../../../shell/text/translate.ts'

/** Why something about a skill has failed, in words for the user. */
export function describeSkillFailure(error: unknown, fallback: string): string {
  const reason = memberOf(memberOf(error, 'details'), 'reason')
  const refusal =
    typeof reason === 'string' && translateValue('desktop.skillMarket.refusedSkill', reason, undefined, '')
  if (refusal) return refusal
  // Which field of an answer was wrong is for the log.
  return codeOf(error) === 'AGENT_RUNTIME_PRODUCT_PROTOCOL_INVALID' ? fallback : describeError(error, fallback)
}
