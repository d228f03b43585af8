/*
 * Compares the messages on the shown branch with those on the conversation's first line and on its
 * other branches, and tells where each of them parts from what is shown. The runs of a branch come
 * from one query and are grouped by message, so a message that was run several times still holds
 * one position. The first position that differs splits a way into the last common message and what
 * comes next, and text and counts are taken from the latter.
 */
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { ContentStore } from '../content/content-store.ts'
import { readMessage } from '../content/user-words.ts'
import { titleFrom } from '../ledger/conversation-title.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import { RUNS_ON_BRANCH } from '../ledger/shown-runs.ts'
import type { BranchRow, ConversationRow, RunRow } from '../ledger/tables/conversations.ts'

const MAX_TEXT = 120

export interface OtherWaysDependencies {
  ledger: Ledger
  contents: ContentStore
  reader: RunReader
}

type Answer = Pick<RunRow, 'conversation' | 'message' | 'message_seq' | 'status'>

/** Where the conversation has also gone on. Each way is told once, by the branch that was begun last. */
export function otherWaysOf(
  { ledger: { store }, contents, reader }: OtherWaysDependencies,
  { id, branch: shown }: ConversationRow,
  branches: readonly BranchRow[],
) {
  if (branches.length === 0) return []

  /** The runs about each message of the user's. */
  function messagesOn(branch: string): Answer[][] {
    const runs = store.all<Answer>(
      `SELECT conversation, message, message_seq, status
        FROM (${RUNS_ON_BRANCH} AND kind = 'answer') ORDER BY first_seq`,
      id,
      branch,
    )
    // Groups stand in the order in which their messages first appear, so the order by first_seq
    // carries over to them.
    return [...Map.groupBy(runs, ({ message }) => message).values()]
  }

  const here = messagesOn(shown)
  const ways = [id, ...branches.map((branch) => branch.id)].flatMap((branch) => {
    const there = branch === shown ? [] : messagesOn(branch)
    // With A, B, C here and A, B, D, E there this is 2: last is B, next is D, E. A way that
    // differs from the first message on gives 0, one that equals the shown branch or is a
    // beginning of it gives -1, and both are left out.
    const parting = there.findIndex(([run], index) => run!.message !== here[index]?.[0]!.message)
    return parting > 0 ? [{ branch, last: there[parting - 1]![0]!, next: there.slice(parting) }] : []
  })
  // A later way with the same next message replaces the earlier one, so the order of branches
  // decides which stays.
  const byMessage = new Map(ways.map((way) => [way.next[0]![0]!.message, way]))
  return [...byMessage.values()].map(({ branch, last, next }) => {
    const { contentRef, attachmentRefs } = reader.userMessage(next[0]![0]!).message
    // Three messages of which two have a completed run count as 5.
    const answered = next.filter((runs) => runs.some(({ status }) => status === RunStatus.COMPLETED))
    return {
      branchId: { value: branch },
      afterMessageId: { value: last.message },
      text:
        titleFrom(readMessage(contents, contentRef!).text, MAX_TEXT) || titleFrom(attachmentRefs[0]?.displayName ?? ''),
      messageCount: next.length + answered.length,
    }
  })
}
