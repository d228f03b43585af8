/*
 * Converts file references, their targets, scopes and sources between records and protocol
 * messages. On the way out a reference is validated first, then its target, scope and source are
 * converted one by one; the exported parts also serve requests that carry no whole reference. On
 * the way in the schema is checked first, then the source, the target, the scope and the revision,
 * and the first fault decides the error. The two source switches mirror each other except for
 * archive attachments, which can be read but not written.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  FileQueryScope,
  type FileQueryReference,
  type FileQueryReferenceSchema,
  type FileQuerySource,
  type FileQuerySourceSchema,
} from '@quillstead/agent-protocol/file_query'
import type { FileQueryTarget, FileReference, FileScope, FileSource } from '@quillstead/types/file-reference'
import { FileQueryProtocolError } from './file-query-rules.ts'
import { FILE_REFERENCE_SCHEMA, fileQueryTarget, validateFileReference } from './file-reference.ts'
import { enumWords, ifSet } from './product-record.ts'
import { invalid, nonEmpty, required, uuid } from './scalars.ts'

/** File references as messages of the protocol, and back. */

export function fileReferenceToWire(reference: FileReference) {
  // Checks the reference against the target it names itself, which proves it well formed but not
  // that it belongs to a given query. Callers with a query target compare that on their own.
  validateFileReference(reference, fileQueryTarget(reference))
  const { schema, scope, source, revision } = reference
  // The check with satisfies holds the object to the message's shape but keeps its narrower
  // inferred type for callers.
  return {
    schema,
    ...fileTargetToWire(reference),
    scope: fileScopeToWire(scope),
    source: fileSourceToWire(source),
    revision,
  } satisfies MessageInitShape<typeof FileQueryReferenceSchema>
}

export function fileTargetToWire(target: FileQueryTarget) {
  // Refuses a target that has both identifiers or neither, so the choice below has one of them to
  // work with. The result has just one key, which matters because callers spread it into larger
  // objects.
  const { conversation_id, workspace_id } = fileQueryTarget(target)
  return conversation_id === undefined
    ? { workspaceId: identifier(workspace_id, 'workspace id') }
    : { conversationId: identifier(conversation_id, 'conversation id') }
}

/**
 * Keyed by unknown so that words outside the type can be looked up too. A Map gives undefined for
 * 'home', and also for a word like 'constructor' that a plain object would find on its prototype.
 */
const SCOPES: ReadonlyMap<unknown, FileQueryScope> = new Map<FileScope, FileQueryScope>([
  ['conversation', FileQueryScope.CONVERSATION],
  ['project', FileQueryScope.PROJECT],
  ['work', FileQueryScope.WORK],
])

export function fileScopeToWire(scope: FileScope): FileQueryScope {
  // Turns the undefined of an unknown word into a refusal under the name 'file scope'.
  return required(SCOPES.get(scope), 'file scope')
}

type SourceIdentity = MessageInitShape<typeof FileQuerySourceSchema>['identity']

/**
 * The wire source is a message with one choice field, hence the extra layer around the converted
 * identity.
 */
export function fileSourceToWire(source: FileSource): { identity: SourceIdentity } {
  return { identity: sourceToWire(source) }
}

/** The identifiers of a reference may be of any version, but those that are sent may not. */
function sourceToWire(source: FileSource): SourceIdentity {
  switch (source.kind) {
    case 'attachment': {
      const messageId = identifier(source.message_id, 'message id')
      const contentId = identifier(source.content_id, 'content id')
      return { case: 'attachment', value: { messageId, contentId } }
    }
    case 'legacy_attachment':
      // Archive attachments arrive from the wire but are not sent back, so this kind throws even
      // for a valid reference.
      return invalid('archive files require their original Product owner')
    case 'artifact':
      return { case: 'artifact', value: identifier(source.artifact_id, 'artifact id') }
    case 'resource':
      return { case: 'resource', value: identifier(source.node_id, 'resource id') }
    case 'native':
      // The path goes out as it stands; the callers in this package's request and reference
      // builders validate it beforehand.
      return { case: 'nativePath', value: source.path }
    case 'native_document': {
      // This message holds its identifiers as bare strings, unlike the attachment above, so the
      // checked value is taken out of its wrapper.
      const grantId = identifier(source.grant_id, 'native document grant id').value
      const documentId = identifier(source.document_id, 'native document id').value
      return { case: 'nativeDocument', value: { grantId, documentId } }
    }
    case 'hosted': {
      const projectId = identifier(source.project_id, 'project id')
      return { case: 'hosted', value: { projectId, path: source.path } }
    }
    case 'hosted_creation': {
      const { project_id, run_id, attempt_id, capture_id, path } = source
      const projectId = { value: project_id }
      const execution = { runId: { value: run_id }, attemptId: { value: attempt_id }, captureId: { value: capture_id } }
      return { case: 'hostedCreation', value: { projectId, ...execution, path } }
    }
    case 'native_creation': {
      const invocationId = identifier(source.invocation_id, 'invocation id')
      return { case: 'nativeCreation', value: { invocationId, path: source.path } }
    }
    // The type rules this out, but a record built from loose data can still hold another kind at
    // run time.
    default:
      return invalid('file source')
  }
}

/**
 * Gives a checked identifier in the wrapper the messages use. An undefined value is passed on as
 * undefined, not as a wrapper around it, so that it is refused as missing under the given field
 * name.
 */
function identifier(value: string | undefined, field: string): { value: string } {
  return { value: uuid(value === undefined ? undefined : { value }, field) }
}

const fileScope = enumWords(FileQueryScope, 'file query variant')

export function fileReferenceFromWire(message: FileQueryReference): FileReference {
  if (message.schema !== FILE_REFERENCE_SCHEMA) invalid('file reference schema')
  // Read before the object below is built, so a message lacking both source and target is refused
  // for its source. The rest follows in the order of the keys: target, scope, revision.
  const source = sourceFromWire(required(message.source, 'file source'))
  return {
    schema: FILE_REFERENCE_SCHEMA,
    ...targetFromWire(message),
    scope: fileScope(message.scope),
    source,
    revision: nonEmpty(message.revision, 'file revision'),
  }
}

/**
 * Takes exactly one of the two identifiers. A malformed one is refused by name, while having both
 * or neither throws the general protocol error.
 */
function targetFromWire(message: FileQueryReference): FileQueryTarget {
  const conversation_id = ifSet(message.conversationId, (value) => uuid(value, 'conversation id'))
  const workspace_id = ifSet(message.workspaceId, (value) => uuid(value, 'workspace id'))
  // Returns only the key that is set, so the reference has no second key with the value undefined.
  if (conversation_id !== undefined && workspace_id === undefined) return { conversation_id }
  if (workspace_id !== undefined && conversation_id === undefined) return { workspace_id }
  throw new FileQueryProtocolError()
}

function sourceFromWire({ identity }: FileQuerySource): FileSource {
  switch (identity.case) {
    case 'legacyAttachment': {
      const message_id = uuid(identity.value.messageId, 'message id')
      // A bare string on the wire, so it is wrapped here to suit uuid, which takes the message
      // form. The native document below needs the same.
      const attachment_id = uuid({ value: identity.value.attachmentId }, 'attachment id')
      return { kind: 'legacy_attachment', message_id, attachment_id }
    }
    case 'attachment': {
      const message_id = uuid(identity.value.messageId, 'message id')
      return { kind: 'attachment', message_id, content_id: uuid(identity.value.contentId, 'content id') }
    }
    case 'artifact':
      return { kind: 'artifact', artifact_id: uuid(identity.value, 'artifact id') }
    case 'resource':
      return { kind: 'resource', node_id: uuid(identity.value, 'resource id') }
    case 'hosted': {
      const project_id = uuid(identity.value.projectId, 'project id')
      // An unset string arrives as the empty string, so the test for emptiness is also what
      // catches a path that was never sent.
      return { kind: 'hosted', project_id, path: nonEmpty(identity.value.path, 'hosted path') }
    }
    case 'hostedCreation':
      return {
        kind: 'hosted_creation',
        project_id: uuid(identity.value.projectId, 'project id'),
        run_id: uuid(identity.value.runId, 'run id'),
        attempt_id: uuid(identity.value.attemptId, 'attempt id'),
        capture_id: uuid(identity.value.captureId, 'capture id'),
        path: nonEmpty(identity.value.path, 'hosted path'),
      }
    case 'nativeCreation': {
      const invocation_id = uuid(identity.value.invocationId, 'invocation id')
      // Shares its field name with the plain native path below, so a refusal does not tell the two
      // kinds apart.
      return { kind: 'native_creation', invocation_id, path: nonEmpty(identity.value.path, 'native path') }
    }
    case 'nativePath':
      return { kind: 'native', path: nonEmpty(identity.value, 'native path') }
    case 'nativeDocument': {
      const grant_id = uuid({ value: identity.value.grantId }, 'native document grant id')
      const document_id = uuid({ value: identity.value.documentId }, 'native document id')
      return { kind: 'native_document', grant_id, document_id }
    }
    // Reached when no identity is set, as in an empty source message.
    default:
      return invalid('file source identity')
  }
}
