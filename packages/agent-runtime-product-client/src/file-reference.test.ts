/*
 * Tests which file references are accepted for a target, how their comparison keys are built and
 * how their target is found. Most cases lay one changed part over a single valid conversation
 * reference, so a refusal can be traced to that part. The tables pair scopes with source kinds and
 * try the limits of identifiers, revisions and paths. All of it works on plain records, without
 * wire messages.
 */
import type { FileQueryTarget } from '@quillstead/types/file-reference'
import { describe, expect, it, test } from 'vitest'
import { FileQueryProtocolError } from './file-query-rules.ts'
import { fileIdentityKey, fileQueryTarget, fileReferenceKey, validateFileReference } from './file-reference.ts'
import { uuid } from './messages.fixture.ts'

const conversation = { conversation_id: uuid(1) }
const workspace = { workspace_id: uuid(2) }
const attachment = { kind: 'attachment', message_id: uuid(3), content_id: uuid(4) } as const
const resource = { kind: 'resource', node_id: uuid(5) } as const
/**
 * Makes a source from a path alone, so the path tables below can vary nothing else.
 */
const nativeFile = (path: string) => ({ kind: 'native', path }) as const

const reference = {
  schema: 'quillstead.file-reference.v1',
  ...conversation,
  scope: 'conversation',
  source: attachment,
  revision: 'r1',
} as const

describe('a file reference', () => {
  // Both parameters are loosely typed so that rows can break the shape. The cast hides this from
  // the compiler and leaves the refusal to the validator.
  const validate = (part: object, target: object = conversation) =>
    validateFileReference({ ...reference, ...part }, target as FileQueryTarget)

  const execution = { project_id: uuid(6), run_id: uuid(7), attempt_id: uuid(8), capture_id: uuid(9) }
  // The first row shows that an extra key such as name does not harm an attachment. The artifact
  // row has an identifier of version 0, which a reference may hold.
  test.each([
    ['conversation', { ...attachment, name: 'more than needed' }],
    ['conversation', { kind: 'legacy_attachment', message_id: uuid(3), attachment_id: uuid(4) }],
    ['conversation', { kind: 'artifact', artifact_id: '018f3c5e-7b1a-0c2d-03e4-0123456789ab' }],
    ['project', resource],
    ['work', resource],
    ['project', nativeFile('a/b.txt')],
    ['project', { kind: 'native_document', grant_id: uuid(3), document_id: uuid(4) }],
    ['project', { kind: 'hosted', project_id: uuid(3), path: 'a' }],
    ['conversation', { kind: 'hosted_creation', ...execution, path: 'a' }],
    ['conversation', { kind: 'native_creation', invocation_id: uuid(3), path: 'a' }],
  ])('of scope %s may have the source %o', (scope, source) => {
    expect(() => validate({ scope, source })).not.toThrow()
  })

  // Rows fail for a scope that does not suit the kind, a key too many or too few, or a bad
  // identifier. The kind 'constructor' is a name every plain object inherits, so a careless table
  // lookup would find something for it.
  test.each([
    ['project', attachment],
    ['conversation', resource],
    ['work', nativeFile('a')],
    ['home', attachment],
    ['project', { kind: 'native_document', grant_id: uuid(3), document_id: uuid(4), path: 'a' }],
    ['project', { kind: 'hosted', project_id: uuid(3) }],
    ['conversation', { kind: 'constructor' }],
    ['conversation', { ...attachment, message_id: '00000000-0000-0000-0000-000000000000' }],
    ['conversation', { ...attachment, message_id: uuid(10).toUpperCase() }],
    ['conversation', null],
  ])('of scope %s is refused with the source %o', (scope, source) => {
    expect(() => validate({ scope, source })).toThrow(FileQueryProtocolError)
  })

  it('belongs to the target that it was made for', () => {
    // The undefined value overrides the conversation of the base reference and counts as absent,
    // which leaves the workspace as the one target.
    const inWorkspace = { conversation_id: undefined, ...workspace, source: resource }
    expect(() => validate({ ...inWorkspace, scope: 'project' }, workspace)).not.toThrow()
    // The same resource is accepted with scope work in a conversation, so it is the workspace
    // target that rules this scope out.
    expect(() => validate({ ...inWorkspace, scope: 'work' }, workspace)).toThrow(FileQueryProtocolError)
    // The pairs cover a target of the other type, another conversation, both identifiers on one or
    // both sides, none at all, and an identifier that matches but is malformed. Equality alone is
    // therefore not enough.
    for (const [part, target] of [
      [{}, workspace],
      [{}, { conversation_id: uuid(2) }],
      [workspace, conversation],
      [workspace, { ...conversation, ...workspace }],
      [{ conversation_id: undefined }, {}],
      [{ conversation_id: 'c1' }, { conversation_id: 'c1' }],
    ] as const) {
      expect(() => validate(part, target)).toThrow(FileQueryProtocolError)
    }
  })

  // The last row shows that length is counted in bytes: 'é' takes two in UTF-8, so 129 of them
  // make 258 and are refused, while 128 make 256 and pass.
  test.each([
    { schema: 'quillstead.file-reference.v2' },
    { revision: '' },
    { revision: 'a\tb' },
    { revision: 'é'.repeat(129) },
  ])('is refused with %o', (part) => {
    expect(() => validate(part)).toThrow(FileQueryProtocolError)
    expect(() => validate({ revision: 'é'.repeat(128) })).not.toThrow()
  })

  // Refused are empty, '.' and '..' segments, backslashes and control characters, including the
  // one at 7f. The last path has 2,049 two-byte letters, 4,098 bytes in all.
  test.each(['', '/a', 'a/', 'a//b', './a', 'a/../b', 'a\\b', 'a\nb', 'a\u007fb', 'é'.repeat(2049)])(
    'is refused with the path %o',
    (path) => {
      expect(() => validate({ scope: 'project', source: nativeFile(path) })).toThrow(FileQueryProtocolError)
    },
  )

  // Dots are refused only as whole '.' or '..' segments, so '.hidden' and '...' are ordinary
  // names. The second path is exactly 4,096 bytes long.
  test.each(['a b/.hidden/...', 'é'.repeat(2048)])('may have the path %o', (path) => {
    expect(() => validate({ scope: 'project', source: nativeFile(path) })).not.toThrow()
  })

  it('is a record', () => {
    // The empty array matters because typeof calls it an object, as it does null, so neither is
    // caught by that test alone.
    for (const value of [undefined, null, [], 'reference']) {
      const refusal = expect.objectContaining({
        name: 'FileQueryProtocolError',
        message: 'File query response identity or shape is invalid',
      })
      expect(() => validateFileReference(value, conversation)).toThrow(refusal)
    }
  })
})

it('makes keys by which files and their versions are compared', () => {
  // The key is JSON text of scope, kind and the values of the source in order. Quoting keeps
  // values apart whatever characters a path contains.
  expect(fileIdentityKey(reference)).toBe(JSON.stringify(['conversation', 'attachment', [uuid(3), uuid(4)]]))
  expect(fileIdentityKey({ scope: 'project', source: nativeFile('a/é') })).toBe('["project","native",["a/é"]]')
  const { schema, revision } = reference
  // The null holds the place of the absent workspace, so a conversation and a workspace with equal
  // identifiers give different keys. The identity key is nested as a string, and the revision at
  // the end tells versions of one file apart.
  const key = [schema, uuid(1), null, fileIdentityKey(reference), revision]
  expect(fileReferenceKey(reference)).toBe(JSON.stringify(key))
})

it('finds the one target of a reference', () => {
  expect(fileQueryTarget(reference)).toEqual(conversation)
  // An undefined conversation is treated as not there, so the workspace is the one target.
  expect(fileQueryTarget({ ...reference, conversation_id: undefined, ...workspace })).toEqual(workspace)
  // The type does not allow both identifiers, hence the cast by way of unknown to reach the check
  // at run time.
  const withBoth = { ...conversation, ...workspace } as unknown as FileQueryTarget
  expect(() => fileQueryTarget(withBoth)).toThrow('Exactly one file query context is required')
})
