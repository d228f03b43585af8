/*
 * Opens a listed file as a preview and attaches the actions that fit it. A file with a local path
 * is acted on through the local repository, any other through the runtime artifact that the
 * preview's descriptor names. Before an action touches either, access is checked again and the
 * target is built afresh, so a preview that stays open doesn't act on an outdated reference.
 * Capabilities are worked out on request from the latest entry and descriptor.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { fileReferenceTarget } from '../../shell/bridge/file-reference.ts'
import type { FileQueryContext } from '../../workspace-files/file-query-context.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import { localPathOfQueryFile } from '../model/artifact-paths.ts'
import {
  type ArtifactCapabilities,
  type ArtifactRepository,
  type ArtifactRequest,
  NO_ARTIFACT_CAPABILITIES,
} from '../model/artifact-repository.ts'
import { previewArtifactFromRuntimeArtifact } from '../model/preview-artifact.ts'
import type { ArtifactSharing } from '../publication/artifact-sharing.ts'
import { createLocalArtifactRepository } from '../repositories/local-artifact-repository.ts'
import { type ArtifactClient, createRuntimeArtifactRepository } from '../repositories/runtime-artifact-repository.ts'
import { type ArtifactFilePreview, openArtifactFilePreview } from './artifact-file-preview.ts'
import { downloadFileName, downloadPreviewContent } from './content-download.ts'
import { createLocalTextEditing } from './local-text-editing.ts'
import type { FileEditPort } from './project-file-edit-transaction.ts'
import { createResourceTextEditing, queryFileEditFormat, type ResourceEditTarget } from './resource-text-editing.ts'
import type { ArtifactEditBase, ArtifactTextEditing } from './text-editing.ts'

/** What files are read, edited and shared with. Without the last two nothing is shared. */
export interface ArtifactServices {
  /**
   * Does two jobs: it looks up and serves runtime artifacts, and it is the port through which
   * conversation files are edited.
   */
  client: ArtifactClient & FileEditPort
  runtimeSharing?: ArtifactSharing
  localSharing?: ArtifactSharing
}

/** What can be done with every listed file. */
export type FileActions = ArtifactRepository &
  Required<Pick<ArtifactRepository, 'download' | 'materialize' | 'openInFileManager'>>

/** Opens a listed file. The caller disposes of what it gets. */
export type OpenQueryFileArtifact = (
  entry: FileEntry,
  workspace: WorkspaceRecord,
  context: FileQueryContext,
  onInvalid?: (error: unknown) => void,
  onUpdated?: (newer: FileEntry) => void,
) => Promise<ArtifactFilePreview<FileActions>>

/** Acts on a listed file where it lies on this computer, or else on the artifact of the runtime that is behind it. */
export function createQueryFileAccess({
  client,
  localSharing,
  runtimeSharing,
}: ArtifactServices): OpenQueryFileArtifact {
  return async function openQueryFileArtifact(entry, workspace, context, onInvalid, onUpdated) {
    const { port } = context
    // Remembered at opening. If the context has moved to another partition by the time of an
    // action, the action is refused with `accessRevoked`.
    const partition = context.partition.value
    const local = createLocalArtifactRepository({ sharing: localSharing })
    const runtime = createRuntimeArtifactRepository({ client, sharing: runtimeSharing })
    // A file that isn't `available` gets no local path, so its actions go to the runtime even if
    // it would map to a place on disk.
    const localPath = entry.availability === 'available' ? localPathOfQueryFile(entry, workspace) : undefined
    const editFormat = queryFileEditFormat(entry)
    // Writing on disk is preferred. The runtime is the fallback for texts it holds, and if neither
    // fits the file can't be edited.
    const textEditing = createLocalTextEditing(entry, workspace) ?? (editFormat && editResources(client))
    // Follows renewals and saves, so access checks and capabilities use the latest reference and
    // not the one the file was opened with.
    let current = entry

    const preview = openArtifactFilePreview({
      file: entry,
      workspaceId: workspace.id,
      port,
      context,
      textEditing,
      onInvalid,
      onUpdated,
      onMetadataUpdated: (renewed) => (current = renewed),
      onCommitted: (saved) => (current = saved),
      actions: { repository: actions(), capabilities },
    })
    // The entry is spread into the request for local actions and handed to `getCapabilities`, so
    // both see the path.
    if (localPath) preview.entry.localPath = localPath
    return preview

    function checkPartition() {
      if (context.partition.value !== partition) throw new ArtifactFailure('accessRevoked')
    }

    /** The user may have lost access since the file was opened. */
    async function checkAccess() {
      // The partition is checked on both sides of the request, since it may change while the
      // answer is awaited.
      checkPartition()
      // The entry that comes back isn't used. What matters is that the call rejects when the file
      // can't be inspected.
      await port.inspectFile(fileReferenceTarget(current.file_ref), current.file_ref, { signal: preview.signal })
      preview.signal.throwIfAborted()
      checkPartition()
    }

    async function localTarget(path: string): Promise<ArtifactRequest> {
      await checkAccess()
      // Recasts the listed entry as a local artifact, with the path in both fields.
      const artifact = { ...preview.entry, source: 'local', backing: 'local', path, localPath: path } as const
      return { artifact, workspace }
    }

    // Leads from the shown file to its artifact and makes sure that the two are still the same.
    // The artifact's actions concern its current version, which may be newer than what the user
    // sees.
    async function runtimeTarget(): Promise<ArtifactRequest> {
      await checkAccess()
      const { artifact_origin, primary } = await preview.describe()
      if (!artifact_origin) throw new ArtifactFailure('noArtifactActions')
      const { artifact } = await client.getArtifact(artifact_origin.artifact_id)
      preview.signal.throwIfAborted()
      const { content_ref } = artifact.current_version_view
      // Version, content id and hash must all agree. If version 3 is shown and the artifact is now
      // at 4, the action fails with `versionChanged`.
      const isShown =
        artifact.current_version === artifact_origin.version &&
        content_ref.content_id === primary.content_id &&
        content_ref.sha256 === primary.sha256
      if (!isShown) throw new ArtifactFailure('versionChanged')
      return { artifact: previewArtifactFromRuntimeArtifact(artifact, workspace), workspace }
    }

    // Runs while `preview` is still being created, so nothing here may touch `preview` before one
    // of the returned functions is called.
    function actions(): FileActions {
      const repository = localPath ? local : runtime
      // A function, so that each action goes through the access check again.
      const target = () => (localPath ? localTarget(localPath) : runtimeTarget())
      const sharing = localPath ? localSharing : runtimeSharing
      return {
        async download() {
          await checkAccess()
          // The bytes come from the preview and not from a repository, which is why a download
          // also works for files without a local path or an artifact.
          const { title, ...content } = await preview.download()
          await downloadPreviewContent({ ...content, fileName: downloadFileName(title, content.mimeType) })
          return undefined
        },
        async materialize() {
          // For a runtime file the repository has to provide a path. A local file already has one,
          // and only needs the access check.
          if (!localPath) return runtime.materialize(await runtimeTarget())
          await checkAccess()
          return localPath
        },
        ...(localPath && {
          // The key is left out entirely for files without a local path, so callers can test for
          // its presence.
          async *readTextParts() {
            yield* local.readTextParts(await localTarget(localPath))
          },
        }),
        openInFileManager: async () => repository.openInFileManager(await target()),
        listOpenMethods: async () => repository.listOpenMethods(await target()),
        // Of the caller's request only the method is used. Artifact and workspace come from the
        // fresh target.
        openWithMethod: async ({ method }) => repository.openWithMethod({ ...(await target()), method }),
        ...(sharing && {
          getShareState: async () => sharing.getShareState(await target()),
          ...(sharing.getShareContents && {
            getShareContents: async () => sharing.getShareContents!(await target()),
          }),
          // An existing share is passed on for local files only.
          share: async ({ options, existingShare }) =>
            sharing.share({ ...(await target()), options, ...(localPath && { existingShare }) }),
          revokeShare: async ({ shareId }) => sharing.revokeShare({ ...(await target()), shareId }),
        }),
      }
    }

    function capabilities(): ArtifactCapabilities {
      const request = { artifact: preview.entry, workspace }
      const { conversation_id, source, workspace_id } = current.file_ref
      // The descriptor may arrive after the file was opened. A resource can therefore gain the
      // runtime actions later, once its origin is known.
      const isArtifact = source.kind === 'artifact' || Boolean(preview.descriptor.value?.artifact_origin)
      const hasRuntimeActions = Boolean(conversation_id) && !workspace_id && isArtifact
      const offered = localPath
        ? local.getCapabilities(request)
        : hasRuntimeActions
          ? runtime.getCapabilities(request)
          : NO_ARTIFACT_CAPABILITIES
      // The repository's answer comes first, so the values below override it. Downloading and
      // editing don't depend on the repository.
      return {
        ...offered,
        canDownload: true,
        canOpenInFileManager: localPath !== undefined || hasRuntimeActions,
        canInlineEdit: textEditing !== undefined,
        ...(editFormat && { inlineEditMode: editFormat.kind === 'markdown' ? 'rich' : 'source' }),
      }
    }
  }
}

/** Files that a conversation holds. Its artifacts are only read. */
function editResources(port: FileEditPort): ArtifactTextEditing {
  const resolveTarget = ({ file }: ArtifactEditBase): ResourceEditTarget | undefined => {
    const { conversation_id, source, workspace_id } = file.file_ref
    // Returning undefined makes `prepare` refuse the file. That covers artifacts, files outside a
    // conversation and those that belong to a workspace.
    if (source.kind !== 'resource' || !conversation_id || workspace_id) return undefined
    return { nodeId: source.node_id, scopeKind: 'conversation', scopeId: conversation_id, port }
  }
  return createResourceTextEditing({ resolveTarget })
}
