/*
 * Creates, renames and archives conversations, each as a command whose changes and reply are kept
 * together. Creation uses execute because there is no conversation yet to check against, while
 * renaming and archiving use executeIn, which finds and checks it first. Recovering a creation
 * writes nothing: it looks for the reply to an earlier one, and so both must build their order
 * through creation().
 */
import { randomUUID } from 'node:crypto'
import {
  ActiveRunArchivePolicy,
  ArchiveConversationCommandSchema,
  type CreateConversationCommand,
  CreateConversationCommandSchema,
  SetConversationTitleCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { AGENT_JOINS, userJoins } from '../ledger/participants.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'
import type { CommandExecutor, CommandOrder } from './command-executor.ts'
import type { RunStopper } from './run-stopper.ts'

export function conversationCommands(ledger: Ledger, executor: CommandExecutor, stopper: RunStopper): DeviceHandlers {
  const { store } = ledger

  return {
    createConversation: (command) =>
      executor.execute(creation(command), ({ actor, commandId, correlationId }) => {
        const { conversationId, kind, title, workspaceId } = command
        const id = conversationId?.value ?? ''
        // The id stands in the command and in its guard, and the two must agree: the executor
        // reads the head for its reply from the conversation named in the guard.
        if (id === '' || id !== command.metadata?.conversationGuard?.conversationId?.value) {
          throw new DeviceFailure('INVALID_COMMAND', 'The command does not say which conversation to create')
        }
        // A resend under the same key was answered before this point, so here another command
        // wants an id that is taken.
        if (ledger.conversation(id)) throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'This conversation exists already')
        const [user, agent] = [randomUUID(), randomUUID()]
        const now = ledger.now()
        // ?1 fills both id and branch, so the first branch bears the conversation's id. The plain
        // placeholders count on from 2, which makes the order of the values below binding. The
        // head starts at 0, so the reply's first sequence is 1.
        store.run(
          `INSERT INTO conversation (id, branch, tenant, principal, kind, workspace, title, user_participant,
            agent_participant, created_at, head, head_at, binding_seq, revision, changed_at, described_at,
            active_revision, active_at) VALUES (?1, ?1, ?, ?, ?, ?, ?, ?, ?, ?, 0, ?, 0, 0, ?, ?, 0, ?)`,
          id,
          actor!.tenantId!.value,
          actor!.principalId!.value,
          kind,
          workspaceId?.value || null,
          title,
          user,
          agent,
          now,
          now,
          now,
          now,
          now,
        )
        // The agent's joining is recorded without a participant, the other two records under the
        // user.
        const origin = { conversationId: id, correlationId: correlationId!.value, causationId: commandId!.value }
        const byUser = { ...origin, participantId: user }
        ledger.append(byUser, { case: 'conversationCreated', value: {} })
        ledger.append(byUser, { case: 'participantJoined', value: userJoins(actor!.principalId!.value) })
        ledger.append(origin, { case: 'participantJoined', value: AGENT_JOINS })
        return [{ case: 'conversationId', value: { value: id } }]
      }),

    // Recall itself throws if the key belongs to a different command. Without a kept reply, the
    // failure depends on whether the conversation exists.
    recoverConversationCreation(command) {
      const known = executor.recall(creation(command))
      if (known) return known
      const exists = ledger.conversation(command.conversationId?.value ?? '') !== undefined
      throw exists
        ? new DeviceFailure('IDEMPOTENCY_CONFLICT', 'This conversation was created by another command')
        : new DeviceFailure('CONVERSATION_NOT_FOUND', 'This conversation does not exist on this device')
    },

    setConversationTitle: (command) =>
      executor.executeIn(
        { operation: 'setConversationTitle', schema: SetConversationTitleCommandSchema, command },
        ({ id }, origin) => {
          // Trimmed before the test, so a title of three spaces is refused like an empty one.
          const title = command.title.trim()
          if (title === '') throw new DeviceFailure('INVALID_COMMAND', 'A conversation needs a name')
          ledger.append(origin, { case: 'conversationTitleChanged', value: { title } })
          return [{ case: 'conversationId', value: { value: id } }]
        },
      ),

    archiveConversation: (command) =>
      executor.executeIn(
        { operation: 'archiveConversation', schema: ArchiveConversationCommandSchema, command },
        ({ id, archived_at }, origin) => {
          // A run without an ended_revision is open, whether it is at work or still waiting.
          const open = store.all<RunRow>('SELECT * FROM run WHERE conversation = ? AND ended_revision IS NULL', id)
          // Every policy but CANCEL_THEN_ARCHIVE refuses, an unset one included.
          if (open.length > 0 && command.activeRunPolicy !== ActiveRunArchivePolicy.CANCEL_THEN_ARCHIVE) {
            throw new DeviceFailure('RUN_TRANSITION_INVALID', 'The agent is still working in this conversation')
          }
          for (const run of open) stopper.stop(run, origin)
          // Archiving again succeeds without a second record. If no run was stopped either, the
          // head stays put and the reply names no sequences.
          if (archived_at === null) ledger.append(origin, { case: 'conversationArchived', value: {} })
          return [{ case: 'conversationId', value: { value: id } }]
        },
      ),
  }
}

/** Whoever registers a private conversation later builds its creation again, and doesn't know the title any more. */
function creation(command: CreateConversationCommand): CommandOrder<typeof CreateConversationCommandSchema> {
  // The blank title serves only the comparison; the row gets the title from the command itself.
  return {
    operation: 'createConversation',
    schema: CreateConversationCommandSchema,
    command,
    sameAs: { title: '' },
  }
}
