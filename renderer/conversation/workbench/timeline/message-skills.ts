import { translate, translateValue } from '../../../shell/text/translate.ts'
import { runtimeSkillDisplay } from '../../../workbench-surfaces/tool-results/runtime-skills.ts'
import { groupComposerRuntimeSkills } from '../neighbours.ts'

/** A skill that a message asks for, or a plug-in with all of its skills. */
export interface MessageSkill {
  readonly key: string
  readonly label: string
  readonly iconKind: string
  readonly iconUrl?: string
  readonly skillRefs: readonly string[]
  readonly pluginId?: string
}

/** Plug-ins first. */
export function messageSkills(requested: readonly string[]): MessageSkill[] {
  const { plugins, standaloneSkillRefs } = groupComposerRuntimeSkills(requested)
  const ofPlugins = plugins.map(
    ({ pluginId, localizationKey, displayName, iconUrl, requestedSkillRefs }): MessageSkill => ({
      key: `plugin:${pluginId}`,
      label: translateValue('desktop.skillMarket.plugin.catalog', [localizationKey, 'name'], undefined, displayName),
      iconKind: 'plugin',
      ...(iconUrl && { iconUrl }),
      skillRefs: requestedSkillRefs,
      pluginId,
    }),
  )
  const alone = standaloneSkillRefs.map((reference): MessageSkill => {
    const { localizationKey, iconKind } = runtimeSkillDisplay(reference)
    const label = localizationKey
      ? translate(`desktop.vnext.conversation.composer.runtimeSkills.${localizationKey}.label`)
      : reference.replace(/@[1-9]\d*$/, '')
    return { key: `skill:${reference}`, label, iconKind, skillRefs: [reference] }
  })
  return [...ofPlugins, ...alone]
}
