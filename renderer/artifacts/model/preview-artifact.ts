import {
  extensionForMediaType,
  isJsonMediaType,
  NATIVE_MANIFEST_MEDIA_TYPE,
  normalizeMediaType,
  PPTX_MEDIA_TYPE,
} from '@quillstead/artifact-contract/media-types'
import type { ArtifactKind, ArtifactLifecycle, ProductArtifact } from '@quillstead/types/artifacts'
import type { ContentRef } from '@quillstead/types/product-record'
import type { WorkspaceFileNode, WorkspaceRecord } from '@quillstead/types/workspace-files'
import { ArtifactFailure } from './artifact-failure.ts'
import { fileNameOfPath } from './artifact-paths.ts'

/** What the preview of artifacts shows: something that the agent has made, or any file. */
export interface PreviewArtifact {
  id: string
  /** The conversation that authorises every read and action. */
  sessionId?: string
  workspaceId: string
  kind: 'image' | 'video' | 'audio' | 'text' | 'file'
  title: string
  /** Absolute, for a local file. Anything else is never opened by its path. */
  path: string
  relativePath?: string
  mimeType: string
  /** In bytes; 0 when nobody knows. */
  size: number
  availability: 'available' | 'missing'
  source: 'agent-runtime' | 'local' | 'web'
  /** Who holds the content. */
  backing: 'runtime' | 'local' | 'cloud'
  origin?: ArtifactOrigin
  createdAt: string
  updatedAt: string
  semanticKind?: ArtifactSemanticKind
  runtimeVersion?: string
  runtimeLifecycle?: ArtifactLifecycle
  /** The content of the current version, and what that content names. */
  runtimeContentRef?: ContentRef
  runtimeDependencyRefs?: ContentRef[]
  /** Of a listed file: its version, and its node when the runtime holds it as a resource. */
  runtimeFileRevision?: string
  runtimeResourceNodeId?: string
  /** Where the file lies on this computer. */
  localPath?: string
  fileIdentity?: string
  share?: ArtifactShareState | null
  previewUrl?: string
  downloadUrl?: string
}

export interface ArtifactOrigin {
  event: string
  eventId?: string
  runId?: string
  source?: string
  canonicalIdentity?: string
  messageId?: string
  turnId?: string
  clientMessageId?: string
  operation?: string
}

/** An artifact on the web, as the cloud last told of it. */
export interface ArtifactShareState {
  shareId: string
  slug: string
  url: string
  /** The published copy that the share shows. */
  publishedArtifactId: string
  visibility: string
  expiresAt: string | null
  revokedAt: string | null
  createdAt: string | null
  updatedAt: string | null
  cacheFetchedAt: string | null
  cacheTtlSeconds: number | null
  cacheSource: 'backend_runtime_publication' | 'backend_mutation' | null
  cacheStatus?: 'fresh'
  /** Which state of a local file was published. */
  sourcePath?: string | null
  sourceFileIdentity?: string | null
  sourceSizeBytes?: number | null
  sourceModifiedMs?: number | null
}

export const RUNTIME_SEMANTIC_KINDS = [
  'note',
  'presentation',
  'image',
  'video',
  'document',
  'spreadsheet',
  'webpage',
  'application',
  'other',
] as const
export type ArtifactSemanticKind = (typeof RUNTIME_SEMANTIC_KINDS)[number]

/** An artifact of a conversation. Those that belong to a workspace are never shown this way. */
export function previewArtifactFromRuntimeArtifact(
  artifact: ProductArtifact,
  workspace: Pick<WorkspaceRecord, 'id'>,
): PreviewArtifact {
  const { artifact_id, conversation_id, current_version, current_version_view, kind, lifecycle, title } = artifact
  if (!conversation_id || artifact.workspace_id) {
    throw new Error('Conversation output entry requires a Conversation source')
  }
  const { content_ref, dependency_refs, artifact_version_id } = current_version_view
  const mimeType = runtimeArtifactMediaType(kind, content_ref.media_type)
  const fileName = runtimeArtifactFileName(title, mimeType)
  return {
    id: artifact_id,
    sessionId: conversation_id,
    workspaceId: workspace.id,
    kind: kindOfRuntimeArtifact(kind, normalizeMediaType(content_ref.media_type)),
    title: fileName,
    path: `quillstead-runtime-artifact://${artifact_id}/v${current_version}/${encodeURIComponent(fileName)}`,
    relativePath: fileName,
    mimeType,
    size: byteCountOf(content_ref),
    availability: lifecycle === 'failed' ? 'missing' : 'available',
    source: 'agent-runtime',
    backing: 'runtime',
    origin: {
      event: 'artifact.version.committed',
      eventId: artifact_version_id,
      runId: artifact.created_by_run_id,
      source: artifact.origin,
      canonicalIdentity: `agent-runtime:${artifact_id}:v${current_version}`,
    },
    createdAt: artifact.created_at,
    updatedAt: artifact.updated_at,
    semanticKind: kind === 'note' || kind === 'presentation' || kind === 'image' || kind === 'video' ? kind : 'other',
    runtimeVersion: current_version,
    runtimeLifecycle: lifecycle,
    runtimeContentRef: { ...content_ref },
    runtimeDependencyRefs: dependency_refs.map((reference) => ({ ...reference })),
  }
}

/** An entry of a workspace or of a conversation's outputs, as far as the preview looks at it. */
export interface PreviewableFileNode extends Pick<
  WorkspaceFileNode,
  'name' | 'path' | 'relativePath' | 'kind' | 'mimeType' | 'size' | 'modifiedMs' | 'fileIdentity' | 'missing'
> {
  artifactId?: string
  artifactSessionId?: string
  backing?: 'runtime' | 'local'
  queryFile?: object
  share?: ArtifactShareState | null
  availability?: string
}

/** A file on this computer. */
export function previewArtifactFromWorkspaceFile(
  node: PreviewableFileNode,
  workspace: Pick<WorkspaceRecord, 'id'>,
): PreviewArtifact {
  if (node.queryFile || node.backing === 'runtime') {
    throw new ArtifactFailure('runtimeByPath')
  }
  const changedAt = new Date(node.modifiedMs || Date.now()).toISOString()
  return {
    id: node.artifactId ?? `workspace-file:${workspace.id}:${node.relativePath || node.path}`,
    sessionId: node.artifactSessionId,
    workspaceId: workspace.id,
    kind: node.kind === 'directory' ? 'file' : node.kind,
    title: node.name || fileNameOfPath(node.path),
    path: node.path,
    relativePath: node.relativePath,
    mimeType: node.mimeType || 'application/octet-stream',
    size: node.size || 0,
    availability: node.missing || node.availability === 'missing' ? 'missing' : 'available',
    source: 'local',
    backing: 'local',
    origin: { event: 'workspace_file' },
    createdAt: changedAt,
    updatedAt: changedAt,
    localPath: node.path,
    fileIdentity: node.fileIdentity,
    share: node.share ?? null,
  }
}

/** Only notes and presentations can be shared. */
export function canShareRuntimeArtifact({ availability, backing, semanticKind }: PreviewArtifact): boolean {
  const isPublishable = semanticKind === 'note' || semanticKind === 'presentation'
  return availability !== 'missing' && backing === 'runtime' && isPublishable
}

/** It lies as a file in the user's folder, and is shared as one. Others bring pictures of their pages. */
export function isDeliveredDeck({ semanticKind, runtimeContentRef }: PreviewArtifact): boolean {
  return semanticKind === 'presentation' && runtimeContentRef?.media_type === NATIVE_MANIFEST_MEDIA_TYPE
}

export function requireArtifactConversationId({ sessionId }: Pick<PreviewArtifact, 'sessionId'>): string {
  if (!sessionId?.trim()) throw new ArtifactFailure('noConversation')
  return sessionId
}

/** What a content of that length says, as far as a number can say it. */
function byteCountOf({ byte_length }: Pick<ContentRef, 'byte_length'>): number {
  const bytes = Number(byte_length)
  return Number.isSafeInteger(bytes) && bytes >= 0 ? bytes : 0
}

/** The content of notes, presentations, images and films is often a document that names the real one. */
function runtimeArtifactMediaType(kind: ArtifactKind, mediaType: string): string {
  if (kind === 'presentation') return PPTX_MEDIA_TYPE
  const isDocument = isJsonMediaType(mediaType)
  if (isDocument && kind === 'note') return 'text/markdown'
  return isDocument && (kind === 'image' || kind === 'video') ? `${kind}/*` : normalizeMediaType(mediaType)
}

function runtimeArtifactFileName(title: string, mediaType: string): string {
  const whole = title.trim() || 'Quillstead 产出物'
  const name = whole.split(/[\\/]/).at(-1) || whole
  return /\.[a-z0-9]{1,12}$/i.test(name) ? name : name + extensionForMediaType(mediaType)
}

function kindOfRuntimeArtifact(kind: ArtifactKind, mediaType: string): PreviewArtifact['kind'] {
  if (mediaType.startsWith('image/') || kind === 'image') return 'image'
  if (mediaType.startsWith('video/') || kind === 'video') return 'video'
  if (mediaType.startsWith('audio/')) return 'audio'
  if (kind === 'presentation') return 'file'
  return mediaType.startsWith('text/') || mediaType === 'application/json' || kind === 'note' ? 'text' : 'file'
}
