import { readFile } from 'node:fs/promises'
import { SkillOrigin, SkillTrust } from '@quillstead/agent-protocol/local_runtime'
import { INSTRUCTIONS_PATH } from '@quillstead/skill-package/skill-contract'
import type { SkillImport } from './skill-import.ts'
import { describeFiles, payloadDigest } from './skill-resources.ts'
import type { SkillStore } from './skill-store.ts'

/** A skill that comes with the application: always on, and nobody changes it. */
export interface BuiltInSkill {
  key: string
  title: string
  description: string
  whenToUse: string
  /** Its SKILL.md. Another text is the next version. */
  file: string
}

/** Whoever has a skill of their own with that key keeps it, and does without this one. */
export async function takeInBuiltInSkill(
  { key, file, title, description, whenToUse }: BuiltInSkill,
  skills: SkillStore,
  skillImport: SkillImport,
): Promise<void> {
  const instructions = await readFile(file, 'utf8')
  const files = new Map([[INSTRUCTIONS_PATH, new TextEncoder().encode(instructions)]])
  const known = skills.byKey(key)
  const isTaken = known && known.origin !== SkillOrigin.BUILTIN
  if (isTaken || known?.payloadSha256 === payloadDigest(describeFiles(files))) return
  const frontMatter = { title, description, when_to_use: whenToUse }
  const added = {
    key,
    origin: SkillOrigin.BUILTIN,
    trust: SkillTrust.OFFICIAL,
    package: { files, instructions, frontMatter },
    flags: { isInstalled: true, isEnabled: true },
  }
  await skillImport.add(added, () => {})
}
