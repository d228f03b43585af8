/*
 * Checks how a conversation is cut into windows and that the windows add up to the whole. Each
 * test starts with a fresh device and one empty chat. `turn` has the user speak and `answer` plays
 * the agent until the run has ended, while `windows` follows the cursors back from the newest
 * window to the oldest.
 */
import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import type { ProductProjection, ProductProjectionWindow } from '@quillstead/types/projection'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  openTestDevice,
  projectionOf,
  startConversation,
  type TestDevice,
  type userOf,
} from '../conversations.fixture.ts'

let device: TestDevice
let chat: ReturnType<typeof userOf>
beforeEach(async () => {
  device = openTestDevice()
  chat = await startConversation(device.port)
})
afterEach(() => device.close())

/** Says something and has it answered in several messages. */
async function turn(text: string, answers: number): Promise<string> {
  return answer(await chat.say(text), answers)
}

/**
 * Plays a run from its beginning to its end and returns the same id, so that the run can be
 * repeated later. With 0 answers the run ends without a message from the agent.
 */
function answer(run: string, answers: number): string {
  const { journal, given } = device
  journal.begin(run)
  for (let round = 1; round <= answers; round++) {
    // A new id in each round makes each answer a message of its own. The output is ended before
    // its message is committed.
    const messageId = randomUUID()
    const output = journal.openOutput(run, { channel: OutputChannel.ASSISTANT_TEXT, messageId, outputId: randomUUID() })
    output.write(`Answer ${round}`)
    output.end()
    journal.commitMessage(run, messageId)
  }
  given.shift()
  journal.end(run, { outcome: 'completed' })
  return run
}

async function windows(limit: number): Promise<ProductProjection[]> {
  const found: ProductProjection[] = []
  // The body sets both variables from the window just read. Older windows go in at the front, so
  // the result runs from oldest to newest.
  for (let before: string | undefined, hasMore = true; hasMore;) {
    const options = before === undefined ? { limit } : { limit, before }
    const window = (await device.port.getConversationProjectionWindow(chat.id, options)) as ProductProjectionWindow
    found.unshift(window.projection)
    before = window.older_cursor
    hasMore = window.has_older
  }
  return found
}

test('windows are cut between turns, and together they are the whole', async () => {
  for (const [text, answers] of [
    ['One', 1],
    ['Two', 5],
    ['Three', 0],
    ['Four', 2],
  ] as const)
    await turn(text, answers)
  // With the user's message the turns have 2, 6, 1 and 3 messages. Going back with a limit of 3,
  // the last turn fills one window; the third has just 1, so the second joins it and makes 7; the
  // first is left with 2.
  const whole = await projectionOf(device.port, chat.id)
  const parts = await windows(3)
  expect(parts.map(({ messages }) => messages.length)).toEqual([2, 7, 3])
  // Joined end to end, the parts must equal the whole, which rules out gaps, repeats and a changed
  // order.
  for (const list of ['messages', 'runs', 'activities', 'stream_outputs'] as const) {
    expect(parts.flatMap((part): unknown[] => part[list])).toEqual(whole[list])
  }
})

test('a repeated run has its message with it, however far back that was said', async () => {
  // The id is chosen here so that the message can be recognised in both windows and whole.
  const message = randomUUID()
  const first = answer(await chat.say('Say it again', message), 1)
  await turn('Something else', 1)
  const repeated = answer(await chat.retry(first, 1, message), 1)
  // The repeated run alone has two messages, which is enough for a limit of 1, so the turn in
  // between stays out. The old message still comes along and still names the run in which it was
  // first said.
  const [newest] = (await windows(1)).slice(-1)
  expect(newest!.runs).toMatchObject([{ run_id: repeated, retry_source_message_id: message }])
  expect(newest!.messages).toMatchObject([{ message_id: message, source_run_id: first }, { role: 'assistant' }])
  const whole = await projectionOf(device.port, chat.id)
  // Two runs share the message, but the whole shows it once.
  expect(whole.messages.filter(({ message_id }) => message_id === message)).toHaveLength(1)
})

test('the newest window has all runs that are still to come', async () => {
  // None of these runs is begun, so all three are open and the window must reach back to the
  // first, although one message was asked for.
  const runs = [await chat.say('One'), await chat.say('Two'), await chat.say('Three')]
  const { projection } = await device.port.getConversationReadBootstrap(chat.id, { limit: 1 })
  expect((projection as ProductProjection).active_runs.map(({ run_id }) => run_id)).toEqual(runs)
})
