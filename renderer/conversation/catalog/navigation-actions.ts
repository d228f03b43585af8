import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { ref, type Ref } from 'vue'
import { useRouter } from 'vue-router'
import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { describeError } from '../../shell/diagnostics/ui-error.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import type { IconName } from '../../shell/kit/icons.ts'
import { translate } from '../../shell/text/translate.ts'
import {
  openWorkspaceDirectory,
  pickWorkspaceDirectory,
  registerDesktopWorkspace,
} from '../../workspace-files/desktop-workspace-client.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'
import { desktopConversationCatalog } from './app-catalog.ts'
import { ActiveConversationError, ConversationCatalogActions } from './catalog-actions.ts'
import type { ConversationCatalogRow } from './catalog-records.ts'
import type { WorkspaceGroup } from './workspace-groups.ts'

export interface WorkspaceAction {
  id: 'new-conversation' | 'open-directory' | 'remove-from-sidebar'
  label: string
  icon: IconName
  tone?: 'danger'
}

export interface NavigationActions {
  /** The conversation that is being changed. */
  busyConversationId: Readonly<Ref<string | undefined>>
  isAddingWorkspace: Readonly<Ref<boolean>>
  renameConversation(conversationId: string, title: string): Promise<void>
  /** Asks first. */
  archiveConversation(row: ConversationCatalogRow): void
  addWorkspace(): Promise<void>
  /** What can be done with a folder. Nothing with one that isn't registered. */
  workspaceItems(group: WorkspaceGroup): WorkspaceAction[]
  actOnWorkspace(group: WorkspaceGroup, action: WorkspaceAction): void
}

export interface NavigationActionsOptions {
  workspaces(): readonly WorkspaceRecord[]
  selectedConversationId(): string | undefined
  reloadWorkspaces(): Promise<void>
}

/** What the user does with the list. Each action tells them how it went. */
export function useNavigationActions(options: NavigationActionsOptions): NavigationActions {
  const router = useRouter()
  const actions = new ConversationCatalogActions(desktopAgentRuntimeClient, desktopConversationCatalog)
  const busyConversationId = ref<string>()
  const isAddingWorkspace = ref(false)

  async function whileBusy(conversationId: string, change: () => Promise<void>): Promise<void> {
    busyConversationId.value = conversationId
    try {
      await change()
    } finally {
      busyConversationId.value = undefined
    }
  }

  return {
    busyConversationId,
    isAddingWorkspace,

    async renameConversation(conversationId, title) {
      try {
        await whileBusy(conversationId, () => actions.rename(conversationId, title, crypto.randomUUID()))
        clientFeedback.success(translate('desktop.vnext.conversation.history.renameSuccess'), { source: SOURCE })
      } catch (error) {
        const failure = error instanceof Error ? error : translate('desktop.vnext.conversation.history.renameFailed')
        clientFeedback.error(failure, { source: SOURCE })
      }
    },

    archiveConversation({ conversation_id: conversationId, title }) {
      clientFeedback.confirm({
        variant: 'danger',
        title: translate('desktop.vnext.conversation.history.deleteSession'),
        content: translate('desktop.vnext.conversation.history.deleteConfirmDescription', {
          title: title || translate('desktop.vnext.conversation.newTask'),
        }),
        okText: translate('desktop.vnext.conversation.history.deleteSession'),
        // The question shows the failure, and stays for another try.
        async onOk() {
          try {
            await whileBusy(conversationId, () => actions.archive(conversationId, crypto.randomUUID()))
          } catch (error) {
            throw new Error(wordArchiveFailure(error), { cause: error })
          }
          if (options.selectedConversationId() === conversationId) await router.replace('/workbench/new')
        },
      })
    },

    async addWorkspace() {
      if (isAddingWorkspace.value) return
      isAddingWorkspace.value = true
      try {
        const directory = await pickWorkspaceDirectory()
        if (!directory) return
        const { path } = await registerDesktopWorkspace({ path: directory })
        hiddenWorkspacePaths.unhide(path)
        await options.reloadWorkspaces()
        clientFeedback.success(translate('desktop.vnext.conversation.history.workspaceAdded'), { source: SOURCE })
      } catch (error) {
        tellFailure(error, translate('desktop.vnext.conversation.history.addWorkspaceFailed'))
      } finally {
        isAddingWorkspace.value = false
      }
    },

    workspaceItems({ id, path, kind }) {
      if (!options.workspaces().some((workspace) => workspace.id === id)) return []
      const items: (WorkspaceAction | false)[] = [
        { id: 'new-conversation', label: translate('desktop.vnext.conversation.newTask'), icon: 'edit' },
        path !== '' && {
          id: 'open-directory',
          label: translate('desktop.vnext.conversation.history.openDirectory'),
          icon: 'folder-open',
        },
        kind !== 'default' && {
          id: 'remove-from-sidebar',
          label: translate('desktop.vnext.conversation.history.removeFromSidebar'),
          icon: 'hide',
          tone: 'danger',
        },
      ]
      return items.filter((item) => item !== false)
    },

    actOnWorkspace({ id: workspaceId, path }, { id }) {
      if (id === 'new-conversation') void router.push({ path: '/workbench/new', query: { workspace_id: workspaceId } })
      else if (id === 'open-directory') void openDirectory(path)
      else removeFromSidebar(path)
    },
  }
}

const SOURCE = 'ConversationCatalogNavigation'

/** What went wrong says nothing to the user, but to whoever reads the log. */
function tellFailure(error: unknown, text: string): void {
  getLogger(SOURCE).warn(text, { error })
  clientFeedback.error(text, { source: SOURCE })
}

function wordArchiveFailure(error: unknown): string {
  return error instanceof ActiveConversationError
    ? translate('desktop.vnext.conversation.listActions.archiveWhileRunning')
    : describeError(error, translate('desktop.vnext.conversation.listActions.archiveFailed'))
}

async function openDirectory(workspacePath: string): Promise<void> {
  try {
    await openWorkspaceDirectory({ workspacePath })
  } catch (error) {
    tellFailure(error, translate('desktop.vnext.conversation.history.openDirectoryFailed'))
  }
}

function removeFromSidebar(path: string): void {
  hiddenWorkspacePaths.hide(path)
  clientFeedback.success(translate('desktop.vnext.conversation.history.workspaceRemoved'), { source: SOURCE })
}
