import type {
  FileIdentity,
  FileQueryTarget,
  FileReference,
  FileScope,
  FileSourceKind,
} from '@quillstead/types/file-reference'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import { ensure, isPath, isText, membersOf } from './file-query-rules.ts'

export const FILE_REFERENCE_SCHEMA = 'quillstead.file-reference.v1'
const MAX_REVISION_BYTES = 256

/** Refuses a reference that breaks a rule, or that was made for another target. */
export function validateFileReference(reference: unknown, target: FileQueryTarget): asserts reference is FileReference {
  const { schema, conversation_id, workspace_id, revision } = membersOf<FileReference>(reference)
  ensure(schema === FILE_REFERENCE_SCHEMA)
  ensure(conversation_id === target.conversation_id && workspace_id === target.workspace_id)
  ensure(isText(revision, MAX_REVISION_BYTES))
  validateFileIdentity(reference, target)
}

export function validateFileIdentity(identity: unknown, target: FileQueryTarget): asserts identity is FileIdentity {
  const { scope, source } = membersOf<FileIdentity>(identity)
  const { conversation_id, workspace_id } = target
  ensure((conversation_id === undefined) !== (workspace_id === undefined))
  ensure(isRuntimeIdentifier(conversation_id ?? workspace_id))
  ensure(scope === 'project' || (workspace_id === undefined && (scope === 'conversation' || scope === 'work')))
  validateSource(source, scope)
}

/** Equal for two references or identities exactly when they mean the same file, in whatever version. */
export function fileIdentityKey({ scope, source }: FileIdentity): string {
  const members: Partial<Record<string, string>> = source
  const identifying = SOURCES.get(source.kind)?.members ?? ['path']
  return JSON.stringify([scope, source.kind, identifying.map((member) => members[member])])
}

/** Equal for two references exactly when they mean the same version of a file, seen from the same target. */
export function fileReferenceKey(reference: FileReference): string {
  const { schema, conversation_id, workspace_id, revision } = reference
  return JSON.stringify([schema, conversation_id ?? null, workspace_id ?? null, fileIdentityKey(reference), revision])
}

/** The target that a reference was made for. */
export function fileQueryTarget({ conversation_id, workspace_id }: FileQueryTarget): FileQueryTarget {
  if (conversation_id && !workspace_id) return { conversation_id }
  if (workspace_id && !conversation_id) return { workspace_id }
  throw new Error('Exactly one file query context is required')
}

/** The name under which pages know it. */
export { fileQueryTarget as fileReferenceTarget }

/** Equal for two targets exactly when they name the same conversation or the same workspace. */
export function fileTargetKey({ conversation_id, workspace_id }: FileQueryTarget): string {
  return JSON.stringify([conversation_id ?? null, workspace_id ?? null])
}

interface SourceRule {
  scopes: readonly FileScope[]
  /** What tells files of this kind apart: a path by that name, and identifiers. */
  members: readonly string[]
}

const SOURCES: ReadonlyMap<unknown, SourceRule> = new Map<FileSourceKind, SourceRule>([
  ['attachment', { scopes: ['conversation'], members: ['message_id', 'content_id'] }],
  ['legacy_attachment', { scopes: ['conversation'], members: ['message_id', 'attachment_id'] }],
  ['artifact', { scopes: ['conversation'], members: ['artifact_id'] }],
  ['resource', { scopes: ['project', 'work'], members: ['node_id'] }],
  ['native', { scopes: ['project'], members: ['path'] }],
  ['native_document', { scopes: ['project'], members: ['grant_id', 'document_id'] }],
  ['hosted', { scopes: ['project'], members: ['project_id', 'path'] }],
  [
    'hosted_creation',
    { scopes: ['conversation'], members: ['project_id', 'run_id', 'attempt_id', 'capture_id', 'path'] },
  ],
  ['native_creation', { scopes: ['conversation'], members: ['invocation_id', 'path'] }],
])

function validateSource(source: unknown, scope: FileScope): void {
  const values = membersOf<Record<string, unknown>>(source)
  const rule = SOURCES.get(values.kind)
  ensure(rule !== undefined && rule.scopes.includes(scope))
  ensure(rule.members.every((member) => (member === 'path' ? isPath : isRuntimeIdentifier)(values[member])))
  // A granted document carries nothing else, such as the path that it has on this computer.
  if (values.kind === 'native_document') ensure(Object.keys(values).length === rule.members.length + 1)
}
