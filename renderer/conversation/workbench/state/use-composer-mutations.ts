import type { Ref } from 'vue'
import type { ModelSelection } from '../../../model-connections/model-records.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { AgentPermissionMode } from '../../../model-connections/permission-modes.ts'
import type { PreferenceChange, useConversationComposerPreferences } from './use-composer-preferences.ts'

export interface ComposerMutationInputs {
  preferences: ReturnType<typeof useConversationComposerPreferences>
  errorMessage: Ref<string>
}

/** Makes the user's choices one after another, so that the last one counts. */
export function useConversationComposerMutations({ preferences, errorMessage }: ComposerMutationInputs) {
  let latest: Promise<void> = Promise.resolve()
  /** Of the last choice, if it was refused. */
  let failure: Error | undefined

  function queue(change: PreferenceChange): Promise<void> {
    return (latest = latest.then(async () => {
      try {
        await change()
        failure = undefined
      } catch (error) {
        const message = describeError(error, translate('desktop.vnext.conversation.commandFailed'))
        failure = error instanceof Error ? error : new Error(message)
        errorMessage.value = message
      }
    }))
  }

  /** Ends when all choices are made. Rejects if the last one was refused: no message goes to a model nobody chose. */
  async function flush(): Promise<void> {
    let awaited: Promise<void> | undefined
    while (awaited !== latest) await (awaited = latest)
    if (failure) throw failure
  }

  return {
    updateComposerModelSelection: (selection: ModelSelection) => queue(preferences.modelSelection(selection)),
    updateComposerReasoningEffort: (effort: string) => queue(preferences.reasoningEffort(effort)),
    updateComposerPermission: (mode: AgentPermissionMode) => queue(preferences.permission(mode)),
    flush,
  }
}
