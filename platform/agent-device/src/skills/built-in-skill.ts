import { readFile } from 'node:fs/promises'
import { SkillOrigin, SkillTrust } from '@quillstead/agent-protocol/local_runtime'
import { INSTRUCTIONS_PATH } from '@quillstead/skill-package/skill-contract'
import { loadSkillArchives } from './skill-archives.ts'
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
  const files = new Map([[INSTRUCTIONS_PATH, new Uint8Array(await readFile(file))]])
  const known = skills.byKey(key)
  const isTaken = known && known.origin !== SkillOrigin.BUILTIN
  if (isTaken || known?.payloadSha256 === payloadDigest(describeFiles(files))) return
  const { toSkillPackage } = await loadSkillArchives()
  const frontMatter = { title, description, when_to_use: whenToUse }
  const added = {
    key,
    origin: SkillOrigin.BUILTIN,
    trust: SkillTrust.OFFICIAL,
    package: { ...toSkillPackage(files), frontMatter },
    flags: { isInstalled: true, isEnabled: true },
  }
  await skillImport.add(added, () => {})
}
