import { create, toBinary } from '@bufbuild/protobuf'
import { ContextTransportNamespaceHintSchema } from '@quillstead/agent-protocol/context_transport'
import { authenticatedParticipant } from './contract/authority.ts'
import { canonicalUuid } from './contract/primitives.ts'
import type { PortParts } from './port-parts.ts'
import { getConversation } from './reads.ts'

/** What some writes must know of the conversation before the control plane prepares them. It's read anew each time. */

/** As whom the user takes part in the conversation. */
export async function activeUserParticipant(parts: PortParts, conversationId: string) {
  const conversation = await getConversation(parts, conversationId)
  return { participantId: authenticatedParticipant(conversation, parts.actor.principalId.value).participant_id }
}

/** For messages that start runs. The epoch is the one that the sender saw, whatever the conversation has reached. */
export async function transportAdmissionContext(parts: PortParts, conversationId: string, ownershipEpoch: bigint) {
  const conversation = await getConversation(parts, conversationId)
  const { participant_id } = authenticatedParticipant(conversation, parts.actor.principalId.value)
  const branchId = conversation.active_context_branch_id
  const hint = create(ContextTransportNamespaceHintSchema, {
    conversationId: { value: conversationId },
    ownershipEpoch,
    activeContextBranchId:
      branchId === undefined ? undefined : { value: canonicalUuid(branchId, 'INVALID_CONTEXT_BRANCH_ID') },
  })
  const transportNamespace = Buffer.from(toBinary(ContextTransportNamespaceHintSchema, hint)).toString('base64')
  return { participantId: participant_id, transportNamespace }
}
