/*
 * Drives a test device from both ends, the user through the chat helper and the agent through the
 * journal, and checks what the conversation catalog then says. The tests cover order and paging,
 * the state and unread marks of a row, the counts of a workspace, the feed of changes, and
 * positions across two ledgers. A fresh device with a stepping clock is opened before each test
 * and closed after it. Most checks act first and then read the row anew, so the order of journal
 * calls within a test matters.
 */
import { randomUUID } from 'node:crypto'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import type {
  ProductConversationCatalogChangeV2,
  ProductConversationCatalogPageV2,
  ProductConversationCatalogSummaryV2,
} from '@quillstead/types/conversation-catalog'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  openTestDevice,
  requestTool,
  startConversation,
  type TestDevice,
  type userOf,
} from '../conversations.fixture.ts'

const WORKSPACE = randomUUID()
/**
 * The failure that a run ends with below. The catalog reports its code in lower case as
 * `error_class`, and `retryable: true` as the recoverability `retryable`.
 */
const BUSY = {
  code: ErrorCode.DEPENDENCY_UNAVAILABLE,
  category: ErrorCategory.GENERAL,
  safeMessage: 'The model is busy.',
  retryable: true,
}

let clock: number
let device: TestDevice
beforeEach(() => {
  clock = Date.now()
  // Every reading moves the clock on by one, so two events within the same real millisecond still
  // get different times and the order by activity is certain. The callback reads the shared
  // variable, which lets a second device go on from the same count.
  device = openTestDevice({ now: () => (clock += 1) })
})
afterEach(() => device.close())

/**
 * The options are spread last, so a test can add a filter or a cursor and could even replace the
 * lifecycle.
 */
async function list(options: object = {}): Promise<ProductConversationCatalogPageV2> {
  return device.port.listConversationCatalogV2({ lifecycle: 'active', ...options })
}

/**
 * On an empty page this gives undefined in spite of its type, and the assertion that follows is
 * what fails.
 */
async function rowOf(id: string): Promise<ProductConversationCatalogSummaryV2> {
  return (await list({ conversation_id: id })).conversations[0]!
}

/**
 * Acknowledges what the given row showed, not what is newest now. A row that was read earlier
 * therefore carries its own older revision, which the repeated acknowledgement below relies on.
 */
function seen(row: ProductConversationCatalogSummaryV2): object {
  const { home_epoch: expected_home_epoch, unread } = row
  return { expected_home_epoch, seen_through: unread.latest_visible_revision, rendered_at: new Date().toISOString() }
}

test('conversations are listed by their last activity, page by page', async () => {
  const chats: ReturnType<typeof userOf>[] = []
  for (let number = 1; number <= 5; number++) chats.push(await startConversation(device.port))
  await chats[1]!.say('Hello')
  // The indexes count from 0. The second chat spoke last and leads; the others follow from the
  // latest started to the first.
  const expected = [1, 4, 3, 2, 0].map((index) => chats[index]!.id)

  const found: string[] = []
  // The update clause runs after the body, so `hasMore` judges the cursor of the page just read.
  // Five rows at two a page make pages of 2, 2 and 1, and the first request has no `after` at all.
  for (let after: object | undefined, hasMore = true; hasMore; hasMore = after !== undefined) {
    const page = await list({ page_size: 2, ...(after && { after }) })
    found.push(...page.conversations.map(({ conversation_id }) => conversation_id))
    after = page.next_cursor
  }
  expect(found).toEqual(expected)

  // The other listing must agree on the order. Its pages hold 3 and 2 rows, and the second has no
  // cursor because nothing is left.
  const first = (await device.port.listConversations({ page_size: 3 })) as Page
  const second = (await device.port.listConversations({ page_size: 3, after: first.next_cursor })) as Page
  const ids = [...first.conversations, ...second.conversations].map(({ conversation_id }) => conversation_id)
  expect(ids).toEqual(expected)
  expect(second.next_cursor).toBeUndefined()
})

/**
 * Just the fields that the casts above need.
 */
interface Page {
  conversations: { conversation_id: string }[]
  next_cursor?: object
}

test('a row tells how the agent fares, what it asks, and what the user has not seen', async () => {
  const { journal, given } = device
  const chat = await startConversation(device.port, { workspace_id: WORKSPACE })
  // Two messages make two runs. Only the first is begun, so the second stays queued until the end
  // of the test.
  const run = await chat.say('Tidy up')
  await chat.say('And then rest')
  journal.begin(run)
  expect(await rowOf(chat.id)).toMatchObject({ execution: { root: { running: 1, queued: 1 } }, unread: { count: 0 } })

  const invocationId = requestTool(journal, run)
  const prompt = journal.store('{}', 'application/json')
  // Takes the first run off the front, so that the next `shift` further down yields the second
  // run.
  given.shift()
  journal.ask(run, { kind: InteractionKind.APPROVAL, invocationId, prompt, responseSchema: 'any' })
  const asking = await rowOf(chat.id)
  // The question moves the first run from running to waiting, leaves the queued one alone, and is
  // itself something unread.
  expect(asking).toMatchObject({
    execution: { root: { waiting: 1, queued: 1 }, wait_reasons: ['approval'] },
    action_required: { count: 1, highest_priority: 'approval', kinds: ['approval'] },
    unread: { count: 1, latest_unread_kind: 'action_required' },
  })
  // The waiting and the queued run together make 2 active executions. The second id belongs to no
  // conversation, yet it gets an entry with zeros, in the order asked for.
  expect(await device.port.workspaceActivity([WORKSPACE, randomUUID()])).toMatchObject({
    workspaces: [
      { active_executions: '2', action_required: '1', unread: '1' },
      { active_executions: '0', action_required: '0', unread: '0' },
    ],
  })

  // Having seen a question does not answer it: the unread mark goes, the required action stays.
  // The same acknowledgement a second time changes nothing.
  expect(await device.port.acknowledgeConversationSeenThrough(chat.id, seen(asking))).toMatchObject({ changed: true })
  expect(await rowOf(chat.id)).toMatchObject({ action_required: { count: 1 }, unread: { count: 0 } })
  expect(await device.port.acknowledgeConversationSeenThrough(chat.id, seen(asking))).toMatchObject({ changed: false })

  // The end of the run comes after the last acknowledgement, so it counts as unread again.
  journal.end(run, { outcome: 'failed', error: BUSY })
  const failure = { kind: 'failed', error_class: 'dependency_unavailable', recoverability: 'retryable' }
  const failed = await rowOf(chat.id)
  expect(failed).toMatchObject({ latest_outcome: failure, unread: { count: 1, latest_unread_outcome: failure } })
  expect(await device.port.workspaceActivity([WORKSPACE])).toMatchObject({
    workspaces: [{ unread: '1', latest_unread_outcome: 'failed' }],
  })
  // What the user has called off themselves is no news.
  await device.port.acknowledgeConversationSeenThrough(chat.id, seen(failed))
  // The failure has just been acknowledged, so a count of 0 at the end shows that the cancelled
  // run added nothing of its own.
  const next = given.shift()!
  await chat.cancel(next)
  journal.end(next, { outcome: 'cancelled' })
  expect(await rowOf(chat.id)).toMatchObject({ latest_outcome: { kind: 'cancelled' }, unread: { count: 0 } })
})

test('watchers get each change once, and none of the text that streams', async () => {
  const chat = await startConversation(device.port)
  const ending = new AbortController()
  // The iterator is pulled by hand, one change at a time. A surplus change would turn up in place
  // of the next one expected and fail that check.
  const changes: AsyncIterator<ProductConversationCatalogChangeV2> = device.port
    .subscribeConversationCatalogV2('active', ending.signal)
    [Symbol.asyncIterator]()
  const next = async () => (await changes.next()).value as ProductConversationCatalogChangeV2

  // A new watcher is first told to read the list, with the position that the list itself has at
  // this moment.
  const start = await next()
  expect(start).toMatchObject({ kind: 'resync_required', latest_position: (await list()).snapshot_position })
  // The message and the start of its run both happen before the next pull, and one upsert that
  // already shows the run as running is expected for them.
  const run = await chat.say('Hello')
  device.journal.begin(run)
  expect(await next()).toMatchObject({ kind: 'upsert', conversation: { execution: { root: { running: 1 } } } })

  // Streamed text must leave the revision as it was. That the next change pulled is the outcome
  // shows that the text was not announced either.
  const { catalog_revision } = await rowOf(chat.id)
  const output = device.journal.openOutput(run, { channel: 1, messageId: randomUUID(), outputId: randomUUID() })
  output.write('Hi')
  output.end()
  expect(await rowOf(chat.id)).toMatchObject({ catalog_revision })

  device.journal.end(run, { outcome: 'completed' })
  expect(await next()).toMatchObject({ kind: 'upsert', conversation: { latest_outcome: { kind: 'succeeded' } } })
  // The run has ended by now. For those who watch active conversations, archiving is a removal.
  await device.port.archiveConversation(chat.id, { ...(await chat.head()), active_run_policy: 'reject' }, 'archive')
  expect(await next()).toMatchObject({ kind: 'remove', conversation_id: chat.id })
  // Ends the subscription before the device is closed.
  ending.abort()
})

// The second device has a ledger of its own but shares the clock, so its position can be higher
// only if it comes from the time and not from a count that starts afresh. The positions are
// compared as BigInt, since text would put "9" after "10". This device is closed here because
// `afterEach` knows only the first.
test('positions go on from where the clock is, even in a new ledger', async () => {
  await startConversation(device.port)
  const { snapshot_position } = await list()
  const reinstalled = openTestDevice({ now: () => (clock += 1) })
  await startConversation(reinstalled.port)
  const { snapshot_position: later } = await reinstalled.port.listConversationCatalogV2({ lifecycle: 'active' })
  expect(BigInt(later)).toBeGreaterThan(BigInt(snapshot_position))
  reinstalled.close()
})
