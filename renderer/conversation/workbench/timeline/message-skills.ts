import { shallowRef, type ShallowRef, watch } from 'vue'
import { groupComposerRuntimeSkills } from '../../../features/device-tools/index.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { runtimeSkillDisplay, skillRefKey } from '../../../workbench-surfaces/tool-results/runtime-skills.ts'

/** A skill that a message asks for, or a plug-in with all of its skills. */
export interface MessageSkill {
  readonly key: string
  readonly label: string
  readonly iconKind: string
  readonly iconUrl?: string
  readonly skillRefs: readonly string[]
  readonly pluginId?: string
}

/** Plug-ins first. Skills that the application has no text for are called by their titles, once these are known. */
export function messageSkills(
  requested: readonly string[],
  titles: ReadonlyMap<string, string> = new Map(),
): MessageSkill[] {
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
      : (titles.get(skillRefKey(reference)) ?? reference.replace(/@[1-9]\d*$/, ''))
    return { key: `skill:${reference}`, label, iconKind, skillRefs: [reference] }
  })
  return [...ofPlugins, ...alone]
}

/** The titles of the agent's skills, by their names without versions. They are read when one is needed. */
export function useSkillTitles(requested: () => readonly string[]): ShallowRef<ReadonlyMap<string, string>> {
  const titles = shallowRef<ReadonlyMap<string, string>>(new Map())
  const { skills } = useConversationUiContext()
  watch(
    () => requested().some((reference) => !runtimeSkillDisplay(reference).localizationKey),
    async (isNeeded) => {
      if (!isNeeded) return
      try {
        const listed = (await skills?.list()) ?? []
        titles.value = new Map(listed.map(({ skillRef, title }) => [skillRefKey(skillRef), title]))
      } catch (error) {
        getLogger('ConversationTimeline').warn('The titles of skills could not be read', { error })
      }
    },
    { immediate: true },
  )
  return titles
}
