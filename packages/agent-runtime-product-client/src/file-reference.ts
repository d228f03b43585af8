import type { FileQueryTarget, FileReference } from '@quillstead/types/file-reference'

/** The target that a reference was made for. */
export function fileQueryTarget(reference: FileReference): FileQueryTarget {
  const { conversation_id, workspace_id } = reference
  if (conversation_id && !workspace_id) return { conversation_id }
  if (workspace_id && !conversation_id) return { workspace_id }
  throw new Error('Exactly one file query context is required')
}

/** Equal for two targets exactly when they name the same conversation or the same workspace. */
export function fileTargetKey({ conversation_id, workspace_id }: FileQueryTarget): string {
  return JSON.stringify([conversation_id ?? null, workspace_id ?? null])
}
