import { createHash } from 'node:crypto'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { MessageRole } from '@quillstead/agent-protocol/conversation_records'
import { ToolInvocationStatus } from '@quillstead/agent-protocol/runtime'
import type { ContentStore } from '../content/content-store.ts'
import { brief } from '../content/shortened.ts'
import { readMessage } from '../content/user-words.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'

/** What has come of the way to a goal so far, for whoever judges it. */
export interface WorkDone {
  /** With a number in front of each item, from 1 on. */
  text: string
  items: number
  /** The numbers of what nobody has seen before. */
  newItems: number[]
  /** Whether the agent has done something besides looking, and not for the second time. */
  hasChanged: boolean
  /** Of all that is new, to know it again. */
  digests: string[]
}

/** The latest, as far as a small model can take it in. */
const MAX_BYTES = 24 * 1024
const MAX_SAID = 2000
const MAX_ARGUMENTS = 300
const MAX_RESULT = 1000

export function createWorkTeller(reader: RunReader, contents: ContentStore) {
  const itemsOf = createRunTeller(reader, contents)

  /** Since the first run. What has been done before doesn't count as new. */
  return (first: RunRow, done: ReadonlySet<string>): WorkDone => {
    const items: ToldItem[] = []
    let bytes = 0
    for (const run of reader.newestFirst(first.conversation, Number.MAX_SAFE_INTEGER)) {
      if (run.first_seq < first.first_seq || bytes > MAX_BYTES) break
      if (run.kind !== 'answer' && run.kind !== 'pursuit') continue
      const ofRun = itemsOf(run)
      items.unshift(...ofRun)
      bytes += sizeOf(ofRun)
    }
    while (bytes > MAX_BYTES && items.length > 1) bytes -= sizeOf([items.shift()!])
    const news = items.filter(({ digest }) => !done.has(digest))
    return {
      text: items.map(({ text }, index) => `[${index + 1}] ${text}`).join('\n\n'),
      items: items.length,
      newItems: news.map((item) => items.indexOf(item) + 1),
      hasChanged: news.some(({ isChange }) => isChange),
      digests: news.map(({ digest }) => digest),
    }
  }
}

/** What was said and done in a run, in the order in which it happened. */
export function createRunTeller(reader: RunReader, contents: ContentStore): (run: RunRow) => ToldItem[] {
  const read = (content: ContentRef | undefined): string =>
    content ? Buffer.from(contents.load(content)).toString() : ''

  return (run) => {
    const { messages, toolCalls } = reader.history(run)
    const said = messages.map(({ seq, message }) => {
      const isUser = message.role === MessageRole.USER
      const { text, writer } = isUser ? readMessage(contents, message.contentRef!) : { text: read(message.contentRef) }
      // What others want is nothing that the user has said.
      const who = writer ? `Somebody else (“${writer.name}”, by messenger)` : `The ${isUser ? 'user' : 'agent'}`
      return { seq, text: `${who} said: ${brief(text, MAX_SAID)}`, digest: digestOf('', text, ''), isChange: false }
    })
    const done = toolCalls.map(({ requestedConversationSeq: seq, toolRef, requestRef, resultRef, status }) => {
      const [args, result] = [read(requestRef), read(resultRef)]
      const hasWorked = status === ToolInvocationStatus.COMPLETED
      const outcome = hasWorked ? 'gave' : `ended as ${ToolInvocationStatus[status].toLowerCase()}`
      return {
        seq,
        text: `${toolRef} ${brief(args, MAX_ARGUMENTS)} ${outcome}: ${brief(result, MAX_RESULT)}`,
        digest: digestOf(toolRef, args, result),
        isChange: hasWorked && !LOOKS.test(toolRef),
      }
    })
    return [...said, ...done].sort((one, other) => Number(one.seq - other.seq))
  }
}

export interface ToldItem {
  seq: bigint
  text: string
  digest: string
  isChange: boolean
}

/** Tools that leave everything as it is, plans included. Of all others nobody knows. */
const LOOKS = /^plan\.|\.(read|list|get|find|search|diff|fetch|current)@/

/** Two results that differ only in numbers are the same: commands tell how long they took. */
function digestOf(tool: string, args: string, result: string): string {
  const parts = JSON.stringify([tool, args, result.replace(/\d+/g, '')])
  return createHash('sha256').update(parts).digest('base64url').slice(0, 12)
}

function sizeOf(items: readonly ToldItem[]): number {
  return items.reduce((bytes, { text }) => bytes + Buffer.byteLength(text), 0)
}
