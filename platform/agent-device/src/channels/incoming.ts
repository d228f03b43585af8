/*
 * Takes stored chat messages and submits them to the agent, one at a time for each thread. look()
 * picks the first waiting message of each free thread, bring() fetches its files through the
 * connector, and hand() writes everything in one transaction. bring() then frees the thread and
 * calls look() again for the next message. A failure puts the message off, and a single timer
 * wakes look() for the earliest of those. The set `busy` keeps overlapping calls of look() from
 * taking the same thread twice.
 */
import { rmSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { commandId } from '@quillstead/agent-protocol/command-id'
import type { ActorSchema, ContentRef } from '@quillstead/agent-protocol/common'
import type { AttachmentRefSchema } from '@quillstead/agent-protocol/conversation_records'
import { privateConversationCommand, privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { SubmitMessageCommandSchema } from '@quillstead/agent-protocol/runtime'
import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { type ChannelIngress, channelMediaType } from '@quillstead/types/channel-messages'
import { v5 } from 'uuid'
import type { ContentStore } from '../content/content-store.ts'
import { errorTrace } from '../error-trace.ts'
import type { CallContext, DeviceHandlers } from '../handlers.ts'
import { HOME_EPOCH, type Ledger } from '../ledger/ledger.ts'
import type { ChannelMessageRow } from '../ledger/tables/channels.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { ChannelStore } from './channel-store.ts'
import { missingFileText, type Region } from './chat-texts.ts'
import { isToWait, pauseAfter } from './pauses.ts'
import { ConnectorFailure, type ConnectorProcess } from './connector-process.ts'

/** Brings the agent what people have written, in the order in which they wrote it. */
export interface Incoming {
  /** Something may be there for it. */
  look(): void
  close(): void
}

export interface IncomingDependencies {
  deviceId: string
  ledger: Ledger
  contents: ContentStore
  /** Those that pages use. */
  handlers: DeviceHandlers
  channels: ChannelStore
  connector: Pick<ConnectorProcess, 'ask'>
  isConnected(accountId: string): boolean
  /** There is something to be said by the device itself. */
  onSaid(): void
  /** Where files lie until the agent has them. */
  folder: string
  actor(): Actor
  log: DeviceLog
}

export type Actor = MessageInitShape<typeof ActorSchema> & { tenantId: { value: string } }
type ToHand = ReturnType<ChannelStore['toHand']>[number]
type Attachment = MessageInitShape<typeof AttachmentRefSchema>

/** After that long the agent gets the words alone. */
const MAX_FETCHING_MS = 24 * 60 * 60 * 1000
/**
 * Compared as text with the stored column, so a message without files is recognised without
 * parsing and needs no connection.
 */
const NO_FILES = '[]'
/**
 * Matches "/new", "  /NEW" and "/new What now?", but not "/newer", since a space or the end has to
 * follow. The space itself is not part of the match; trim() removes it later.
 */
const NEW_CONVERSATION = /^\s*\/new(?=\s|$)/i

export function createIncoming(dependencies: IncomingDependencies): Incoming {
  const { deviceId, ledger, contents, handlers, channels, connector, isConnected, onSaid, folder, actor, log } =
    dependencies
  // Both handlers have to be there and to finish without a promise, because hand() calls them
  // inside its transaction.
  const beginConversation = carriedOutAtOnce(handlers.createConversation!)
  const submitMessage = carriedOutAtOnce(handlers.submitMessage!)
  /** Threads with a message in hand. */
  const busy = new Set<string>()
  let timer: NodeJS.Timeout | undefined
  let isClosed = false
  // What a killed process was fetching.
  rmSync(folder, { recursive: true, force: true })

  function look(): void {
    if (isClosed) return
    clearTimeout(timer)
    // A copy, because threads passed over in this round are blocked for this round only, while
    // `busy` holds those with work under way.
    const seen = new Set(busy)
    let wakeAt = Infinity
    for (const message of channels.toHand()) {
      const thread = threadOf(message)
      if (seen.has(thread) || channels.account(message.account)?.status !== 'active') continue
      // Marked even if the message then has to wait, so that a later one can't overtake it. If the
      // first message of a thread is put off for 8 seconds, the second is skipped for as long.
      seen.add(thread)
      // Files come by the account's connection. Once it stands, somebody looks here again.
      if (message.files !== NO_FILES && !isConnected(message.account)) continue
      if (isToWait(message.try_at, channels.now())) wakeAt = Math.min(wakeAt, message.try_at)
      else bring(message, thread).catch((error) => log.warn('chat_messages_not_read', errorTrace(error)))
    }
    if (wakeAt < Infinity) timer = setTimeout(look, wakeAt - channels.now()).unref()
  }

  async function bring(message: ToHand, thread: string): Promise<void> {
    // Happens before the first await, thus still within the look() that chose the message. The
    // next look() finds the thread taken.
    busy.add(thread)
    try {
      const { region } = channels.account(message.account)!
      const files = await fetchFiles(message, region)
      // close() may have come during the fetching. From then on nothing more is written to the
      // store.
      if (isClosed) return
      hand(message, files)
    } catch (error) {
      if (isClosed) return
      // A connector that fails is an ordinary case and is not logged here. Either way the message
      // is put off.
      if (!(error instanceof ConnectorFailure)) log.warn('chat_message_not_handed', errorTrace(error))
      putOff(message)
    } finally {
      // Has to come before look(), which would otherwise skip this thread and leave its next
      // message lying.
      busy.delete(thread)
      look()
    }
  }

  function putOff(message: ToHand): void {
    try {
      channels.handLater(message, channels.now() + pauseAfter(message.tries))
    } catch (error) {
      log.warn('chat_message_not_put_off', errorTrace(error))
    }
  }

  // Fetches one file after the other. If one throws, the whole message is put off and the next try
  // fetches all of them anew; a file that is given up becomes a note in the text instead.
  async function fetchFiles(message: ToHand, region: Region): Promise<FetchedFiles> {
    const attachments: Attachment[] = []
    const notes: string[] = []
    for (const { id, name } of JSON.parse(message.files) as { id: string; name: string }[]) {
      const contentRef = await fetchFile(message, id)
      if (contentRef) attachments.push({ contentRef, displayName: name })
      else notes.push(missingFileText(name, region))
    }
    return { attachments, notes }
  }

  /** Null for one that can't be had. */
  async function fetchFile({ id, account, message, received_at }: ToHand, file: string): Promise<ContentRef | null> {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // The name comes from the ids of file and message, so it is the same at each try, and whatever
    // characters the file's id has, they don't get into the path. The message's id serves as
    // namespace and therefore has to be a UUID.
    const into = path.join(folder, v5(file, id))
    try {
      const { mediaType } = await connector.ask({ do: 'fetch', account, message, file, into })
      return await contents.receive(await readFile(into), mediaType)
    } catch (error) {
      // Other errors, such as a full disk, say nothing about whether the file can be had, so they
      // lead to another try of the message.
      if (!(error instanceof ConnectorFailure)) throw error
      // Only these two codes may pass with time. An 'unreachable' three hours after the message
      // came puts it off; after 25 hours the file is given up. With any other code it is given up
      // at once.
      const mayCome = error.code === 'unreachable' || error.code === 'no_connector'
      if (mayCome && channels.now() - received_at < MAX_FETCHING_MS) throw error
      return null
    } finally {
      await rm(into, { force: true })
    }
  }

  /** Conversation, message and that it was handed over are written together: a kill leaves all of it or nothing. */
  function hand(message: ToHand, { attachments, notes }: FetchedFiles): void {
    const { account, thread, text, name, in_group } = message
    const isNew = NEW_CONVERSATION.test(text)
    const names = attachments.map(({ displayName }) => displayName)
    // "/new What now?" with one missing file gives "What now?" and the note on a second line. A
    // bare "/new" without files gives an empty string.
    const words = [text.replace(NEW_CONVERSATION, '').trim(), ...notes].filter((part) => part !== '').join('\n')
    channels.write(() => {
      // Somebody may have given up the account while the files came.
      if (!channels.toHand().some(({ id }) => id === message.id)) return
      // Belongs to the same transaction as the submitting below. If that throws, the error reaches
      // bring(), which puts the message off.
      channels.handed(message)
      // Without its tie the thread has no conversation, so conversationOf() begins another one
      // below.
      if (isNew) channels.untie(account, thread)
      // A bare "/new" is only confirmed to the sender. The conversation itself begins with the
      // next message of the thread, which finds no tie.
      if (isNew && words === '' && attachments.length === 0) {
        // Runs once the line is committed, so that whoever is woken by it can find the line in the
        // store.
        ledger.store.afterCommit(onSaid)
        return channels.say({ account, thread, reply_to: message.message, line: 'new_conversation' })
      }
      const ingress: ChannelIngress = {
        // Pages and models take a message without words for none.
        text: words || names.join(', ') || '…',
        provider: 'feishu',
        sender: name,
        ...(in_group === 1 && { inGroup: true }),
      }
      submit(message, conversationOf(message), ingress, attachments)
    })
  }

  // Has to run inside the transaction of hand(). The new ids are derived from the message's id, so
  // another try after a failure arrives at the same ones.
  function conversationOf({ id, account, thread }: ToHand): string {
    const tied = channels.thread(account, thread)
    if (tied) return tied.conversation
    const conversation = v5('conversation', id)
    const command = privateConversationCommand({ actor: actor(), deviceId, conversationId: conversation, title: '' })
    beginConversation(command, callWith(privateConversationKey(conversation)))
    channels.tie({ id: v5('thread', id), account, thread, conversation })
    return conversation
  }

  // The conversation has to be in the ledger already, as its participant is read without a check.
  // The message's id is also the idempotency key, and so a repeated submission carries the same
  // one.
  function submit({ id }: ToHand, conversation: string, ingress: ChannelIngress, attachmentRefs: Attachment[]): void {
    const sender = actor()
    const conversationId = { value: conversation }
    const command = create(SubmitMessageCommandSchema, {
      metadata: {
        commandId: { value: commandId(sender.tenantId.value, 'submit_message', id) },
        actor: sender,
        idempotencyKey: id,
        issuedAt: timestampFromMs(channels.now()),
        correlationId: { value: id },
        conversationGuard: { conversationId, expectedHomeEpoch: HOME_EPOCH },
      },
      messageId: { value: id },
      participantId: { value: ledger.conversation(conversation)!.user_participant },
      requestedModelClass: 'chat.balanced',
      requestedFeatures: { reasoningSummary: true, permissionMode: PermissionMode.SUPERVISED },
      content: { case: 'contentRef', value: contents.store(JSON.stringify(ingress), channelMediaType('feishu')) },
      attachmentRefs,
    })
    submitMessage(command, callWith(id))
  }

  return {
    look,
    close() {
      // A fetch under way is not broken off. bring() sees this flag afterwards and drops the
      // result.
      isClosed = true
      clearTimeout(timer)
    },
  }
}

interface FetchedFiles {
  attachments: Attachment[]
  /** On those that can't be had. */
  notes: string[]
}

function threadOf({ account, thread }: Pick<ChannelMessageRow, 'account' | 'thread'>): string {
  // The line break keeps the parts distinct: joined directly, "a" with "bc" and "ab" with "c"
  // would be the same thread.
  return `${account}\n${thread}`
}

function callWith(idempotencyKey: string): CallContext {
  // Nobody keeps the controller, so this signal never aborts.
  return { signal: new AbortController().signal, idempotencyKey }
}

/** Commands are one transaction each, and so can be part of another. */
function carriedOutAtOnce<Command>(handler: (command: Command, call: CallContext) => unknown) {
  return (command: Command, call: CallContext): void => {
    // A promise would mean that work goes on after the transaction has been committed. Throwing
    // makes the surrounding write fail instead.
    if (handler(command, call) instanceof Promise) throw new Error('A command must be carried out at once')
  }
}
