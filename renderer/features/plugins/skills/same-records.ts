import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import type { RuntimeSkillItem, SkillResourceDescriptor } from '@quillstead/skill-package/skill-contract'

/** An answer has to repeat what the page knows already, or it is about something else by now. */

export function requireSameSkill(answered: RuntimeSkillItem, known: RuntimeSkillItem): void {
  if (!isSameRecord(answered, known)) invalid('Skill item.capture')
}

export function requireSameResource(answered: SkillResourceDescriptor, known: SkillResourceDescriptor): void {
  if (!isSameRecord(answered, known)) invalid('Skill resource.capture')
}

/** Of records that were built field by field in the same order. */
export function isSameRecord(one: object, other: object): boolean {
  return JSON.stringify(one) === JSON.stringify(other)
}
