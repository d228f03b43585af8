/*
 * Puts together what the files panel needs to open, follow and show files, from the agent's
 * runtime, the sharing services and the store of drafts. One opener for files is made per call and
 * serves both following and opening directly. The stores are looked up when a function is used,
 * not when the preview is made, so the signed-in user is the one of that moment.
 */
import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { createLazyPreviewComponent } from '../../artifacts/editors/lazy-preview-component.ts'
import { createQueryFileAccess } from '../../artifacts/files/query-file-access.ts'
import { useWorkspaceFilePreview } from '../../artifacts/files/use-workspace-file-preview.ts'
import { isPreviewableArtifactFile } from '../../artifacts/model/previewable-file.ts'
import { draftKeyOf, draftKeyOfPath, useDraftStore } from '../../artifacts/preview/draft-store.ts'
import { artifactSharing } from '../../artifacts/publication/page-sharing.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import type { FilePreview } from '../../workspace-files/file-preview.ts'

/** How the files panel shows files. Whoever reads a file has waited for the agent before. */
export function createWorkbenchFilePreview(): FilePreview {
  const openQueryFile = createQueryFileAccess({
    client: desktopAgentRuntimeClient,
    runtimeSharing: artifactSharing.runtime,
    localSharing: artifactSharing.local,
  })
  return {
    view: WorkbenchArtifactPreview,
    follow(options) {
      const auth = useAuthStore()
      const drafts = useDraftStore()
      return useWorkspaceFilePreview({
        ...options,
        openQueryFile,
        localSharing: artifactSharing.local,
        // Compared with undefined, so a draft that was emptied still counts as unsaved text.
        hasUnsavedText: (artifact) => drafts.get(draftKeyOf(auth.user?.id, artifact)) !== undefined,
      })
    },
    openArtifact: openQueryFile,
    // Drafts are kept by user and path. Both keys take the same user, so a renamed file keeps its
    // text within one account.
    moveText(from, to) {
      const userId = useAuthStore().user?.id
      return useDraftStore().move(draftKeyOfPath(userId, from), draftKeyOfPath(userId, to))
    },
    canShow: isPreviewableArtifactFile,
  }
}

/**
 * The view is loaded by a dynamic import, which keeps its code out of this module.
 */
const WorkbenchArtifactPreview = createLazyPreviewComponent(
  'WorkbenchArtifactPreview',
  () => import('../reading/WorkbenchArtifactPreview.vue'),
)
