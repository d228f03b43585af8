/*
 * Builds the raw record of a skill as a device would send it, with enum numbers and bigint
 * versions, so that tests can feed it to code that validates such answers.
 */
import { valueOf } from '@quillstead/agent-protocol/enum-words'
import { SkillOrigin as Origin } from '@quillstead/agent-protocol/local_runtime'
import type { SkillOrigin } from '@quillstead/skill-package/skill-contract'

const SKILL_ID = '3a4a6a4e-2c55-4b19-8d5f-6f2f1d9a0000'

/** What the device says of a skill. Those with different numbers are different skills. */
export function skillItem(
  name: string,
  { number = 1, origin = 'local', isOn = true, ...words }: SkillItemChanges = {},
): Readonly<Record<string, unknown>> {
  const isBuiltin = origin === 'builtin'
  // The number replaces the last four digits of the id: 12 gives an id that ends in 0012. More
  // than four digits would make the id too long. Texts that aren't given repeat the name.
  return {
    skillId: SKILL_ID.slice(0, -4) + String(number).padStart(4, '0'),
    skillRef: `${name}@1`,
    title: name,
    description: name,
    whenToUse: name,
    ...words,
    origin: valueOf(Origin, origin),
    trust: isBuiltin ? 1 : 4,
    version: 1n,
    ...(!isBuiltin && { pointerVersion: 1n }),
    saved: true,
    installed: isOn,
    enabled: isOn,
    mutable: !isBuiltin,
    requiredTools: [],
    optionalTools: [],
  }
}

export interface SkillItemChanges {
  number?: number
  origin?: SkillOrigin
  /** Installed and enabled. */
  isOn?: boolean
  title?: string
  description?: string
  whenToUse?: string
}
