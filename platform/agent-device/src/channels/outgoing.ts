/*
 * Sends answers and fixed lines from the channel store through the connector, with one request at
 * a time for each thread. look() picks what is due, send() builds the text and asks the connector,
 * and the result is either marked as sent or left to putOff(), which chooses between a later try
 * and giving up. Each send() ends with another look(), and a single timer wakes it for what was
 * put off.
 */
import { MessageRole } from '@quillstead/agent-protocol/conversation_records'
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { ContentStore } from '../content/content-store.ts'
import { errorTrace } from '../error-trace.ts'
import type { ChatLine } from '../ledger/channel-rows.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import type { ChannelAnswerRow } from '../ledger/tables/channels.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { ChannelStore } from './channel-store.ts'
import { endText, lineText, type Region } from './chat-texts.ts'
import { ConnectorFailure, type ConnectorProcess } from './connector-process.ts'
import { isToWait, pauseAfter } from './pauses.ts'

/** Sends what there is to say to people in messengers, and tries again until it has arrived. */
export interface Outgoing {
  /** Something may be there for it. */
  look(): void
  close(): void
}

export interface OutgoingDependencies {
  ledger: Ledger
  contents: ContentStore
  reader: RunReader
  channels: ChannelStore
  connector: Pick<ConnectorProcess, 'ask'>
  isConnected(accountId: string): boolean
  log: DeviceLog
}

const MAX_TRYING_MS = 24 * 60 * 60 * 1000

export function createOutgoing(dependencies: OutgoingDependencies): Outgoing {
  const { ledger, contents, reader, channels, connector, isConnected, log } = dependencies
  const sending = new Set<string>()
  let timer: NodeJS.Timeout | undefined
  let isClosed = false

  function look(): void {
    if (isClosed) return
    clearTimeout(timer)
    let wakeAt = Infinity
    // Of each thread one at a time, so that they arrive in their order.
    const threads = new Set(sending)
    for (const answer of channels.toSend()) {
      const thread = threadOf(answer)
      if (threads.has(thread) || !isConnected(answer.account)) continue
      if (isToWait(answer.try_at, channels.now())) {
        wakeAt = Math.min(wakeAt, answer.try_at)
        continue
      }
      threads.add(thread)
      send(answer, thread).catch((error) => log.warn('chat_answers_not_read', errorTrace(error)))
    }
    if (wakeAt < Infinity) timer = setTimeout(look, wakeAt - channels.now()).unref()
  }

  async function send(answer: ChannelAnswerRow, thread: string): Promise<void> {
    sending.add(thread)
    // The key is the answer's id and so the same at each try. By it the other side can tell a
    // repetition when an answer arrived but its confirmation did not.
    const { id: key, account, reply_to: replyTo } = answer
    try {
      // Built within the try, so that a text that can't be loaded is put off like one that can't
      // be sent.
      const markdown = textOf(answer, channels.account(account)!.region)
      await connector.ask({ do: 'send', account, thread: answer.thread, replyTo, markdown, key })
      if (!isClosed) channels.sent(answer)
    } catch (error) {
      if (!isClosed) putOff(answer, error)
    } finally {
      // Freed before look(), which would otherwise pass over this thread.
      sending.delete(thread)
      look()
    }
  }

  // The age counts only after a failed try, so even an old answer is tried once more before it is
  // given up. Otherwise the pause doubles: 8 seconds with 3 tries, and with 10 the limit of 600
  // seconds instead of 1,024.
  function putOff(answer: ChannelAnswerRow, error: unknown): void {
    if (!(error instanceof ConnectorFailure)) log.warn('chat_answer_not_sent', errorTrace(error))
    const isHopeless = error instanceof ConnectorFailure && error.code === 'malformed'
    const isOver = channels.now() - answer.created_at > MAX_TRYING_MS
    try {
      if (isHopeless || isOver) channels.giveUp(answer)
      else channels.sendLater(answer, channels.now() + pauseAfter(answer.tries))
    } catch (failure) {
      log.warn('chat_answer_not_put_off', errorTrace(failure))
    }
  }

  function textOf({ run: runId, line }: ChannelAnswerRow, region: Region): string {
    if (runId === null) return lineText(line as ChatLine, region)
    const run = ledger.run(runId)!
    if (run.status !== RunStatus.COMPLETED) return endText(run.status, region)
    // Only the last thing the agent said is sent, not what it said on the way. If that is missing
    // or blank, the text for the run's end takes its place.
    const last = reader.history(run).messages.findLast(({ message }) => message.role === MessageRole.ASSISTANT)
    const words = last ? Buffer.from(contents.load(last.message.contentRef!)).toString() : ''
    return words.trim() || endText(run.status, region)
  }

  return {
    look,
    close() {
      // A request on its way is not called off, but its result is no longer written to the store.
      isClosed = true
      clearTimeout(timer)
    },
  }
}

function threadOf({ account, thread }: ChannelAnswerRow): string {
  return `${account}\n${thread}`
}
