import type { IconName } from '../../../shell/kit/icons.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { SkillOption } from '../definitions/composer-selections.ts'
import { CONVERSATION_MODES, type ConversationModeId } from '../../domain/conversation-modes.ts'

/** One entry of the menu that opens with "@". */
export interface ComposerMentionOption {
  readonly key: string
  readonly kind: ConversationModeId | 'plugin' | 'skill'
  readonly label: string
  readonly description: string
  readonly skill?: SkillOption
  readonly icon?: IconName
}

export interface MentionSection {
  readonly title: string
  readonly options: readonly ComposerMentionOption[]
}

/** Only sections that have something to offer. What begins with the letters that were written comes first. */
export function mentionSections(modes: readonly ConversationModeId[], skills: readonly SkillOption[], query = '') {
  const plugins = skills.filter(({ kind }) => kind === 'plugin')
  const others = skills.filter(({ kind }) => kind !== 'plugin')
  const sections: MentionSection[] = [
    { title: translate('desktop.vnext.conversation.composer.conversationModes'), options: modes.map(modeOption) },
    { title: translate('desktop.vnext.conversation.composer.plugins'), options: plugins.map(skillOption) },
    { title: translate('desktop.vnext.conversation.composer.skills'), options: others.map(skillOption) },
  ]
  const letters = query.toLocaleLowerCase()
  const begins = ({ label }: ComposerMentionOption) => label.toLocaleLowerCase().startsWith(letters)
  return sections
    .filter(({ options }) => options.length > 0)
    .map(({ title, options }) => ({ title, options: firstThose(options, begins) }))
    .sort((one, other) => Number(begins(other.options[0]!)) - Number(begins(one.options[0]!)))
}

function firstThose<Item>(items: readonly Item[], belongs: (item: Item) => boolean): Item[] {
  return [...items.filter(belongs), ...items.filter((item) => !belongs(item))]
}

/** What the composer says while the agent works in a mode. */
export function modeTexts(mode: ConversationModeId) {
  return mode === 'goal'
    ? {
        label: translate('desktop.vnext.conversation.composer.goalMode'),
        description: translate('desktop.vnext.conversation.composer.goalModeDescription'),
        placeholder: translate('desktop.vnext.conversation.composer.goalModePlaceholder'),
        removeLabel: translate('desktop.vnext.conversation.composer.exitGoalMode'),
      }
    : {
        label: translate('desktop.vnext.conversation.composer.taskDiscoveryMode'),
        description: translate('desktop.vnext.conversation.composer.taskDiscoveryDescription'),
        placeholder: translate('desktop.vnext.conversation.composer.taskDiscoveryPlaceholder'),
        removeLabel: translate('desktop.vnext.conversation.composer.exitTaskDiscoveryMode'),
      }
}

function modeOption(mode: ConversationModeId): ComposerMentionOption {
  const { label, description } = modeTexts(mode)
  return { key: `mode:${mode}`, kind: mode, label, description, icon: CONVERSATION_MODES[mode].icon }
}

function skillOption(skill: SkillOption): ComposerMentionOption {
  const { id, label, description } = skill
  const kind = skill.kind === 'plugin' ? 'plugin' : 'skill'
  return { key: `${kind}:${id}`, kind, label, description, skill }
}
