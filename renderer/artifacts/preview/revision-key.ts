import type { PreviewArtifact } from '../model/preview-artifact.ts'

/** Changes whenever the preview has to read the artifact again. */
export function artifactRevisionKey(artifact: PreviewArtifact): string {
  if (artifact.runtimeFileRevision) return artifact.runtimeFileRevision
  const { origin } = artifact
  return [
    artifact.id,
    artifact.runtimeVersion,
    artifact.runtimeContentRef?.sha256,
    artifact.path,
    artifact.localPath,
    artifact.relativePath,
    artifact.kind,
    artifact.mimeType,
    artifact.size,
    artifact.updatedAt,
    artifact.availability,
    artifact.previewUrl,
    artifact.downloadUrl,
    origin?.eventId,
    origin?.messageId,
    origin?.runId,
    origin?.turnId,
    origin?.clientMessageId,
    origin?.source,
    origin?.operation,
  ].join('|')
}
