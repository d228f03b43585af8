import { builtinPluginDefinitions } from './builtin-plugins.ts'

/** Skills that a message asks for, where those of a plug-in count as the plug-in. */
export interface ComposerSkillGroups {
  readonly plugins: readonly ComposerSkillPlugin[]
  readonly standaloneSkillRefs: readonly string[]
}

export interface ComposerSkillPlugin {
  readonly pluginId: string
  readonly localizationKey: string
  readonly displayName: string
  readonly iconUrl: string | undefined
  readonly requestedSkillRefs: readonly string[]
}

/** A plug-in stands for its skills only where all of them are asked for. */
export function groupComposerRuntimeSkills(skillRefs: readonly string[]): ComposerSkillGroups {
  const requested = [...new Set(skillRefs)]
  const refs = new Map(requested.map((ref) => [skillName(ref), ref]))
  const claimed = new Set<string>()
  const plugins: ComposerSkillPlugin[] = []

  for (const {
    id,
    localizationKey,
    displayName,
    iconUrl,
    skills,
    activationContributions,
  } of builtinPluginDefinitions) {
    const isOffered = activationContributions.some(
      ({ kind, placements }) => kind === 'runtime_skills' && placements.includes('conversation_composer'),
    )
    const found = skills.flatMap((skill) => refs.get(skillName(skill)) ?? [])
    const isWhole = found.length === skills.length && !found.some((ref) => claimed.has(ref))
    if (!isOffered || found.length === 0 || !isWhole) continue
    for (const ref of found) claimed.add(ref)
    plugins.push({ pluginId: id, localizationKey, displayName, iconUrl, requestedSkillRefs: found })
  }
  return { plugins, standaloneSkillRefs: requested.filter((ref) => !claimed.has(ref)) }
}

/** Whatever its version: "Web-Research@2" is "web-research". */
function skillName(skillRef: string): string {
  return skillRef
    .trim()
    .toLowerCase()
    .replace(/@[1-9]\d*$/, '')
}
