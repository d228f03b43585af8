/*
 * Joins an older window of history to the state already shown. bringsNews tells whether a window
 * holds anything unknown, and mergeOlderState moves the unknown parts over from a second state
 * built for that window. Messages found in both are completed in place, so the known object
 * survives, and the maps are refilled so that older entries stand in their order. Runs must be
 * merged before the messages are arranged, and artifact places can be worked out only after that.
 */
import type { ProductProjection } from '@quillstead/types/projection'
import { textOrEmpty } from '@quillstead/types/untested-values'
import type { ChatStreamItem, LedgerMessage } from './ledger-message.ts'
import { arrangeMessages, type IndexedMessages, namesOf } from './message-index.ts'
import { inOrderOfRuns } from './message-order.ts'
import type { LedgerProjectionHost } from './projection-types.ts'
import { messageAt } from './stream-items.ts'

type HistoryState = IndexedMessages & LedgerProjectionHost

/** Whether anything in the window isn't known yet. */
export function bringsNews(state: HistoryState, { messages, runs }: ProductProjection): boolean {
  // A message of a private model run counts as known, as it would otherwise be news each time. An
  // empty window brings no news.
  const isKnown = ({ message_id, source_run_id }: (typeof messages)[number]) =>
    state.messageIndexes.has(message_id) || state.isPrivateModelRun(source_run_id)
  return !messages.every(isKnown) || !runs.every(({ run_id }) => state.runs.has(run_id))
}

/** Takes over older messages. What is known already stays as it is. */
export function mergeOlderState(state: HistoryState, older: HistoryState): void {
  const news: LedgerMessage[] = []
  /** The messages that now stand for those of the window. */
  const shownAs = new Map<LedgerMessage, LedgerMessage>()
  for (const message of older.messages) {
    const known = findKnown(state, message)
    if (known) addMissing(known, message)
    else news.push(message)
    shownAs.set(message, known ?? message)
  }
  // These entries still hold indexes into older.messages. They are set aside here and translated
  // once the messages have their final places.
  const artifacts = [...older.artifactMessages].filter(([id]) => !state.artifactMessages.has(id))
  addInOrder(state.activities, older.activities)
  addInOrder(state.runs, older.runs)
  addInOrder(state.outputStates, older.outputStates)
  addInOrder(state.invocationToolCalls, older.invocationToolCalls)
  addInOrder(state.invocationRunIds, older.invocationRunIds)
  // The order of messages is taken from state.runs, so the older runs have to be in that map by
  // now.
  arrangeMessages(state, inOrderOfRuns([...news, ...state.messages], state.runs))

  // Goes from the old index to the message, then to the message that stands for it, then to its
  // new index. Example: an artifact at older index 0 whose message was already known, and now sits
  // at 4, is stored with 4.
  const places = new Map(state.messages.map((message, index) => [message, index]))
  for (const [id, { messageIndex, entry }] of artifacts) {
    const message = shownAs.get(messageAt(older.messages, messageIndex))!
    state.artifactMessages.set(id, { messageIndex: places.get(message)!, entry })
  }
}

/**
 * Any shared name decides first. An answer without one is then looked up by its run, which is how
 * two halves of one answer meet. Index 0 is a hit, hence the comparisons with undefined.
 */
function findKnown(state: HistoryState, message: LedgerMessage): LedgerMessage | undefined {
  const index =
    namesOf(message)
      .map((name) => state.messageIndexes.get(name))
      .find((known) => known !== undefined) ??
    (message.type === 'ai' ? state.runMessageIndexes.get(message.extra_data?.run_id ?? '') : undefined)
  return index === undefined ? undefined : messageAt(state.messages, index)
}

/** An answer that reaches over the edge of a window: the other part of it comes now. */
function addMissing(known: LedgerMessage, older: LedgerMessage): void {
  if (known.type !== 'ai') return
  const keys = new Set(known.streamItems?.map(keyOf))
  const items = older.streamItems?.filter((item) => !keys.has(keyOf(item))) ?? []
  if (items.length > 0) {
    // Text must be joined after sorting. Example: known text "b" at order 5 and older text "a" at
    // order 2 give the content "ab".
    known.streamItems = [...items, ...(known.streamItems ?? [])].sort((one, other) => one.order - other.order)
    const joined = (type: 'text' | 'reasoning') =>
      known.streamItems!.map((item) => (item.type === type ? textOrEmpty(item.content ?? item.reasoning) : '')).join('')
    // The content is rebuilt only if text was added; otherwise the known content stays untouched.
    // Reasoning follows the same rule.
    if (items.some(({ type }) => type === 'text')) known.content = joined('text')
    if (items.some(({ type }) => type === 'reasoning')) known.reasoning = joined('reasoning')
  }
  const calls = new Set(known.tool_calls?.map(({ tool_call_id }) => tool_call_id))
  known.tool_calls = withMissing(known.tool_calls, older.tool_calls, ({ tool_call_id }) => !calls.has(tool_call_id))
  const nameOf = (artifact: Record<string, unknown>) => artifact.artifact_id ?? artifact.output_id
  const artifacts = new Set(known.artifacts?.map(nameOf))
  known.artifacts = withMissing(known.artifacts, older.artifacts, (artifact) => !artifacts.has(nameOf(artifact)))
  // The known results are spread last, so they win where both parts have a result under the same
  // key.
  if (older.tool_results) known.tool_results = { ...older.tool_results, ...known.tool_results }
  const names = new Set(namesOf(known))
  const aliases = namesOf(older).filter((name) => !names.has(name))
  if (aliases.length > 0) {
    const message_aliases = [...(known.extra_data?.message_aliases ?? []), ...aliases]
    known.extra_data = { ...known.extra_data, message_aliases }
  }
}

/** By output, call or question. */
function keyOf({ type, segmentId, tool_call, interaction }: ChatStreamItem): string {
  return `${type}:${tool_call?.tool_call_id ?? interaction?.interaction_id ?? segmentId}`
}

/**
 * Returns the known array itself when nothing is missing, so undefined stays undefined and doesn't
 * become an empty list.
 */
function withMissing<Element>(
  known: Element[] | undefined,
  older: Element[] | undefined,
  isMissing: (element: Element) => boolean,
): Element[] | undefined {
  const missing = older?.filter(isMissing) ?? []
  return missing.length > 0 ? [...missing, ...(known ?? [])] : known
}

/** Adds what is unknown, each in front of the known entry that follows it. What is known stays as it is. */
function addInOrder<Key, Value>(map: Map<Key, Value>, older: ReadonlyMap<Key, Value>): void {
  const current = [...map]
  // A Map keeps the order of insertion, and setting an existing key doesn't move it. So the map is
  // emptied and refilled, which also keeps the same Map object for those who hold it.
  map.clear()
  const known = new Map(current.map(([key], index) => [key, index]))
  let next = 0
  let news: [Key, Value][] = []
  // Example: known b, d and older a, b, c. The a waits in news until b is met, then a and b are
  // written; c waits to the end and is written before the remaining d. The result is a, b, c, d.
  for (const entry of older) {
    const place = known.get(entry[0])
    if (place === undefined) {
      news.push(entry)
      continue
    }
    for (; next < place; next++) map.set(...current[next]!)
    for (const one of news) map.set(...one)
    news = []
    // If the two orders disagree, the known entry may have been written already; next is then past
    // its place and it isn't written again.
    if (next === place) map.set(...current[next++]!)
  }
  for (const entry of [...news, ...current.slice(next)]) map.set(...entry)
}
