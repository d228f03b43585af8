import { computed, type ComputedRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { SkillOption } from '../definitions/composer-selections.ts'
import { mentionQueryAt } from './mention-text.ts'

export interface ComposerMentionInputs {
  draft: () => string
  cursor: () => number
  goalModeEnabled: () => boolean
  goalModeActive: () => boolean
  taskDiscoveryEnabled: () => boolean
  taskDiscoveryActive: () => boolean
  skillOptions: () => readonly SkillOption[]
}

export interface ComposerMentionSearch {
  mentionQuery: ComputedRef<string | undefined>
  goalModeMentionVisible: ComputedRef<boolean>
  taskDiscoveryMentionVisible: ComputedRef<boolean>
  skillMentionOptions: ComputedRef<SkillOption[]>
}

/** What the user may mean by the mention that they are writing. */
export function useComposerMentionSearch(inputs: ComposerMentionInputs): ComposerMentionSearch {
  const mentionQuery = computed(() => mentionQueryAt(inputs.draft(), inputs.cursor()))
  const hasMode = () => inputs.goalModeActive() || inputs.taskDiscoveryActive()

  function matches(...names: string[]): boolean {
    const query = mentionQuery.value?.toLocaleLowerCase()
    return query !== undefined && names.some((name) => name.toLocaleLowerCase().includes(query))
  }

  return {
    mentionQuery,
    goalModeMentionVisible: computed(
      () =>
        inputs.goalModeEnabled() &&
        !hasMode() &&
        matches(
          translate('desktop.vnext.conversation.composer.goalMode'),
          translate('desktop.vnext.conversation.composer.goalModeAlias'),
          translate('desktop.vnext.conversation.composer.goalModeSearchAlias'),
        ),
    ),
    taskDiscoveryMentionVisible: computed(
      () =>
        inputs.taskDiscoveryEnabled() &&
        !hasMode() &&
        matches(
          translate('desktop.vnext.conversation.composer.taskDiscoveryMode'),
          translate('desktop.vnext.conversation.composer.taskDiscoveryAlias'),
        ),
    ),
    skillMentionOptions: computed(() =>
      inputs
        .skillOptions()
        .filter(
          ({ selected, label, description, id, aliases = [] }) =>
            !selected && matches(label, description, id, ...aliases),
        ),
    ),
  }
}
