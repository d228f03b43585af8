import { onScopeDispose, readonly, ref, type Ref } from 'vue'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/open-conversation/workbench-runtime.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'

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
  runtime: Pick<
    ConversationWorkbenchRuntime,
    'addWorkspace' | 'creationOptions' | 'rememberWorkspace' | 'removeWorkspace'
  >
  errorMessage: Ref<string>
}

/** Adds folders to those among which the user chooses, and takes them away. On the disk nothing changes. */
export function useConversationCreationWorkspaceMutations(inputs: CreationWorkspaceInputs) {
  const { creation, runtime, errorMessage } = inputs
  const pending = ref(false)
  let isOver = false
  onScopeDispose(() => (isOver = true))

  /** One change at a time. `work` answers the folder that is wanted next (empty: any), or nothing if all stays. */
  async function change(
    work: (current: ConversationCreationOptions) => Promise<string | undefined>,
    failureText: MessageKey,
  ): Promise<void> {
    const current = creation.value
    if (!current || pending.value) return
    // What the user chooses meanwhile counts.
    const isStillHere = () => !isOver && creation.value === current
    pending.value = true
    errorMessage.value = ''
    try {
      const wanted = await work(current)
      if (wanted === undefined || !isStillHere()) return
      const { workspaces, workspaceId } = await runtime.creationOptions({ workspaceId: wanted })
      if (!isStillHere()) return
      creation.value = { ...current, workspaces, workspaceId }
      runtime.rememberWorkspace(workspaceId)
    } catch (error) {
      if (isStillHere()) errorMessage.value = describeError(error, translate(failureText))
    } finally {
      pending.value = false
    }
  }

  return {
    pending: readonly(pending),
    add: () =>
      change(async () => (await runtime.addWorkspace())?.id, 'desktop.vnext.conversation.history.addWorkspaceFailed'),
    remove: (id: string) =>
      change(async ({ workspaceId }) => {
        await runtime.removeWorkspace(id)
        return workspaceId === id ? '' : workspaceId
      }, 'desktop.vnext.conversation.loadFailed'),
  }
}
