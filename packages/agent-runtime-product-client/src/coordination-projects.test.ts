/*
 * Checks the decoding of coordination projects from real bytes: each case encodes a message with
 * the protobuf schema and reads it back through decodeCoordinationProjectPage. A valid base
 * project is spread with the part under test, so a refusal can only come from that part. Strict
 * equality is used for results because it tells a missing key from one set to undefined.
 */
import { ListCoordinationProjectsResponseSchema } from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { decodeCoordinationProjectPage } from './coordination-projects.ts'
import { encode, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'

const project = {
  projectId: id(1),
  tenantId: id(2),
  ownerPrincipalId: id(3),
  title: 'Move',
  revision: 4n,
  createdAt: TIME,
  updatedAt: TIME,
}
const assignment = { assignmentId: id(5), conversationId: id(6), startsAt: TIME }
const lease = { leaseId: id(7), holderConversationId: id(6), fencingToken: 8n, acquiredAt: TIME, expiresAt: TIME }

const decodePage = (page: object) => decodeCoordinationProjectPage(encode(ListCoordinationProjectsResponseSchema, page))
/**
 * Even a single project travels inside a page, as the page decoder is the entry point under test.
 */
const decode = (part: object) => decodePage({ projects: [{ ...project, ...part }] }).projects[0]

describe('a project', () => {
  const record = {
    schema_version: 'quillstead.product.agent.v1',
    project_id: uuid(1),
    tenant_id: uuid(2),
    owner_principal_id: uuid(3),
    title: 'Move',
    revision: '4',
    created_at: TIME_TEXT,
    updated_at: TIME_TEXT,
  }

  it('tells which conversation controls it, if any', () => {
    expect(decode({})).toStrictEqual(record)
    // An identifier message with an empty value counts as absent: the expected assignment has no
    // superseded_by.
    const controllerAssignment = { ...assignment, supersededBy: { value: '' } }
    expect(decode({ controllerAssignment, coordinationLease: lease })).toStrictEqual({
      ...record,
      controller_assignment: { assignment_id: uuid(5), conversation_id: uuid(6), starts_at: TIME_TEXT },
      coordination_lease: {
        lease_id: uuid(7),
        holder_conversation_id: uuid(6),
        fencing_token: '8',
        acquired_at: TIME_TEXT,
        expires_at: TIME_TEXT,
      },
    })
  })

  // The third row is the counterpart of the empty supersededBy above: 'A' is neither empty nor a
  // UUID, so an optional field is still refused when it is malformed.
  test.each([
    [{ revision: 0n }, 'revision'],
    [{ title: '' }, 'title'],
    [{ controllerAssignment: { ...assignment, supersededBy: { value: 'A' } } }, 'controller superseded_by'],
    [{ coordinationLease: { ...lease, fencingToken: 0n } }, 'lease fencing_token'],
    [{ coordinationLease: { ...lease, expiresAt: undefined } }, 'lease expires_at'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(`Project ${field}`)
  })
})

test('a page of projects says where the next one begins', () => {
  const head = { schema_version: 'quillstead.product.agent.v1', projects: [] }
  // An empty reply still gives a projects array, but no next_cursor key.
  expect(decodePage({})).toStrictEqual(head)
  expect(decodePage({ nextCursor: { updatedAt: TIME, projectId: id(1) } })).toStrictEqual({
    ...head,
    next_cursor: { updated_at: TIME_TEXT, project_id: uuid(1) },
  })
})
