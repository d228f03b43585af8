/*
 * Reads a conversation's context at a given revision and sends the commands that fork it, activate
 * a branch or retract a message. The three commands take the same path: ownFields cleans the given
 * message, the status flag picks the operation, and controlConversation checks the identity and
 * matches the receipt. The view is a plain request with a check of its own, since it has no
 * command id to compare.
 */
import {
  type ActivateConversationContextBranchCommand,
  ActivateConversationContextBranchCommandSchema,
  type ForkConversationContextCommand,
  ForkConversationContextCommandSchema,
  type RetractMessageCommand,
  RetractMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { requestResult } from '../lanes/home-requests.ts'
import type { ProductRequests } from '../ports.ts'
import { controlConversation, ensureCommand, ownFields } from './command-receipts.ts'

const DEFECTS = { unnamed: 'Missing original Context identity', changed: 'Context receipt changed identity' }

export type SharedContextCommands = ReturnType<typeof createContextCommands>

/** Changes what of a conversation counts. With `status`, a command isn't sent: the home tells what became of it. */
export function createContextCommands(requests: ProductRequests) {
  return {
    view(conversationId: string, revision: bigint, messageId?: string, signal?: AbortSignal) {
      // Without a message id the field stays unset, and the check below then accepts just a reply
      // whose anchor names no message either.
      const value = {
        conversationId: { value: conversationId },
        expectedContextRevision: revision,
        messageId: messageId === undefined ? undefined : { value: messageId },
      }
      return requestResult(
        requests,
        { case: 'contextView', value },
        'contextView',
        ({ head, contextRevision, anchor }) =>
          head?.conversationId?.value === conversationId &&
          contextRevision === revision &&
          anchor?.messageId?.value === messageId,
        'Shared Context source changed identity',
        signal,
      )
    },
    async fork(given: ForkConversationContextCommand, revision: bigint, status = false, signal?: AbortSignal) {
      // Checked first, so that a command with a summary is refused before it is encoded or sent.
      ensureCommand(!given.branchSummaryRef, 'Branching cannot import a private summary')
      const command = ownFields(ForkConversationContextCommandSchema, given)
      const value = { command, expectedContextRevision: revision }
      // The name matters beyond routing: sendCommand sees the ending "Status" and then lets a
      // receipt pass without an acknowledgement.
      const kind = status ? 'forkContextStatus' : 'forkContext'
      return controlConversation(requests, { case: kind, value }, command.metadata, revision, DEFECTS, signal)
    },
    async activate(
      given: ActivateConversationContextBranchCommand,
      revision: bigint,
      status = false,
      signal?: AbortSignal,
    ) {
      const command = ownFields(ActivateConversationContextBranchCommandSchema, given)
      // The revision goes out with the command and is compared with the receipt: sent with 7n, a
      // receipt for 8n is refused. Values below 1n never get that far.
      const value = { command, expectedContextRevision: revision }
      const kind = status ? 'activateContextStatus' : 'activateContext'
      return controlConversation(requests, { case: kind, value }, command.metadata, revision, DEFECTS, signal)
    },
    async retract(given: RetractMessageCommand, revision: bigint, status = false, signal?: AbortSignal) {
      const command = ownFields(RetractMessageCommandSchema, given)
      const value = { command, expectedContextRevision: revision }
      const kind = status ? 'retractMessageStatus' : 'retractMessage'
      return controlConversation(requests, { case: kind, value }, command.metadata, revision, DEFECTS, signal)
    },
  }
}
