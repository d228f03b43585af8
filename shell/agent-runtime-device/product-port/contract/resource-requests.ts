/*
 * Tests, before a command is made of it, that a write request has all the members its method
 * needs. `REQUIRED` holds the rules as data: the method picks an entry, the request is held
 * against its members, and where there is a list, its items are held against the members of their
 * own operation. Whatever is present is also tested for its form, whether required or not. Only a
 * missing member or wrong form is found here; the request is neither changed nor returned.
 */
import { NODE_OPERATIONS, type RESOURCE_COMMANDS } from '@quillstead/native-device-host/control-plane/resource-commands'
import { isSha256, normalizedContentRef } from './content-references.ts'
import { isDateTime, isRecord, type ProductRequest, refuse } from './primitives.ts'

export type ResourceWriteMethod = keyof typeof RESOURCE_COMMANDS

/**
 * Refuses a write of resources or file edits that lacks something. In its command that would be empty, and the device
 * would take it for what was meant. How identifiers and numbers look is tested by now.
 */
export function assertWholeResourceRequest(method: ResourceWriteMethod, request: ProductRequest): void {
  const { members, list, items = {} } = REQUIRED[method]
  // Only `mutateResourceNode` names its operation on the request itself. Own keys alone count, so
  // a name such as 'toString', which objects inherit, isn't taken for an operation.
  const isKnown = method !== 'mutateResourceNode' || Object.hasOwn(NODE_OPERATIONS, String(request.operation))
  // An empty list passes, since there is no item that could lack something.
  const isWhole = isKnown && hasAll(request, members) && (!list || eachHasAll(request[list], items))
  if (!isWhole) refuse('PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH')
}

interface Required {
  members: readonly string[]
  /** A list, and what its items must have, by their operation. */
  list?: string
  items?: Readonly<Record<string, readonly string[]>>
}

/**
 * These two lists must stand before `REQUIRED`, which spreads them while the module loads.
 */
const NEW_NODE = ['node_id', 'name', 'sort_key']
const NEW_FILE = [...NEW_NODE, 'artifact_id', 'artifact_version_id', 'content_ref']

/**
 * The type demands an entry for each write method, so a new method can't be added without its
 * rules.
 */
const REQUIRED: Readonly<Record<ResourceWriteMethod, Required>> = {
  mutateResourceNode: { members: ['change_set_id', 'expected_revision', 'node_id'] },
  createResourceFile: { members: ['change_set_id', 'expected_revision', ...NEW_FILE] },
  commitResourceChangeSet: {
    members: ['change_set_id', 'expected_revision'],
    list: 'mutations',
    items: {
      create_folder: ['mutation_key', ...NEW_NODE],
      create_file: ['mutation_key', ...NEW_FILE],
      publish_edit: [
        'mutation_key',
        'command_id',
        'session_id',
        'expected_session_revision',
        'expected_file_version',
        'artifact_version_id',
      ],
      rename: ['mutation_key', 'node_id', 'name'],
      move: ['mutation_key', 'node_id', 'name'],
      trash: ['mutation_key', 'node_id'],
      restore: ['mutation_key', 'node_id', 'name'],
    },
  },
  beginFileEdit: { members: ['session_id', 'file_node_id', 'base_version', 'format_adapter', 'expires_at'] },
  applyFileEdits: {
    members: ['operation_id', 'expected_session_revision', 'expected_sequence'],
    list: 'operations',
    items: {
      insert: ['byte_offset', 'text'],
      replace: ['start_byte', 'end_byte', 'text'],
      delete: ['start_byte', 'end_byte'],
    },
  },
  finalizeFileEdit: { members: ['artifact_version_id', 'expected_session_revision'] },
  abortFileEdit: { members: ['expected_session_revision'] },
}

function eachHasAll(list: unknown, items: NonNullable<Required['items']>): boolean {
  if (!Array.isArray(list)) return false
  return list.every((item: unknown) => {
    // An unknown operation makes the whole request fail; it isn't skipped. This test is also what
    // entitles the next line to its `!`.
    if (!isRecord(item) || !Object.hasOwn(items, String(item.operation))) return false
    return hasAll(item, items[String(item.operation)]!)
  })
}

function hasAll(fields: ProductRequest, members: readonly string[]): boolean {
  // Called for its check alone, as the result is dropped. It runs before the test for
  // completeness, so it also meets a `content_ref` that is absent.
  if (members.includes('content_ref')) normalizedContentRef(fields.content_ref)
  // Only undefined counts as missing. An empty text is there, and passes as a `name`.
  const isComplete = members.every((name) => fields[name] !== undefined)
  // Goes through all fields, not just the required ones: an optional `expected_sha256` may be left
  // out, but once given it has to be a digest.
  return isComplete && Object.entries(fields).every(([name, value]) => value === undefined || hasForm(name, value))
}

/**
 * The form hangs on the name alone, whatever the method or operation. Names that no rule knows
 * pass.
 */
function hasForm(name: string, value: unknown): boolean {
  if (name === 'expires_at') return isDateTime(value)
  if (DIGESTS.has(name)) return isSha256(value)
  return !TEXTS.has(name) || typeof value === 'string'
}

const DIGESTS: ReadonlySet<string> = new Set(['expected_before', 'expected_after', 'expected_sha256'])
const TEXTS: ReadonlySet<string> = new Set(['name', 'sort_key', 'mutation_key', 'format_adapter', 'text'])
