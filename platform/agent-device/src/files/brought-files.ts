import type { AttachmentRef } from '@quillstead/agent-protocol/conversation_records'
import { type ProjectedToolInvocation, ToolInvocationStatus } from '@quillstead/agent-protocol/runtime'
import { timestampMs } from '@quillstead/agent-protocol/timestamp'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import type { ContentStore } from '../content/content-store.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'

/** What runs have brought into a conversation besides artifacts. */
export interface BroughtFiles {
  attachments: readonly BroughtAttachment[]
  writes: readonly FileWrite[]
}

export interface BroughtAttachment {
  messageId: string
  attachment: AttachmentRef
  at: number
}

/** A file of the folder that a tool has written or published. */
export interface FileWrite {
  invocationId: string
  /** As the tool has told it. It may lie outside the folder. */
  path: string
  at: number
}

export interface BroughtFilesReader {
  /** By the runs that count, oldest first. */
  read(conversationId: string): Promise<BroughtFiles>
  /** How many files have gone with what was taken back, and how many of the folder have stayed. */
  countTakenBack(conversationId: string): Promise<{ applied: bigint; retained: bigint }>
}

/** A run that has ended brings nothing more, so that is remembered. */
export function createBroughtFilesReader(
  { store }: Ledger,
  reader: RunReader,
  contents: ContentStore,
): BroughtFilesReader {
  const remembered = new Map<string, BroughtFiles>()

  function filesOf(run: RunRow): BroughtFiles {
    const known = remembered.get(run.id)
    if (known) return known
    const files = { attachments: attachmentsOf(run), writes: reader.history(run).toolCalls.flatMap(writesOf) }
    if (run.ended_revision === null) return files
    remembered.set(run.id, files)
    if (remembered.size > MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!)
    return files
  }

  function attachmentsOf(run: RunRow): BroughtAttachment[] {
    // Whoever repeats a run attaches nothing more.
    if (run.kind !== 'answer' || run.message_seq < run.first_seq) return []
    const { messageId, attachmentRefs, committedAt } = reader.userMessage(run).message
    const different = new Map(attachmentRefs.map((one) => [one.contentRef?.contentId?.value, one]))
    const at = timestampMs(committedAt!)
    return [...different.values()].map((attachment) => ({ messageId: messageId!.value, attachment, at }))
  }

  function writesOf({ invocationId, toolRef, status, resultRef, finishedAt }: ProjectedToolInvocation): FileWrite[] {
    if (status !== ToolInvocationStatus.COMPLETED || !resultRef || !WRITES.test(toolRef)) return []
    const result = JSON.parse(Buffer.from(contents.load(resultRef)).toString()) as WriteResult
    const at = timestampMs(finishedAt!)
    const paths = result.files?.map(({ path, to_path }) => to_path ?? path) ?? [result.path ?? '']
    return paths.map((path) => ({ invocationId: invocationId!.value, path, at }))
  }

  async function readAll(runs: readonly RunRow[]): Promise<BroughtFiles> {
    const found: BroughtFiles[] = []
    for (const run of runs) {
      found.push(filesOf(run))
      await yieldToEventLoop()
    }
    return {
      attachments: found.flatMap(({ attachments }) => attachments),
      writes: found.flatMap(({ writes }) => writes),
    }
  }

  return {
    read: (conversationId) => readAll(store.all<RunRow>(`${SHOWN_RUNS} ORDER BY first_seq`, conversationId)),

    async countTakenBack(conversationId) {
      const takenBack = 'FROM run WHERE conversation = ? AND retracted_seq IS NOT NULL'
      const made = store.first<{ count: number }>(
        `SELECT count(DISTINCT artifact) AS count FROM artifact_version WHERE run IN (SELECT id ${takenBack})`,
        conversationId,
      )!
      const { attachments, writes } = await readAll(store.all<RunRow>(`SELECT * ${takenBack}`, conversationId))
      return {
        applied: BigInt(made.count + attachments.length),
        retained: BigInt(new Set(writes.map(({ path }) => path)).size),
      }
    },
  }
}

const MAX_REMEMBERED = 10_000

/** Tools whose results name the files that they have written or published. */
const WRITES = /^device\.workspace\.file\.(write|edit|patch|import|publish)@/

interface WriteResult {
  path?: string
  /** Of those that are gone the name leads nowhere. */
  files?: { path: string; to_path?: string }[]
}
