/*
 * Carries out what the user does with conversations and their folders in the navigation list.
 * Conversations are changed through ConversationCatalogActions, folders through the desktop
 * workspace client, and the outcome is told through clientFeedback. The three refs belong to one
 * call of useNavigationActions, so two callers don't see each other's busy marks. The list of
 * folders isn't kept here: it is read through the options whenever needed and reloaded after a
 * folder was added or found. A view asks for the items of a folder first, then hands the chosen
 * one back to be acted on.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { ref, shallowRef, type Ref } from 'vue'
import { useRouter } from 'vue-router'
import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { describeError } from '../../shell/diagnostics/ui-error.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import type { IconName } from '../../shell/kit/icons.ts'
import { focusBelowLayers } from '../../shell/kit/overlay-layer.ts'
import { translate } from '../../shell/text/translate.ts'
import { addWorkspace } from '../../agent-runtime/workspaces/adding-workspace.ts'
import {
  openWorkspaceDirectory,
  pickWorkspaceDirectory,
  relocateDesktopWorkspace,
} from '../../workspace-files/desktop-workspace-client.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'
import { desktopConversationCatalog } from './app-catalog.ts'
import { ActiveConversationError, ConversationCatalogActions } from './catalog-actions.ts'
import type { ConversationCatalogRow } from './catalog-records.ts'
import type { WorkspaceGroup } from './workspace-groups.ts'

/**
 * Plain data for a menu: the label is already translated, and only `id` decides what happens once
 * it is chosen.
 */
export interface WorkspaceAction {
  id: 'new-conversation' | 'find' | 'open-directory' | 'project-sharing' | 'remove-from-sidebar'
  label: string
  icon: IconName
  tone?: 'danger'
}

export interface NavigationActions {
  /** The conversation that is being changed. */
  busyConversationId: Readonly<Ref<string | undefined>>
  isAddingWorkspace: Readonly<Ref<boolean>>
  /** The folder that the user is about to share, or no longer to share. */
  sharedWorkspace: Ref<WorkspaceRecord | undefined>
  renameConversation(conversationId: string, title: string): Promise<void>
  /** Asks first. Afterwards the focus goes to `next`, since its own row is gone. */
  archiveConversation(row: ConversationCatalogRow, next?: HTMLElement): void
  addWorkspace(): Promise<void>
  /** Has the user say where a missing folder is now. */
  findWorkspace(workspaceId: string): Promise<void>
  /** What can be done with a folder. Nothing with one that isn't registered. */
  workspaceItems(group: WorkspaceGroup): WorkspaceAction[]
  actOnWorkspace(group: WorkspaceGroup, action: WorkspaceAction): void
}

/**
 * Functions rather than values, so that an action sees the list and the selection as they are when
 * it gets there, also after it has waited for something.
 */
export interface NavigationActionsOptions {
  workspaces(): readonly WorkspaceRecord[]
  selectedConversationId(): string | undefined
  isShared(workspaceId: string): boolean
  /** Answers whether the folder is shared. */
  openIfShared(workspaceId: string): Promise<boolean>
  reloadWorkspaces(): Promise<void>
}

/** What the user does with the list. Each action tells them how it went. */
export function useNavigationActions(options: NavigationActionsOptions): NavigationActions {
  // Injected by Vue, so useNavigationActions has to be called during a component's setup.
  const router = useRouter()
  const actions = new ConversationCatalogActions(desktopAgentRuntimeClient, desktopConversationCatalog)
  const busyConversationId = ref<string>()
  const isAddingWorkspace = ref(false)
  // Shallow, since the record is replaced as a whole and never changed in place.
  const sharedWorkspace = shallowRef<WorkspaceRecord>()
  const workspaceOf = (id: string) => options.workspaces().find((workspace) => workspace.id === id)

  // Clears the mark also when the change fails. The error isn't caught, so that the caller can
  // word it: a rename reports it as feedback, archiving within its dialog.
  async function whileBusy(conversationId: string, change: () => Promise<void>): Promise<void> {
    busyConversationId.value = conversationId
    try {
      await change()
    } finally {
      busyConversationId.value = undefined
    }
  }

  // A shared folder opens as its project. Only for one that isn't shared does the route of a new
  // conversation get the folder's id in its query.
  async function beginIn(workspaceId: string): Promise<void> {
    if (await options.openIfShared(workspaceId)) return
    await router.push({ path: NEW_CONVERSATION, query: { workspace_id: workspaceId } })
  }

  async function findWorkspace(workspaceId: string): Promise<void> {
    try {
      const path = await pickWorkspaceDirectory()
      // Without a path there is nothing to relocate, so it ends with neither a change nor a
      // message.
      if (!path) return
      const found = await relocateDesktopWorkspace({ workspaceId, path })
      // The folder may have been hidden at the place where it was found, and would then stay out
      // of the sidebar. The path is the one that the relocation answered, not the one picked.
      hiddenWorkspacePaths.unhide(found.path)
      await options.reloadWorkspaces()
    } catch (error) {
      tellFailure(error, translate('desktop.vnext.conversation.history.findWorkspaceFailed'))
    }
  }

  return {
    busyConversationId,
    isAddingWorkspace,
    sharedWorkspace,
    findWorkspace,

    async renameConversation(conversationId, title) {
      try {
        // Each attempt passes a new UUID, so a second try after a failure doesn't repeat the first
        // one's.
        await whileBusy(conversationId, () => actions.rename(conversationId, title, crypto.randomUUID()))
        clientFeedback.success(translate('desktop.vnext.conversation.history.renameSuccess'), { source: SOURCE })
      } catch (error) {
        // An Error is passed on as it is and brings its own message. Anything else that was thrown
        // is replaced by the translated sentence.
        const failure = error instanceof Error ? error : translate('desktop.vnext.conversation.history.renameFailed')
        clientFeedback.error(failure, { source: SOURCE })
      }
    },

    // Id and title are taken from the row when the question is asked, so the answer concerns that
    // conversation even if the list has changed meanwhile.
    archiveConversation({ conversation_id: conversationId, title }, next) {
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
            // Rejecting is what tells the dialog that it failed. The new error carries the text
            // for the user, its cause the original.
            throw new Error(wordArchiveFailure(error), { cause: error })
          }
          // Reached only once archiving has succeeded; after a failure focus and route stay as
          // they were.
          if (next) focusBelowLayers(next)
          // The selection is read now, not when the question was asked, as the user may have moved
          // on. Replacing the route instead of pushing keeps the archived conversation from being
          // the next step back.
          if (options.selectedConversationId() === conversationId) await router.replace(NEW_CONVERSATION)
        },
      })
    },

    async addWorkspace() {
      if (isAddingWorkspace.value) return
      // Set before the first await, so a second click finds it true and returns. The finally block
      // resets it on every way out, also when no folder was added.
      isAddingWorkspace.value = true
      try {
        const added = await addWorkspace()
        if (!added) return
        await options.reloadWorkspaces()
        // A task that hasn't begun yet begins there.
        if (router.currentRoute.value.path === NEW_CONVERSATION) await beginIn(added.id)
        clientFeedback.success(translate('desktop.vnext.conversation.history.workspaceAdded'), { source: SOURCE })
      } catch (error) {
        tellFailure(error, translate('desktop.vnext.conversation.history.addWorkspaceFailed'))
      } finally {
        isAddingWorkspace.value = false
      }
    },

    // The first item depends on the folder's state, the others appear only if their conditions
    // hold. A missing default folder, for example, gets just 'find'; a missing folder of another
    // kind gets 'find' and 'remove-from-sidebar'.
    workspaceItems({ id, path, kind, isMissing }) {
      const workspace = workspaceOf(id)
      if (!workspace) return []
      const isShared = options.isShared(id)
      const items: (WorkspaceAction | false)[] = [
        isMissing
          ? { id: 'find', label: translate('desktop.vnext.conversation.history.findWorkspace'), icon: 'search' }
          : isShared
            ? { id: 'new-conversation', label: translate('sharedProject.open'), icon: 'folder-user' }
            : { id: 'new-conversation', label: translate('desktop.vnext.conversation.newTask'), icon: 'edit' },
        path !== '' &&
          !isMissing && {
            id: 'open-directory',
            label: translate('desktop.vnext.conversation.history.openDirectory'),
            icon: 'folder-open',
          },
        workspace.kind === 'local' &&
          !isMissing &&
          workspace.runtimeScopeId !== '' && {
            id: 'project-sharing',
            label: translate('desktop.chat.operation.collaboration'),
            icon: 'users',
          },
        kind !== 'default' && {
          id: 'remove-from-sidebar',
          label: translate('desktop.vnext.conversation.history.removeFromSidebar'),
          icon: 'hide',
          tone: 'danger',
        },
      ]
      // Each condition that failed left `false` in its place. Dropping those keeps the order of
      // the rest.
      return items.filter((item) => item !== false)
    },

    // Starts the action without waiting for it. Removal is the last branch and has no check of its
    // own, so a new id in WorkspaceAction needs a branch before it, or choosing it would hide the
    // folder.
    actOnWorkspace({ id: workspaceId, path }, { id }) {
      if (id === 'new-conversation') void beginIn(workspaceId)
      else if (id === 'find') void findWorkspace(workspaceId)
      else if (id === 'project-sharing') sharedWorkspace.value = workspaceOf(workspaceId)
      else if (id === 'open-directory') void openDirectory(path)
      else removeFromSidebar(path)
    },
  }
}

/**
 * Declared below the code that uses it, which works because the functions read it only when
 * called, after the module has been evaluated.
 */
const NEW_CONVERSATION = '/workbench/new'
const SOURCE = 'ConversationCatalogNavigation'

/** What went wrong says nothing to the user, but to whoever reads the log. */
function tellFailure(error: unknown, text: string): void {
  // The log gets the same sentence as the user, so that a message seen on screen can be found
  // there, together with its error.
  getLogger(SOURCE).warn(text, { error })
  clientFeedback.error(text, { source: SOURCE })
}

function wordArchiveFailure(error: unknown): string {
  // A conversation that is still active gets a sentence of its own; the general one is the
  // fallback for describeError.
  return error instanceof ActiveConversationError
    ? translate('desktop.vnext.conversation.listActions.archiveWhileRunning')
    : describeError(error, translate('desktop.vnext.conversation.listActions.archiveFailed'))
}

/**
 * Catches its own failure, because actOnWorkspace doesn't wait for it and nobody else would hear
 * of it.
 */
async function openDirectory(workspacePath: string): Promise<void> {
  try {
    await openWorkspaceDirectory({ workspacePath })
  } catch (error) {
    tellFailure(error, translate('desktop.vnext.conversation.history.openDirectoryFailed'))
  }
}

function removeFromSidebar(path: string): void {
  // Only the path is hidden; the workspace stays registered. Finding a folder at this path again
  // takes it off the hidden ones.
  hiddenWorkspacePaths.hide(path)
  clientFeedback.success(translate('desktop.vnext.conversation.history.workspaceRemoved'), { source: SOURCE })
}
