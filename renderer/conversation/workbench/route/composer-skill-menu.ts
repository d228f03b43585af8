/*
 * Joins the built-in terminal and the runtime skills into one menu, and sends each choice to the
 * state that keeps it. An id from the menu either selects a capability, directly or through what
 * the skill selection returns, or may open the terminal panel. Removing a skill also clears the
 * presentation template once no remaining skill needs it.
 */
import { computed } from 'vue'
import { isPresentationAuthoringSkill } from '../../../shell/support/presentation-skill.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { SkillOption } from '../definitions/composer-selections.ts'
import type { useConversationCapabilitySelection } from '../state/use-capability-selection.ts'
import type { useConversationWorkbenchDraftState } from '../state/use-draft-state.ts'
import type { useConversationRuntimeSkillSelection } from '../state/use-runtime-skill-selection.ts'

export interface ComposerSkillMenuInputs {
  capabilities: ReturnType<typeof useConversationCapabilitySelection>
  skills: ReturnType<typeof useConversationRuntimeSkillSelection>
  drafts: Pick<ReturnType<typeof useConversationWorkbenchDraftState>, 'setPresentationTemplate'>
  hasTerminal: boolean
  openTerminal: () => Promise<void>
}

/**
 * The id of the menu entry. The capability itself is selected under the plain name 'terminal'.
 */
const TERMINAL = 'device-capability:terminal'

/** What the user can add to a message by its name, and what becomes of it. */
export function useComposerSkillMenu(inputs: ComposerSkillMenuInputs) {
  const { capabilities, skills, drafts, hasTerminal, openTerminal } = inputs

  const builtinSkillOptions = computed((): SkillOption[] => {
    // Without a terminal the entry is missing altogether, and the menu holds just the runtime
    // skills.
    if (!hasTerminal) return []
    return [
      {
        id: TERMINAL,
        kind: 'capability',
        label: translate('desktop.vnext.conversation.skill.terminal'),
        description: translate('desktop.vnext.conversation.skill.terminalDescription'),
        aliases: ['terminal', 'shell', '终端'],
        iconKind: 'terminal',
        selected: capabilities.isSelected('terminal'),
      },
    ]
  })

  return {
    composerSkillOptions: computed(() => [...builtinSkillOptions.value, ...skills.skillOptions.value]),
    asksForPresentation: computed(() => skills.requestedSkillRefs.value.some(isPresentationAuthoringSkill)),

    activateComposerSkill(id: string): void {
      // The built-in entry isn't one of the runtime skills, so the skill selection is never asked
      // about it.
      const result = id === TERMINAL ? undefined : skills.select(id)
      // Three cases: the terminal entry gives 'terminal', a product capability gives its own id,
      // and everything else gives something falsy. Runtime skills thus go on to the second branch,
      // which opens the terminal only if they are activated there.
      const capabilityId = id === TERMINAL ? 'terminal' : result?.kind === 'product_capability' && result.capabilityId
      // What fails there has been said by then.
      if (capabilityId) capabilities.select(capabilityId).catch(() => {})
      else if (result?.kind === 'runtime_skills' && result.activationSurface === 'terminal') void openTerminal()
    },

    removeComposerSkill(id: string): void {
      skills.remove(id)
      // Checked after the removal, so the list no longer holds the skill. With two presentation
      // skills the template stays until the second one goes.
      if (!skills.requestedSkillRefs.value.some(isPresentationAuthoringSkill)) drafts.setPresentationTemplate()
    },

    removeCapability(id: string): void {
      // Nothing waits for this promise, so a failure is caught here and doesn't surface as an
      // unhandled rejection.
      capabilities.deselect(id).catch(() => {})
    },
  }
}
