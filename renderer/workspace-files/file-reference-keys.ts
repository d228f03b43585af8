import type { FileReference, FileSource } from '@quillstead/types/file-reference'
import { fileReferenceTarget, fileTargetKey } from '../shell/bridge/file-reference.ts'

/** Names a file in every version of it, as seen from one conversation or workspace. */
export function fileReferenceIdentityKey(reference: FileReference): string {
  let key = identityKeys.get(reference)
  if (key === undefined) {
    const { scope, source } = reference
    key = JSON.stringify([fileTargetKey(fileReferenceTarget(reference)), scope, source.kind, sourceIds(source)])
    identityKeys.set(reference, key)
  }
  return key
}

/** Names one version of a file. */
export function fileReferenceRevisionKey(reference: FileReference): string {
  return JSON.stringify([fileReferenceIdentityKey(reference), reference.revision])
}

/** Long lists ask for the same keys with every page and every row that is drawn. */
const identityKeys = new WeakMap<FileReference, string>()

function sourceIds(source: FileSource): string | string[] {
  switch (source.kind) {
    case 'artifact':
      return source.artifact_id
    case 'attachment':
      return [source.message_id, source.content_id]
    case 'legacy_attachment':
      return [source.message_id, source.attachment_id]
    case 'resource':
      return source.node_id
    case 'native_document':
      return [source.grant_id, source.document_id]
    case 'hosted_creation':
      return [source.project_id, source.run_id, source.attempt_id, source.capture_id, source.path]
    case 'native_creation':
      return [source.invocation_id, source.path]
    case 'hosted':
      return [source.project_id, source.path]
    default:
      return source.path
  }
}
