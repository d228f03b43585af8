import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { reactive } from 'vue'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ArtifactRepository } from '../model/artifact-repository.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'

export interface ArtifactDownloadOptions {
  workspace(): WorkspaceRecord | null | undefined
  repository(): ArtifactRepository
  /** Names whoever gives the notices. */
  feedbackSource: string
  /** Answers nothing when the user has chosen no folder. */
  pickExportDirectory?(): Promise<string | null | undefined>
}

export interface ArtifactDownload {
  isDownloading(artifact: PreviewArtifact): boolean
  download(artifact: PreviewArtifact): Promise<void>
}

/** Downloads files, each once at a time, and tells the user how it went. */
export function useArtifactDownload(options: ArtifactDownloadOptions): ArtifactDownload {
  const source = options.feedbackSource
  const running = reactive(new Set<string>())

  async function download(artifact: PreviewArtifact): Promise<void> {
    const workspace = options.workspace()
    if (!workspace) return
    const key = keyOf(workspace, artifact)
    if (running.has(key)) return
    const repository = options.repository()
    if (!repository.download) {
      clientFeedback.info(translate('desktop.shared.artifacts.preview.downloadUnsupported'), { source })
      return
    }
    running.add(key)
    try {
      const destinationDir = await options.pickExportDirectory?.()
      if (options.pickExportDirectory && !destinationDir) return
      const request = { artifact: { ...artifact }, workspace }
      const path = await repository.download(destinationDir ? { ...request, destinationDir } : request)
      clientFeedback.success(describe(artifact, path), { source })
    } catch (error) {
      const failure = error instanceof Error ? error : translate('desktop.shared.artifacts.preview.downloadFailed')
      clientFeedback.error(failure, { source })
    } finally {
      running.delete(key)
    }
  }

  return {
    isDownloading(artifact) {
      const workspace = options.workspace()
      return Boolean(workspace && running.has(keyOf(workspace, artifact)))
    },
    download,
  }
}

function describe({ source }: PreviewArtifact, path: string | undefined): string {
  if (path) return translate('desktop.shared.artifacts.preview.downloadedTo', { path })
  if (source === 'web') return translate('desktop.shared.artifacts.preview.downloadStarted')
  return translate('desktop.shared.artifacts.preview.downloaded')
}

function keyOf({ id: workspaceId }: WorkspaceRecord, { sessionId, id, path }: PreviewArtifact): string {
  return JSON.stringify([workspaceId, sessionId, id, path])
}
