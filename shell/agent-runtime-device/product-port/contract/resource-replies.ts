/*
 * Compares the device's replies about resources with what was asked for, and refuses those that
 * speak of another scope or other changes. Both checks return nothing, so a reply may be used once
 * they have come back without throwing.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductResourceChangeSetReceipt, ResourceScope } from '@quillstead/types/resources'
import { type ProductRequest, refuse } from './primitives.ts'

/** A conversation works with the resources of its workspace, or with its own when it belongs to none. */
export function assertResourceScopeAuthority(
  { project_id, conversation_scope_id }: ResourceScope,
  { workspace_id, conversation_id }: Pick<ProductConversation, 'workspace_id' | 'conversation_id'>,
): void {
  // Exactly one of the two ids may be there. The other has to be undefined; a null in its place is
  // a mismatch.
  const isExpected = workspace_id
    ? project_id === workspace_id && conversation_scope_id === undefined
    : project_id === undefined && conversation_scope_id === conversation_id
  if (!isExpected) refuse('RESOURCE_SCOPE_AUTHORITY_MISMATCH')
}

/** A receipt tells of the requested changes in their order. */
export function assertResourceChangeSetReceiptIdentity(
  { mutations }: Pick<ProductResourceChangeSetReceipt, 'mutations'>,
  request: ProductRequest,
): void {
  // The cast tests nothing: `mutations` must be known to be a list by now.
  const requested = request.mutations as readonly ProductRequest[]
  // Equal lengths come first, so each index below has its request.
  const isExpected =
    mutations.length === requested.length &&
    mutations.every(({ mutation_key, node, artifact_version_id }, index) => {
      const expected = requested[index]!
      // An edit is requested by its session and names no node, so the receipt's node isn't
      // compared.
      const isPublished = expected.operation === 'publish_edit'
      const hasVersion = isPublished || expected.operation === 'create_file'
      return (
        mutation_key === expected.mutation_key &&
        (isPublished || node.node_id === expected.node_id) &&
        (!hasVersion || artifact_version_id === expected.artifact_version_id)
      )
    })
  if (!isExpected) refuse('RESOURCE_RESPONSE_IDENTITY_MISMATCH')
}
