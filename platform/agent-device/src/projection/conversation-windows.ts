/*
 * Builds snapshots of a conversation from the histories of its runs, either all of them or a
 * window that is cut between runs. `read` does its work in one transaction: `newestParts` walks
 * back from the newest run until it may stop, `partOf` gathers what one run contributes, and the
 * parts are then flattened into the lists of the snapshot. Parts are kept oldest first, and the
 * beginning of the first one becomes the bound for the next older window. The checksum goes in
 * last, once everything else is set.
 */
import { createHash, randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { Sha256Schema } from '@quillstead/agent-protocol/common'
import { MessageRole } from '@quillstead/agent-protocol/conversation_records'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import {
  type ConversationProjectionSnapshot,
  ConversationProjectionSnapshotSchema,
  MessageStatus,
  type ProjectedMessage,
  ProjectedMessageSchema,
  type ProjectedStreamOutput,
  ProjectedStreamOutputSchema,
} from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { projectedArtifact } from '../artifacts/artifact-reads.ts'
import type { Artifact, ArtifactStore } from '../artifacts/artifact-store.ts'
import type { ContentStore } from '../content/content-store.ts'
import { HOME_EPOCH, type Ledger } from '../ledger/ledger.ts'
import type { Outputs, TextPlace } from '../ledger/outputs.ts'
import { isOpenCall, isOpenRun, type PlacedMessage, type RunHistory } from '../ledger/run-history.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import type { ConversationRow, OutputRow, RunRow } from '../ledger/tables/conversations.ts'

export interface ConversationWindow {
  snapshot: ConversationProjectionSnapshot
  /** Where the next older window ends, if there is one. */
  olderBefore: number | undefined
}

export interface WindowReader {
  read(conversation: ConversationRow, options: WindowOptions): ConversationWindow
}

export interface WindowOptions {
  /**
   * A window has at least so many messages, if there are any more: it never parts a run from its message, nor a
   * sub-agent from the run that it works for.
   */
  messages: number
  /** Only what began before this record. */
  before?: number
  /** For texts that are still growing, of somebody who looks again and again. */
  place?: TextPlace
}

const SNAPSHOT_SCHEMA = 'quillstead.conversation-projection-snapshot.v3'

export interface WindowReaderDependencies {
  ledger: Ledger
  contents: ContentStore
  reader: RunReader
  outputs: Outputs
  artifacts: ArtifactStore
}

/** What a conversation looks like at its head, whole or a part of its runs at a time. */
export function createWindowReader(dependencies: WindowReaderDependencies): WindowReader {
  const { ledger, contents, reader, outputs, artifacts } = dependencies
  const { store } = ledger

  function newestParts(conversation: ConversationRow, options: WindowOptions): RunPart[] {
    const { messages, before = Infinity, place } = options
    // Without open runs `min` still returns a row, with null in it. Infinity then stands in, so
    // the search for open runs holds nothing back.
    const open = 'SELECT min(first_seq) AS seq FROM run WHERE conversation = ? AND ended_revision IS NULL'
    const oldestOpen = store.first<{ seq: number | null }>(open, conversation.id)?.seq ?? Infinity
    const parts: RunPart[] = []
    const missingParents = new Set<string>()
    let found = 0
    // The bound itself is excluded, so the head needs 1 added: with a head of 20, runs that begin
    // before 21 count. It also keeps out runs that began after the given row was read.
    for (const run of reader.newestFirst(conversation.id, Math.min(before, conversation.head + 1))) {
      // Stops before taking a run, and only if there are enough messages, every open run is
      // already in, and no run in the window still lacks its parent. If a sub-agent's run begins
      // at 30 and its parent at 12, all runs between them come along, whatever the limit says.
      if (found >= messages && run.first_seq < oldestOpen && missingParents.size === 0) break
      // Cleared first, as this run may be a parent that was waited for. It may have a parent of
      // its own, which is then waited for in turn.
      missingParents.delete(run.id)
      if (run.parent !== null) missingParents.add(run.parent)
      const part = partOf(run, place)
      // The walk goes backwards, so putting each part in front leaves them oldest first. `read`
      // counts on that when it takes the first part as the oldest.
      parts.unshift(part)
      found += part.messages.length
    }
    return parts
  }

  function partOf(run: RunRow, place: TextPlace | undefined): RunPart {
    const history = reader.history(run)
    // Each run begins with these two. Where an index is damaged, SQLite finds fewer records without a word.
    store.present(history.activity.activityId && history.run.runId)
    const rows = outputs.ofRun(run.id)
    const isOpen = isOpenRun(history.run.status)
    // Three sources follow each other. A run that repeats an earlier message starts after it, so
    // its own history lacks that message: one said at 4 and repeated by a run from 15 on is
    // fetched here. Then come the committed messages, and for an open run those whose text is
    // still being written.
    const messages = [
      ...(run.kind === 'answer' && run.message_seq < run.first_seq ? [reader.userMessage(run)] : []),
      ...(isOpen ? streaming(history.messages) : history.messages),
      ...(isOpen ? messagesInTheMaking(run, rows, history.messages, place) : []),
    ]
    // Output of a tool call is dropped as soon as the call has ended, even while its run goes on.
    const endedCalls = new Set(
      history.toolCalls.filter(({ status }) => !isOpenCall(status)).map(({ invocationId }) => invocationId?.value),
    )
    // Spoken channels stay for good. Others show while the run is open and their call has not
    // ended, which includes output that names no call.
    const shown = rows.filter(
      ({ channel, invocation }) => SPOKEN.has(channel) || (isOpen && !endedCalls.has(invocation ?? undefined)),
    )
    return { firstSeq: run.first_seq, history, messages, outputs: shown.map((output) => streamOutput(output, place)) }
  }

  function messagesInTheMaking(
    run: RunRow,
    rows: OutputRow[],
    committed: readonly PlacedMessage[],
    place: TextPlace | undefined,
  ): PlacedMessage[] {
    // Holds the messages that need no entry: the committed ones, and those added below. Several
    // outputs can belong to one message, and the first that yields content gives it its place and
    // time.
    const known = new Set(committed.map(({ message }) => message.messageId?.value))
    return rows.flatMap(({ message: messageId, first_seq, first_at }) => {
      const contentRef = known.has(messageId) ? undefined : outputs.messageContent(run.id, messageId, place)
      if (!contentRef) return []
      known.add(messageId)
      // A run without a participant of its own speaks as the agent of the conversation.
      const message = create(ProjectedMessageSchema, {
        messageId: { value: messageId },
        participantId: { value: run.participant ?? ledger.conversation(run.conversation)!.agent_participant },
        role: MessageRole.ASSISTANT,
        status: MessageStatus.STREAMING,
        contentRef,
        sourceRunId: { value: run.id },
        committedAt: timestampFromMs(first_at),
      })
      return [{ seq: BigInt(first_seq), message }]
    })
  }

  function streamOutput(output: OutputRow, place: TextPlace | undefined): ProjectedStreamOutput {
    return create(ProjectedStreamOutputSchema, {
      outputId: { value: output.id },
      nextFrameIndex: BigInt(output.next_frame),
      nextByteOffset: BigInt(output.next_byte),
      completed: output.done === 1,
      messageId: { value: output.message },
      runId: { value: output.run },
      channel: output.channel,
      contentRef: outputs.contentOf(output, place),
      firstConversationSeq: BigInt(output.first_seq),
      occurredAt: timestampFromMs(output.first_at),
    })
  }

  return {
    // Texts that are still streaming are stored as far as they have come, hence the transaction.
    read: (conversation, options) =>
      store.transaction(() => {
        // Everything below is taken from these parts, except the artifacts, which are read for the
        // whole conversation and then narrowed to the runs of this window.
        const parts = newestParts(conversation, options)
        const runs = parts.map(({ history }) => history.run)
        // An artifact goes with the run of its current version, so it appears in the window that
        // holds this run and in no other.
        const runIds = new Set(runs.map(({ runId }) => runId?.value))
        const snapshot = create(ConversationProjectionSnapshotSchema, {
          schemaVersion: SNAPSHOT_SCHEMA,
          snapshotId: { value: randomUUID() },
          tenantId: { value: conversation.tenant },
          conversationId: { value: conversation.id },
          homeEpoch: HOME_EPOCH,
          throughConversationSeq: BigInt(conversation.head),
          messages: inLedgerOrder(parts.flatMap(({ messages }) => messages)),
          toolTimeline: parts.flatMap(({ history }) => history.toolCalls),
          contextCompactions: parts.flatMap(({ history }) => [...history.compactions]),
          pendingInteractions: parts.flatMap(({ history }) => history.pending),
          activities: parts.map(({ history }) => history.activity),
          runs,
          activeRuns: runs.filter(({ status }) => isOpenRun(status)),
          artifacts: inOrderOfAnswers(artifacts.ofConversation(conversation.id))
            .filter(({ current }) => runIds.has(current.run))
            .map((artifact) => projectedArtifact(contents, artifact)),
          streamOutputs: parts.flatMap((part) => part.outputs),
          createdAt: timestampFromMs(ledger.now()),
        })
        // Taken while `checksum` is still unset, so whoever verifies it must clear that field
        // first. The random snapshot id and the time of creation are part of it, so two reads of
        // an unchanged conversation have different digests.
        const digest = createHash('sha256').update(toBinary(ConversationProjectionSnapshotSchema, snapshot)).digest()
        snapshot.checksum = create(Sha256Schema, { value: digest })

        // Looks for one older run, just to learn whether there is any. The bound returned is where
        // this window begins, not where the older run does: a window that begins at 21 returns 21,
        // and the next one takes runs that begin before it.
        const firstSeq = parts[0]?.firstSeq ?? 0
        const [older] = reader.newestFirst(conversation.id, firstSeq)
        return { snapshot, olderBefore: older ? firstSeq : undefined }
      }),
  }
}

/**
 * The channels whose output is still listed after the run has ended.
 */
const SPOKEN: ReadonlySet<number> = new Set([OutputChannel.ASSISTANT_TEXT, OutputChannel.REASONING_SUMMARY])

/**
 * What one run adds to a snapshot. `outputs` holds only those that are to be shown, and `firstSeq`
 * is where the run begins.
 */
interface RunPart {
  firstSeq: number
  history: RunHistory
  messages: readonly PlacedMessage[]
  outputs: ProjectedStreamOutput[]
}

/** Pages that watch an answer see it stream until its run ends, however many messages it consists of. */
function streaming(messages: readonly PlacedMessage[]): PlacedMessage[] {
  // Changes copies, so the messages in the run's history keep their committed status. Those of the
  // user pass through as they are.
  return messages.map(({ seq, message }) => {
    const isAnswer = message.role === MessageRole.ASSISTANT
    return { seq, message: isAnswer ? { ...message, status: MessageStatus.STREAMING } : message }
  })
}

/** Each shows in the answer that has changed it last, and there where it has come into it. */
function inOrderOfAnswers(artifacts: readonly Artifact[]): Artifact[] {
  // Finds the latest version with which the current run took over from another. For runs A, B, A,
  // A committed at 5, 9, 14 and 16 the place is 14: not 16, which merely continues, nor 5, which
  // came before B. The very first version counts as a takeover too, since nothing precedes it.
  const placeOf = ({ current, versions }: Artifact): number =>
    versions.findLast(({ run }, index) => run === current.run && versions[index - 1]?.run !== run)!.committed_seq
  return artifacts.toSorted((one, other) => placeOf(one) - placeOf(other))
}

/** Runs that repeat each other share their first message. */
function inLedgerOrder(messages: PlacedMessage[]): ProjectedMessage[] {
  // Messages with the same sequence collapse into one entry, since a Map compares bigints by
  // value. Sorting is still needed: the parts are joined run by run, and messages of runs that
  // overlap would otherwise stand out of order. The difference is a bigint, while `sort` wants a
  // number.
  const bySeq = new Map(messages.map(({ seq, message }) => [seq, message]))
  return [...bySeq].sort(([one], [other]) => Number(one - other)).map(([, message]) => message)
}
