/*
 * Builds the requests that the sharing code sends to the device, and gives the type of the
 * function that sends them.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type LocalHostedSharingReply,
  type LocalHostedSharingRequest,
  LocalHostedSharingRequestSchema,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { requireIdentifier } from '../hosted/require-identifier.ts'

/** Asks the owner's device, which is the home of what they share. */
export type SharingTransport = (request: LocalHostedSharingRequest) => Promise<LocalHostedSharingReply>
export type SharingAction = NonNullable<MessageInitShape<typeof LocalHostedSharingRequestSchema>['action']>

/**
 * Both ids go through requireIdentifier before the message is built. An undefined operation id
 * leaves its field unset instead of being checked.
 */
export function sharingRequest(
  workspaceId: string,
  operationId: string | undefined,
  action: SharingAction,
): LocalHostedSharingRequest {
  return create(LocalHostedSharingRequestSchema, {
    workspaceId: { value: requireIdentifier(workspaceId) },
    operationId: operationId === undefined ? undefined : { value: requireIdentifier(operationId) },
    action,
  })
}
