/*
 * Joins the stores of shared projects into one view by workspace id: which project lies behind a
 * folder, what goes on there, and how to open its conversations. It keeps no state of its own;
 * each answer is read from the stores when asked for.
 */
import { computed } from 'vue'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import {
  useHostedProjectDirectoryStore,
  useHostedProjectSessionStore,
  useLocalOwnerProjectNavigation,
} from './shared-projects.ts'

export type SharedWorkspaces = ReturnType<typeof useSharedWorkspaces>

/** Folders of this device that are shared. Their conversations are those of the project, and open there. */
export function useSharedWorkspaces() {
  const directory = useHostedProjectDirectoryStore()
  const session = useHostedProjectSessionStore()
  const { openIfShared } = useLocalOwnerProjectNavigation()

  return {
    /** What tells apart the projects behind folders, by workspace id. */
    keys: computed(
      () =>
        new Map(
          Array.from(directory.localOwners, ([workspaceId, { id, ref: reference, membership }]) => {
            // A change in any of these parts gives the folder another key, so whoever holds
            // something under the old one can tell that it is outdated. JSON keeps the parts apart
            // and writes a missing binding as null.
            const { principalId, revision } = membership
            const parts = [id, reference?.canonicalHomeBinding, principalId, revision, session.generation]
            return [workspaceId, JSON.stringify(parts)] as const
          }),
        ),
    ),
    projectOf: (workspaceId: string) => directory.localOwners.get(workspaceId),
    // Undefined means that the folder isn't shared. A shared one whose activity isn't known yet
    // counts as stale.
    activityOf(workspaceId: string) {
      const project = directory.localOwners.get(workspaceId)
      return project && (directory.activities.get(project.id) ?? { connection: 'stale' as const })
    },
    resolve: directory.resolve,
    acquire: session.acquire,
    openIfShared,
    async openConversation(workspaceId: string, conversationId: string): Promise<void> {
      // False means that the conversation wasn't opened, which the user would otherwise not
      // notice.
      if (await openIfShared(workspaceId, conversationId)) return
      clientFeedback.error(translate('sharedProject.notReady'), { source: 'ConversationCatalogNavigation' })
    },
  }
}
