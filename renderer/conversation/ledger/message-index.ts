/*
 * Keeps the list of messages together with two maps that lead from names and from runs to places
 * in that list. New messages go in through one function that also indexes them, and any removal or
 * new order rebuilds the maps from scratch, so the three agree. Everything works in place on the
 * state that is passed in. An index that was handed out holds only until the messages are arranged
 * anew.
 */
import { ChatMessageStatus, type ChatMessageType } from '../../agent-runtime/messages/chat-message.ts'
import { filesOfAttachments } from './event-data.ts'
import type { LedgerMessage, LedgerMessageData } from './ledger-message.ts'
import type { LedgerProjectionChange, LedgerProjectionState, UserMessageUpdate } from './projection-types.ts'
import { messageAt } from './stream-items.ts'

/** Messages, and how they are found: by any of their names, and answers by their runs. */
export interface IndexedMessages extends Pick<
  LedgerProjectionState,
  'messages' | 'runs' | 'activities' | 'activeRunIds' | 'artifactMessages'
> {
  readonly conversationId: string
  /**
   * Leads to a message by its id, its message_id and each of its aliases; namesOf says which.
   */
  readonly messageIndexes: Map<string, number>
  /**
   * Holds answers only: a question carries a run_id as well, but isn't found by it.
   */
  readonly runMessageIndexes: Map<string, number>
}

/** A run has one answer. The first message that is told of it gives it its name, later ones are other names of it. */
export function ensureAssistantMessage(
  state: IndexedMessages,
  messageId: string | undefined,
  runId: string | undefined,
  occurredAt: string,
): number {
  const { messages, messageIndexes, runMessageIndexes, conversationId } = state
  // The message's own name goes before the run, so a known message is found even if the run has
  // led elsewhere.
  const known = messageIndexes.get(messageId ?? '') ?? runMessageIndexes.get(runId ?? '')
  if (known === undefined) {
    // Without either name the message could never be found again, and each further event would
    // make another one.
    if (!messageId && !runId) {
      throw new Error('Agent Runtime assistant projection requires a Message or Run identity')
    }
    // If only the run is known, the id is made from it and message_id stays open until a message
    // is named.
    const message = newMessage('ai', messageId ?? `run_${runId}`, occurredAt, {
      message_id: messageId,
      conversation_id: conversationId,
      run_id: runId,
      participant_id: state.runs.get(runId ?? '')?.executor_participant_id,
    })
    return addMessage(state, message)
  }
  const message = messageAt(messages, known)
  // Say run "r1" starts to stream: the id is "run_r1". Then "m1" is told of and becomes the
  // message_id, and "m2" after it becomes an alias. All three names lead to the same index, and
  // the id itself never changes here.
  if (messageId && !messageIndexes.has(messageId)) {
    const { message_id, message_aliases = [] } = message.extra_data ?? {}
    const name = message_id ? { message_aliases: [...message_aliases, messageId] } : { message_id: messageId }
    message.extra_data = { ...message.extra_data, ...name }
    messageIndexes.set(messageId, known)
  }
  // The message may have been found by its own name and be no answer, so the type is tested before
  // the run is tied to it.
  if (runId && message.type === 'ai') {
    // The first answer keeps the run; a later one doesn't take it over.
    if (!runMessageIndexes.has(runId)) runMessageIndexes.set(runId, known)
    applyRunParticipant(state, message, runId)
  }
  return known
}

/** Whoever carries out a run is the author of its answer. */
export function applyRunParticipant({ runs }: IndexedMessages, message: LedgerMessage, runId: string): void {
  // Does nothing as long as the run or its participant is unknown, so an earlier participant isn't
  // wiped out.
  const participant_id = runs.get(runId)?.executor_participant_id
  if (participant_id && message.type === 'ai') message.extra_data = { ...message.extra_data, participant_id }
}

export function upsertUserMessage(state: IndexedMessages, update: UserMessageUpdate): number {
  const { messageId, text, attachmentRefs, record, channelProvider, channelSender, extras } = update
  // A channel that is missing is left out and so keeps its earlier value, whereas an extra that is
  // null becomes undefined and overwrites it.
  const data: LedgerMessageData = {
    ledger_record_id: record.record_id,
    ledger_conversation_seq: record.conversation_seq,
    participant_id: record.participant_id,
    attachment_refs: attachmentRefs,
    ...(channelProvider && { channel_provider: channelProvider }),
    ...(channelSender && { channel_sender: channelSender }),
    ...Object.fromEntries(Object.entries(extras).map(([name, extra]) => [name, extra ?? undefined])),
  }
  // The run_id is set only when the message is created; a later update leaves it alone.
  const index =
    state.messageIndexes.get(messageId) ??
    addMessage(
      state,
      newMessage('user', messageId, record.occurred_at, {
        message_id: messageId,
        conversation_id: state.conversationId,
        run_id: record.run_id,
      }),
    )
  const message = messageAt(state.messages, index)
  // Text and files are replaced as a whole, while extra_data is merged over what was there.
  message.content = text
  message.files = filesOfAttachments(attachmentRefs)
  message.extra_data = { ...message.extra_data, ...data }
  return index
}

export function ensureSystemMessage(state: IndexedMessages, id: string, occurredAt: string): number {
  // A known notice is returned untouched; its text is up to the caller.
  const known = state.messageIndexes.get(id)
  return known ?? addMessage(state, newMessage('system', id, occurredAt, { conversation_id: state.conversationId }))
}

/** Answers stream until their run ends. */
export function newMessage(
  type: ChatMessageType,
  id: string,
  occurredAt: string,
  data: LedgerMessageData,
): LedgerMessage {
  // Only answers start out as streaming and carry the agent's id; the others are complete at once.
  const isAnswer = type === 'ai'
  return {
    id,
    type,
    content: '',
    status: isAnswer ? ChatMessageStatus.STREAMING : ChatMessageStatus.COMPLETED,
    streaming: isAnswer,
    timestamp: Date.parse(occurredAt),
    extra_data: { ...data, ...(isAnswer && { agent_id: AGENT_ID }), runtime_owner: 'rust_agent_v1' },
    ...(isAnswer && { agent_id: AGENT_ID }),
  }
}

const AGENT_ID = 'quillstead'

export function addMessage(state: IndexedMessages, message: LedgerMessage): number {
  // push gives the new length, so with three messages before it returns 4, and the place is 3.
  const index = state.messages.push(message) - 1
  indexMessage(state, message, index)
  return index
}

/** Puts the messages into this order, without those that aren't in it. Everything that knows a place follows. */
export function arrangeMessages(state: IndexedMessages, next: readonly LedgerMessage[]): void {
  const { messages, messageIndexes, runMessageIndexes, artifactMessages } = state
  // Messages are matched as objects, not by id: next has to hold the same objects, as a copy would
  // lose its artifacts.
  const places = new Map(next.map((message, index) => [message, index]))
  // Must run before the list is emptied, because the old places are resolved against the old list.
  // With a, b, c arranged as a, c, artifacts of c move from 2 to 1, and those of b are dropped.
  for (const [id, place] of artifactMessages) {
    const messageIndex = places.get(messageAt(messages, place.messageIndex))
    if (messageIndex === undefined) artifactMessages.delete(id)
    else artifactMessages.set(id, { ...place, messageIndex })
  }
  // Empties the array itself, so whoever holds it sees the new order. Therefore next has to be
  // another array, or it would be emptied along with it.
  messages.length = 0
  messageIndexes.clear()
  runMessageIndexes.clear()
  for (const message of next) addMessage(state, message)
}

/** The user has taken a message back, and with it the run that worked on it. */
export function removeRetractedTurn(
  state: IndexedMessages,
  messageId: string,
  runId: string | undefined,
): LedgerProjectionChange {
  const { messages, messageIndexes, runMessageIndexes, runs, activities, activeRunIds } = state
  const question = messageIndexes.get(messageId)
  // If the event names no run, the one noted on the question is taken.
  const run = runId ?? messages[question ?? -1]?.extra_data?.run_id ?? ''
  const removed = [question, runMessageIndexes.get(run)].filter((index) => index !== undefined)
  // What it has made of an earlier result is gone, too: the version before shows again.
  const artifacts = removed.flatMap((index) => messages[index]!.artifacts ?? [])
  // Returns before anything has been changed, so the caller gets the state undivided when it has
  // to start over.
  if (artifacts.some(({ version }) => Number(version) > 1)) return { projectionResetRequired: true }

  // Has to be read before the run is deleted. Several runs may share an activity, so it goes only
  // with the last of them.
  const activityId = runs.get(run)?.activity_id
  runs.delete(run)
  activeRunIds.delete(run)
  if (activityId && !runs.values().some(({ activity_id }) => activity_id === activityId)) activities.delete(activityId)
  // The run and its activity are gone by now, even if no message of theirs was on show.
  if (removed.length === 0) return {}
  const remaining = messages.filter((_message, index) => !removed.includes(index))
  arrangeMessages(state, remaining)
  // Everything from the first removed place on has moved: with the question at 2 and the answer at
  // 3, that is 2.
  return { messagesChangedFrom: Math.min(...removed) }
}

function indexMessage(
  { messageIndexes, runMessageIndexes }: IndexedMessages,
  { id, type, extra_data }: LedgerMessage,
  index: number,
): void {
  // If two messages share a name, the one that is indexed later gets it.
  for (const name of namesOf({ id, extra_data })) messageIndexes.set(name, index)
  if (type === 'ai' && extra_data?.run_id) runMessageIndexes.set(extra_data.run_id, index)
}

/**
 * The id and the message_id may be the same; the name is then listed twice, which does no harm in
 * a map.
 */
export function namesOf({ id, extra_data }: Pick<LedgerMessage, 'id' | 'extra_data'>): string[] {
  return [id, extra_data?.message_id, ...(extra_data?.message_aliases ?? [])].filter((name) => name !== undefined)
}
