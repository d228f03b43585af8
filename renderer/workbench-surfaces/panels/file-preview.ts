import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { createLazyPreviewComponent } from '../../artifacts/editors/lazy-preview-component.ts'
import { createQueryFileAccess } from '../../artifacts/files/query-file-access.ts'
import { useWorkspaceFilePreview } from '../../artifacts/files/use-workspace-file-preview.ts'
import { isPreviewableArtifactFile } from '../../artifacts/model/previewable-file.ts'
import { artifactSharing } from '../../artifacts/publication/page-sharing.ts'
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
    follow: (options) => useWorkspaceFilePreview({ ...options, openQueryFile, localSharing: artifactSharing.local }),
    openArtifact: openQueryFile,
    canShow: isPreviewableArtifactFile,
  }
}

const WorkbenchArtifactPreview = createLazyPreviewComponent(
  'WorkbenchArtifactPreview',
  () => import('../reading/WorkbenchArtifactPreview.vue'),
)
