/*
 * Offers renaming and archiving of conversations, both in a form that sends the command and a form
 * that asks for its status. withStatus builds the two forms from one function and passes the
 * operation name in as kind. The checks therefore run for a status request too, and a command that
 * could not be sent cannot be asked about either.
 */
import { ConversationTitleOrigin } from '@quillstead/agent-protocol/conversation_records'
import {
  ActiveRunArchivePolicy,
  type ArchiveConversationCommand,
  ArchiveConversationCommandSchema,
  type SetConversationTitleCommand,
  SetConversationTitleCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { utf8Length } from '@quillstead/types/utf8'
import type { ProductRequests } from '../ports.ts'
import { controlConversation, ensureCommand, ownFields, withStatus } from './command-receipts.ts'

const MAX_TITLE_BYTES = 512
const DEFECTS = {
  unnamed: 'Missing original conversation command identity',
  changed: 'Conversation control receipt changed identity',
}

export type SharedConversationCommands = ReturnType<typeof createConversationCommands>

/** Renames conversations and puts them away. */
export function createConversationCommands(requests: ProductRequests) {
  return {
    ...withStatus(
      'setConversationTitle',
      async (kind, given: SetConversationTitleCommand, revision: bigint, signal?: AbortSignal) => {
        const { title, origin, proposalRecordId } = given
        // The limit counts UTF-8 bytes: 256 times "é" makes 512 and passes, 257 makes 514 and
        // fails. Trimming serves the test for emptiness alone; the title goes out with its outer
        // spaces.
        const isTitle = title.trim() !== '' && utf8Length(title) <= MAX_TITLE_BYTES && !proposalRecordId
        ensureCommand(isTitle && origin === ConversationTitleOrigin.USER, 'Invalid shared conversation title')
        const command = ownFields(SetConversationTitleCommandSchema, given)
        const value = { command, expectedContextRevision: revision }
        return controlConversation(requests, { case: kind, value }, command.metadata, revision, DEFECTS, signal)
      },
    ),
    ...withStatus(
      'archiveConversation',
      async (kind, given: ArchiveConversationCommand, revision: bigint, signal?: AbortSignal) => {
        // Any policy but REJECT is refused here, so archiving through this page cannot ask the
        // home to deal with active runs in another way.
        const isPatient = given.activeRunPolicy === ActiveRunArchivePolicy.REJECT
        ensureCommand(isPatient, 'Active Runs must finish before archiving')
        const command = ownFields(ArchiveConversationCommandSchema, given)
        const value = { command, expectedContextRevision: revision }
        return controlConversation(requests, { case: kind, value }, command.metadata, revision, DEFECTS, signal)
      },
    ),
  }
}
