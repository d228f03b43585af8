/*
 * Maps an entry of a file list to the artifact that the preview works with, without reading any
 * content. The kind of source decides the id and whether a node id is added, and kindOf picks the
 * way of showing it. Fields that may be missing get a neutral value or are left out.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { fileReferenceIdentityKey, fileReferenceRevisionKey } from '../../workspace-files/file-reference-keys.ts'
import { type PreviewArtifact, RUNTIME_SEMANTIC_KINDS } from '../model/preview-artifact.ts'

/** A file of a list, for the preview. */
export function previewArtifactFromQueryFile(entry: FileEntry, workspaceId: string): PreviewArtifact {
  const { file_ref, name, media_type, byte_length, semantic_kind, availability } = entry
  const { source, conversation_id } = file_ref
  // Some sources have no path. The title still names the file then, and relativePath is left out.
  const path = 'path' in source ? source.path : ''
  // Also serves as createdAt when associated_at_ms is null. That test is for null alone, so a time
  // of 0 counts as a real one.
  const updatedAt = new Date(entry.modified_at_ms).toISOString()
  return {
    id: source.kind === 'artifact' ? source.artifact_id : fileReferenceIdentityKey(file_ref),
    ...(conversation_id && { sessionId: conversation_id }),
    workspaceId,
    kind: kindOf(media_type ?? '', semantic_kind),
    title: name,
    path,
    ...(path && { relativePath: path }),
    mimeType: media_type || 'application/octet-stream',
    size: byte_length ?? 0,
    availability: availability === 'unavailable' ? 'missing' : 'available',
    source: 'agent-runtime',
    backing: 'runtime',
    createdAt: entry.associated_at_ms === null ? updatedAt : new Date(entry.associated_at_ms).toISOString(),
    updatedAt,
    semanticKind: RUNTIME_SEMANTIC_KINDS.find((kind) => kind === semantic_kind) ?? 'other',
    runtimeFileRevision: fileReferenceRevisionKey(file_ref),
    ...(source.kind === 'resource' && { runtimeResourceNodeId: source.node_id }),
  }
}

function kindOf(mediaType: string, semanticKind: string | null): PreviewArtifact['kind'] {
  // The order decides when the two disagree: 'video/mp4' with the semantic kind 'image' is an
  // image, because this line comes first.
  if (mediaType.startsWith('image/') || semanticKind === 'image') return 'image'
  if (mediaType.startsWith('video/') || semanticKind === 'video') return 'video'
  if (mediaType.startsWith('audio/')) return 'audio'
  return mediaType.startsWith('text/') || semanticKind === 'note' ? 'text' : 'file'
}
