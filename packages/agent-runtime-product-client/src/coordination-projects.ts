/*
 * Decodes a page of coordination projects from protobuf bytes into plain product records. The page
 * decoder maps each project through productCoordinationProject, which in turn converts the
 * controller assignment and the lease if they are set. Checks throw on the first bad field, so one
 * invalid project refuses the page. Their labels start with "Project", and the tests compare them
 * word for word.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import { ListCoordinationProjectsResponseSchema } from '@quillstead/agent-protocol/runtime'
import type {
  ProductCoordinationProject,
  ProductCoordinationProjectPage,
  ProjectControllerAssignment,
  ProjectCoordinationLease,
} from '@quillstead/types/coordination-projects'
import { ifSet, withoutAbsent } from './product-record.ts'
import { nonEmpty, optionalTimestamp, optionalUuid, positive, PRODUCT_SCHEMA, timestamp, uuid } from './scalars.ts'

export function decodeCoordinationProjectPage(bytes: Uint8Array): ProductCoordinationProjectPage {
  const reply = decodeReply(ListCoordinationProjectsResponseSchema, bytes)
  // When next_cursor is present, it needs both its update time and its project id; when it is
  // absent, the key is left out.
  return withoutAbsent<ProductCoordinationProjectPage>({
    schema_version: PRODUCT_SCHEMA,
    projects: reply.projects.map(productCoordinationProject),
    next_cursor: ifSet(reply.nextCursor, (cursor) => ({
      updated_at: timestamp(cursor.updatedAt, 'Project page updated_at'),
      project_id: uuid(cursor.projectId, 'Project page project_id'),
    })),
  })
}

/**
 * Assignment and lease are independent: either may be missing without the other being refused. The
 * revision must be above zero and comes out as decimal text, 4n as '4', which keeps 64-bit values
 * exact in JSON.
 */
export function productCoordinationProject(project: protocol.CoordinationProject): ProductCoordinationProject {
  return withoutAbsent<ProductCoordinationProject>({
    schema_version: PRODUCT_SCHEMA,
    project_id: uuid(project.projectId, 'Project project_id'),
    tenant_id: uuid(project.tenantId, 'Project tenant_id'),
    owner_principal_id: uuid(project.ownerPrincipalId, 'Project owner_principal_id'),
    title: nonEmpty(project.title, 'Project title'),
    revision: positive(project.revision, 'Project revision'),
    controller_assignment: ifSet(project.controllerAssignment, controllerAssignment),
    coordination_lease: ifSet(project.coordinationLease, coordinationLease),
    created_at: timestamp(project.createdAt, 'Project created_at'),
    updated_at: timestamp(project.updatedAt, 'Project updated_at'),
    archived_at: optionalTimestamp(project.archivedAt),
  })
}

/**
 * An assignment may be open-ended, so expiry and supersession are optional. A supersededBy message
 * with an empty value is treated as not set, whereas a malformed one is refused.
 */
function controllerAssignment(assignment: protocol.ProjectControllerAssignment): ProjectControllerAssignment {
  return withoutAbsent<ProjectControllerAssignment>({
    assignment_id: uuid(assignment.assignmentId, 'Project controller assignment_id'),
    conversation_id: uuid(assignment.conversationId, 'Project controller conversation_id'),
    starts_at: timestamp(assignment.startsAt, 'Project controller starts_at'),
    expires_at: optionalTimestamp(assignment.expiresAt),
    superseded_at: optionalTimestamp(assignment.supersededAt),
    superseded_by: optionalUuid(assignment.supersededBy, 'Project controller superseded_by'),
  })
}

/**
 * A lease, once present, must be complete, including its expiry, so no key can be absent and
 * withoutAbsent is not needed. A fencing token of 0 is refused.
 */
function coordinationLease(lease: protocol.ProjectCoordinationLease): ProjectCoordinationLease {
  return {
    lease_id: uuid(lease.leaseId, 'Project lease_id'),
    holder_conversation_id: uuid(lease.holderConversationId, 'Project lease holder_conversation_id'),
    fencing_token: positive(lease.fencingToken, 'Project lease fencing_token'),
    acquired_at: timestamp(lease.acquiredAt, 'Project lease acquired_at'),
    expires_at: timestamp(lease.expiresAt, 'Project lease expires_at'),
  }
}
