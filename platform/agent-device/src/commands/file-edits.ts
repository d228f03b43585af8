/*
 * Keeps an edit of a text file as a row in file_edit, from its beginning to one of its ends.
 * Beginning copies the reference to the base version's content into the row as a checkpoint, each
 * applied change replaces that checkpoint with newly stored content, and only finalizing hands it
 * to the artifact store as a version of the file. A revision that grows with every change and
 * every end guards against callers who have missed something. Expiry isn't written when it happens
 * but worked out from the clock whenever the state is read.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  AbortFileEditCommandSchema,
  ApplyFileEditsCommandSchema,
  BeginFileEditCommandSchema,
  EditCheckpointResponseSchema,
  EditTerminalResponseSchema,
  FileEditSessionViewSchema,
  FileEditState,
  FinalizeFileEditCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { timestampFromMs, timestampMs } from '@quillstead/agent-protocol/timestamp'
import type { ArtifactStore } from '../artifacts/artifact-store.ts'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { OwnFile, OwnFiles } from '../files/own-files.ts'
import { isText } from '../files/text-file.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { FileEditRow } from '../ledger/tables/artifacts.ts'
import type { ConversationRow } from '../ledger/tables/conversations.ts'
import type { CommandExecutor } from './command-executor.ts'
import { requireActive } from './conversation-state.ts'
import { applyTextEdits } from './text-edits.ts'

export interface FileEditDependencies {
  ledger: Ledger
  executor: CommandExecutor
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
}

/**
 * The only format adapter that beginFileEdit accepts; it is kept in the row and handed back in
 * every view.
 */
const TEXT_FORMAT = 'text.utf8@1'

/**
 * How the user changes a file of a conversation without a folder: they begin at the version that they have seen, and
 * only if it is still the last one at the end does their text become the next.
 */
export function fileEditCommands(dependencies: FileEditDependencies): DeviceHandlers {
  const { ledger, executor, contents, artifacts, ownFiles } = dependencies
  const { store } = ledger

  // An unknown file and one of another conversation fail alike, so the answer doesn't tell a
  // caller which it was.
  function requireFile({ id }: ConversationRow, fileId: string): OwnFile {
    const file = ownFiles.find(fileId)
    if (file?.conversation === id) return file
    throw new DeviceFailure('RESOURCE_NODE_NOT_FOUND', 'This file does not belong to the conversation any more')
  }

  // The row of an edit doesn't name a conversation; it belongs to one through its file. Every
  // handler that gets a session id must come through here, or an id from another conversation
  // would work.
  function requireEdit(conversation: ConversationRow, editId: string): { edit: FileEditRow; file: OwnFile } {
    const edit = store.first<FileEditRow>('SELECT * FROM file_edit WHERE id = ?', editId)
    if (!edit) throw new DeviceFailure('RESOURCE_NODE_NOT_FOUND', 'This edit does not exist')
    return { edit, file: requireFile(conversation, edit.file) }
  }

  // The row of an edit that has run out still says OPEN until a finalize writes the end. Compare
  // states through this function, not through the column. At the very millisecond of expires_at
  // the edit has already expired.
  function stateOf({ state, expires_at }: FileEditRow): FileEditState {
    return state === FileEditState.OPEN && expires_at <= ledger.now() ? FileEditState.EXPIRED : state
  }

  /** Whoever hasn't seen the last change of an edit can't go on with it. */
  function requireOpen(edit: FileEditRow, revision: bigint): void {
    // With the row at revision 3, a caller who expects 2 is refused, even if the edit is open.
    // Ended and expired edits are refused whatever the revision.
    if (stateOf(edit) === FileEditState.OPEN && BigInt(edit.revision) === revision) return
    throw new DeviceFailure('RESOURCE_REVISION_CONFLICT', 'This edit has ended, or gone on without you')
  }

  function viewOf(edit: FileEditRow, file: OwnFile): MessageInitShape<typeof FileEditSessionViewSchema> {
    return {
      sessionId: { value: edit.id },
      fileNodeId: { value: file.id },
      fileArtifactId: { value: file.artifact.id },
      baseVersion: BigInt(edit.base_version),
      state: stateOf(edit),
      sessionRevision: BigInt(edit.revision),
      nextSequence: BigInt(edit.next_sequence),
      checkpointRef: contents.byId(edit.checkpoint),
      formatAdapter: edit.format,
      expiresAt: timestampFromMs(edit.expires_at),
      conversationScopeId: { value: file.conversation },
    }
  }

  // The revision grows here too: an edit ended at revision 4 is left at 5, and that number goes
  // back to the caller. Only a commit passes a version; for the other ends the column stays null.
  function end(edit: FileEditRow, state: FileEditState, committedVersion: string | null = null): bigint {
    const revision = edit.revision + 1
    store.run(
      'UPDATE file_edit SET state = ?, revision = ?, committed_version = ? WHERE id = ?',
      state,
      revision,
      committedVersion,
      edit.id,
    )
    return BigInt(revision)
  }

  return {
    beginFileEdit: (command) =>
      executor.answerIn(
        { operation: 'beginFileEdit', schema: BeginFileEditCommandSchema, command },
        FileEditSessionViewSchema,
        (conversation) => {
          requireActive(conversation)
          const { sessionId, fileNodeId, baseVersion, formatAdapter, expiresAt } = command
          const file = requireFile(conversation, fileNodeId?.value ?? '')
          // Any version of the file will do as a base, even one that is no longer the last.
          // Whether it is the last is asked only when the edit is finalized.
          const base = file.artifact.versions.find(({ version }) => BigInt(version) === baseVersion)
          if (!base) throw new DeviceFailure('RESOURCE_REVISION_CONFLICT', 'The file has no such version')
          // The format is compared first, so the content isn't loaded for an adapter that is
          // refused anyway.
          const isEditable = formatAdapter === TEXT_FORMAT && isText(contents.load(contents.byId(base.content)))
          if (!isEditable) throw new DeviceFailure('INVALID_COMMAND', 'This file can’t be changed in this way')
          if (!sessionId?.value || !expiresAt) throw new DeviceFailure('INVALID_COMMAND', 'The edit is incomplete')
          // The checkpoint starts as the content of the base version, so the first change applies
          // to exactly what the user has seen. Revision and sequence both start at 1. The session
          // id and the time of expiry are the caller's own.
          store.run(
            `INSERT INTO file_edit (id, file, base_version, state, revision, next_sequence, checkpoint, format,
              expires_at) VALUES (?, ?, ?, ?, 1, 1, ?, ?, ?)`,
            sessionId.value,
            file.id,
            base.version,
            FileEditState.OPEN,
            base.content,
            formatAdapter,
            timestampMs(expiresAt),
          )
          return viewOf(requireEdit(conversation, sessionId.value).edit, file)
        },
      ),

    // Reading changes nothing, so this goes past the executor and has to check the owner of the
    // conversation by itself. It answers for ended edits too, which lets a page learn how an edit
    // came out.
    resumeFileEdit({ actor, conversationId, sessionId }) {
      const { edit, file } = requireEdit(ownConversation(ledger, actor, conversationId), sessionId?.value ?? '')
      return viewOf(edit, file)
    },

    applyFileEdits: (command) =>
      executor.answerIn(
        { operation: 'applyFileEdits', schema: ApplyFileEditsCommandSchema, command },
        EditCheckpointResponseSchema,
        (conversation) => {
          const { sessionId, operationId, expectedSessionRevision, expectedSequence, operations } = command
          const { edit } = requireEdit(conversation, sessionId?.value ?? '')
          requireOpen(edit, expectedSessionRevision)
          // The sequence counts applied changes alone. After two of them it stands at 3, and a
          // change that expects 2 or 4 is refused instead of being applied to a text that it
          // wasn't made for.
          if (BigInt(edit.next_sequence) !== expectedSequence) {
            throw new DeviceFailure('RESOURCE_REVISION_CONFLICT', 'This change comes too early or too late')
          }
          const before = contents.byId(edit.checkpoint)
          // The result is stored as a new content with the same media type, and the row then
          // points to it. If an operation can't be applied, the failure comes before the update,
          // and the edit stays as it was.
          const checkpointRef = contents.store(applyTextEdits(contents.load(before), operations), before.mediaType)
          const [sessionRevision, nextSequence] = [edit.revision + 1, edit.next_sequence + 1]
          store.run(
            'UPDATE file_edit SET revision = ?, next_sequence = ?, checkpoint = ? WHERE id = ?',
            sessionRevision,
            nextSequence,
            checkpointRef.contentId!.value,
            edit.id,
          )
          // Sequence is the place that this change has taken, nextSequence the one to send with
          // the following change: the first change of an edit answers 1 and 2, with revision 2.
          return {
            sessionId,
            operationId,
            sequence: expectedSequence,
            sessionRevision: BigInt(sessionRevision),
            nextSequence: BigInt(nextSequence),
            checkpointRef,
          }
        },
      ),

    finalizeFileEdit: (command) =>
      executor.answerIn(
        { operation: 'finalizeFileEdit', schema: FinalizeFileEditCommandSchema, command },
        EditTerminalResponseSchema,
        (conversation, origin) => {
          requireActive(conversation)
          const { sessionId, artifactVersionId, expectedSessionRevision } = command
          const { edit, file } = requireEdit(conversation, sessionId?.value ?? '')
          const isLate = stateOf(edit) === FileEditState.EXPIRED
          // A late edit skips this check, since requireOpen would throw for it and the caller
          // would never get the EXPIRED answer.
          if (!isLate) requireOpen(edit, expectedSessionRevision)
          const { current } = file.artifact
          // Two edits begin at version 1 and the first commits version 2. The second then finds 2
          // against its base of 1 and ends as CONFLICTED, with nothing saved. Both of these ends
          // are answers, not failures, and neither needs an id for a new version.
          if (isLate || current.version !== edit.base_version) {
            const state = isLate ? FileEditState.EXPIRED : FileEditState.CONFLICTED
            return { sessionId, state, sessionRevision: end(edit, state) }
          }
          const id = artifactVersionId?.value
          if (!id) throw new DeviceFailure('INVALID_COMMAND', 'The new version has no id')
          // Saving comes before end: if it throws, the row hasn't been marked as committed to a
          // version that doesn't exist.
          const version = artifacts.save(origin, current, { id, content: contents.byId(edit.checkpoint) })
          return {
            sessionId,
            state: FileEditState.COMMITTED,
            sessionRevision: end(edit, FileEditState.COMMITTED, id),
            artifactVersionId,
            fileVersion: BigInt(version),
          }
        },
      ),

    abortFileEdit: (command) =>
      executor.answerIn(
        { operation: 'abortFileEdit', schema: AbortFileEditCommandSchema, command },
        EditTerminalResponseSchema,
        (conversation) => {
          const { sessionId, expectedSessionRevision } = command
          const { edit } = requireEdit(conversation, sessionId?.value ?? '')
          // An edit that has expired can't be aborted any more; only finalizing writes its EXPIRED
          // state.
          requireOpen(edit, expectedSessionRevision)
          return { sessionId, state: FileEditState.ABORTED, sessionRevision: end(edit, FileEditState.ABORTED) }
        },
      ),
  }
}
