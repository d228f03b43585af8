/*
 * Finds the project behind a shared folder and moves the router to it. Whether a folder is shared
 * is read from the directory's `localOwners`, while the project itself is resolved anew before the
 * way is taken. Calls are numbered, so that after several quick ones the last alone navigates or
 * reports an error.
 */
import { computed, onScopeDispose } from 'vue'
import { useRouter } from 'vue-router'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { translate } from '../../../shell/text/translate.ts'
import { useHostedProjectDirectoryStore } from './hosted-project-directory-store.ts'

/** Leads from folders of this device that are shared to their projects, where their conversations go on. */
export function useLocalOwnerProjectNavigation() {
  const directory = useHostedProjectDirectoryStore()
  const router = useRouter()
  let calls = 0
  // Counting up on disposal makes calls that still wait count as overtaken, so they neither
  // navigate nor show anything.
  onScopeDispose(() => void calls++)

  async function openProject(selectionId: string, conversationId?: string): Promise<void> {
    const call = ++calls
    const listed = directory.localOwners.get(selectionId)
    if (!listed) return
    try {
      const project = await directory.resolve(listed.id)
      if (call !== calls) return
      // The folder may have been matched to another project during the wait. The binding is
      // compared with the match as it is now, not with `listed`.
      const isSame =
        project.ref?.canonicalHomeBinding === directory.localOwners.get(selectionId)?.ref?.canonicalHomeBinding
      if (!project.ref || !isSame || project.status !== 'active') throw new Error(translate('sharedProject.notReady'))
      const query = { project: project.id, ...(conversationId && { conversation: conversationId }) }
      await router.push({ path: '/shared-projects', query })
    } catch (error) {
      // The failure of an overtaken call is kept quiet, as the user has moved on to another
      // folder.
      if (call !== calls) return
      const text = (error instanceof Error && error.message) || translate('sharedProject.notReady')
      clientFeedback.error(text, { source: 'LocalOwnerProjectNavigation' })
    }
  }

  return {
    sharedSelectionIds: computed(() => [...directory.localOwners.keys()]),
    hasProject: (projectId: string) => directory.hasProject(projectId),
    isShared: (selectionId: string) => directory.localOwners.has(selectionId),

    /** Answers whether the folder is shared, however the way to its project went. */
    async openIfShared(selectionId: string, conversationId?: string): Promise<boolean> {
      // False tells the caller to open the folder itself. True also covers a failed way, whose
      // error was shown already, so the caller must not open the folder as well.
      if (!directory.localOwners.has(selectionId)) return false
      await openProject(selectionId, conversationId)
      return true
    },
  }
}
