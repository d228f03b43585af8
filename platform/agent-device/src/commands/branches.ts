/*
 * Lets a conversation continue from an earlier message of the user's and switches which of its
 * branches is shown. Both commands go through the executor's executeIn, so their checks, ledger
 * records and reply share one transaction, and both are refused while the conversation is archived
 * or has an unended run. Forking records the branch and stores its row, while showing it takes the
 * second command.
 */
import {
  ActivateConversationContextBranchCommandSchema,
  ForkConversationContextCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { BranchRow, RunRow } from '../ledger/tables/conversations.ts'
import type { CommandExecutor } from './command-executor.ts'
import { requireActive, requireIdle } from './conversation-state.ts'

export interface BranchCommandDependencies {
  ledger: Ledger
  executor: CommandExecutor
  contents: ContentStore
  reader: RunReader
}

/** Lets a conversation go on from an earlier point, and return to where it was. */
export function branchCommands({ ledger, executor, contents, reader }: BranchCommandDependencies): DeviceHandlers {
  const { store } = ledger

  // Searches by id across conversations, so a caller that needs a branch of its own conversation
  // must compare the row's conversation itself.
  function branch(id: string): BranchRow | undefined {
    return store.first<BranchRow>('SELECT * FROM branch WHERE id = ?', id)
  }

  /** Where the user's message stands that was written down with this record. */
  function messageSeq(conversationId: string, recordId: string): number {
    // Reads the message record behind each answer run, newest first, until one carries the record
    // id. If several runs match, the latest one decides.
    const answers = store.all<RunRow>(`${SHOWN_RUNS} AND kind = 'answer' ORDER BY first_seq DESC`, conversationId)
    const found = answers.find(
      ({ message_seq }) => reader.record(conversationId, message_seq).recordId?.value === recordId,
    )
    if (found) return found.message_seq
    throw new DeviceFailure('INVALID_COMMAND', 'A conversation can only go on from a message of the user’s in it')
  }

  return {
    forkConversationContext: (command) =>
      executor.executeIn(
        { operation: 'forkConversationContext', schema: ForkConversationContextCommandSchema, command },
        (conversation, origin) => {
          requireActive(conversation)
          requireIdle(store, conversation)
          const branchId = command.branchId?.value ?? ''
          if (branchId === '') throw new DeviceFailure('INVALID_COMMAND', 'The branch has no id')
          // Conversation ids are taken too, because a conversation's first branch bears the id of
          // the conversation. A resent command does not get this far, since the executor returns
          // its kept reply first.
          if (branch(branchId) || ledger.conversation(branchId)) {
            throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'This branch exists already')
          }
          // An empty parent id counts as none, hence || and not ??.
          const parent = command.parentBranchId?.value || conversation.branch
          if (parent !== conversation.branch) {
            throw new DeviceFailure('INVALID_COMMAND', 'A branch can only begin on the one that is shown')
          }
          const recordId = command.forkFromRecordId?.value ?? ''
          const forkSeq = messageSeq(conversation.id, recordId)
          const summary = command.branchSummaryRef && contents.require(command.branchSummaryRef).contentId!.value
          const created = { case: 'contextBranchCreated', value: { branchId: { value: branchId } } } as const
          // The append comes before the insert because the row stores the sequence and time it
          // returns.
          const { seq, at } = ledger.append(origin, created)
          store.run(
            `INSERT INTO branch (id, conversation, parent, fork_seq, fork_record, summary, created_by, created_seq,
              created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
            branchId,
            conversation.id,
            parent,
            forkSeq,
            recordId,
            summary ?? null,
            origin.participantId,
            seq,
            at,
          )
          return [{ case: 'conversationId', value: { value: conversation.id } }]
        },
      ),

    // The operation name is part of the key under which replies are kept. Changing it would make a
    // resent command run a second time.
    activateConversationContextBranch: (command) =>
      executor.executeIn(
        { operation: 'activateContextBranch', schema: ActivateConversationContextBranchCommandSchema, command },
        (conversation, origin) => {
          requireActive(conversation)
          requireIdle(store, conversation)
          const { id } = conversation
          const branchId = command.branchId?.value ?? ''
          // The first branch has no row from forking, so the conversation's own id is accepted
          // without a lookup. An unknown or empty id finds no row and fails the same test.
          if (branchId !== id && branch(branchId)?.conversation !== id) {
            throw new DeviceFailure('INVALID_COMMAND', 'This branch does not belong to the conversation')
          }
          ledger.append(origin, { case: 'contextBranchActivated', value: { branchId: { value: branchId } } })
          return [{ case: 'conversationId', value: { value: id } }]
        },
      ),
  }
}
