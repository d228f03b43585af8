import { onScopeDispose, readonly, ref, type Ref } from 'vue'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/open-conversation/workbench-runtime.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'

export interface CreationInputs {
  /** Replaced as a whole, and absent once there is a conversation. */
  creation: Ref<ConversationCreationOptions | undefined>
  runtime: Pick<ConversationWorkbenchRuntime, 'rememberWorkspace'>
}

/** What the user chooses for a conversation before there is one. */
export function useConversationCreationSelection({ creation, runtime }: CreationInputs) {
  function update<Field extends 'workspaceId' | 'permission'>(field: Field, value: string): void {
    if (!creation.value) return
    if (field === 'workspaceId') {
      const id = value.trim()
      if (!creation.value.workspaces.some((workspace) => workspace.id === id)) return
      runtime.rememberWorkspace(id)
      creation.value = { ...creation.value, workspaceId: id }
    } else creation.value = { ...creation.value, [field]: value }
  }

  return { update }
}

export interface CreationWorkspaceInputs {
  creation: CreationInputs['creation']
  runtime: Pick<ConversationWorkbenchRuntime, 'addWorkspace' | 'creationOptions' | 'rememberWorkspace'>
  errorMessage: Ref<string>
}

/** Adds folders to those among which the user chooses. */
export function useConversationCreationWorkspaceMutations(inputs: CreationWorkspaceInputs) {
  const { creation, runtime, errorMessage } = inputs
  const pending = ref(false)
  let isOver = false
  onScopeDispose(() => (isOver = true))

  async function add(): Promise<void> {
    const current = creation.value
    if (!current || pending.value) return
    // What the user chooses meanwhile counts.
    const isStillHere = () => !isOver && creation.value === current
    pending.value = true
    errorMessage.value = ''
    try {
      const added = await runtime.addWorkspace()
      if (!added || !isStillHere()) return
      const { workspaces } = await runtime.creationOptions({ workspaceId: added.id })
      if (!isStillHere()) return
      creation.value = { ...current, workspaces, workspaceId: added.id }
      runtime.rememberWorkspace(added.id)
    } catch (error) {
      const fallback = translate('desktop.vnext.conversation.history.addWorkspaceFailed')
      if (isStillHere()) errorMessage.value = describeError(error, fallback)
    } finally {
      pending.value = false
    }
  }

  return { pending: readonly(pending), add }
}
