/*
 * Checks how taking back, branching and changing between branches alter what a conversation holds.
 * The helper talk() says lines as the user and has each answered with the same text and an
 * exclamation mark. The helper texts() reads the conversation both from the pages' side and from
 * the journal and fails if the two differ, so each expected list checks both. Device and
 * conversation are made anew for each test.
 */
import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestPort } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { openTestDevice, projectionOf, startConversation, type TestDevice, userOf } from '../conversations.fixture.ts'

let device: TestDevice
let chat: ReturnType<typeof userOf>
beforeEach(async () => {
  device = openTestDevice()
  chat = await startConversation(device.port)
})
afterEach(() => device.close())

/** What both sides have said, as pages show it and as models are told. */
async function texts({ port, journal } = device): Promise<string[]> {
  const { messages, runs } = await projectionOf(port, chat.id)
  const shown = await Promise.all(messages.map(async ({ content_ref }) => port.readContent(content_ref)))
  // There has to be at least one run, or there is nothing to read an id from.
  const last = runs.at(-1)!.run_id
  // The journal gives the latest run first and then the earlier ones backwards, so the list is
  // reversed to match the order on pages.
  const told = [journal.read(last), ...journal.earlier(last)]
    .toReversed()
    .flatMap(({ message, replies }) => [message.content, ...replies.map(({ content }) => content)])
    .map((content) => Buffer.from(journal.load(content)).toString())
  expect(shown.map((bytes) => Buffer.from(bytes).toString())).toEqual(told)
  return told
}

/**
 * Plays the agent for one run from beginning to end, so that the conversation is free for the next
 * command.
 */
function answer(run: string, text: string): void {
  const { journal } = device
  journal.begin(run)
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  journal.openOutput(run, output).write(text)
  journal.end(run, { outcome: 'completed' })
}

/** Answers the ids of the messages. */
async function talk(...lines: string[]): Promise<string[]> {
  // The ids are chosen here and not by the device, so that tests can later name a message to take
  // back or to branch at.
  const ids = lines.map(() => randomUUID())
  for (const [index, line] of lines.entries()) answer(await chat.say(line, ids[index]), `${line}!`)
  return ids
}

test('a message that is taken back is gone with all that followed it, also after a crash', async () => {
  const [, second] = await talk('One', 'Two', 'Three')
  await chat.takeBack(second!)
  expect(await texts()).toEqual(['One', 'One!'])
  // The message is no longer there, so taking it back again is refused.
  await expect(chat.takeBack(second!)).rejects.toMatchObject({ code: 'INVALID_COMMAND' })
  await talk('Four')
  const restarted = device.afterKill()
  expect(await texts(restarted)).toEqual(['One', 'One!', 'Four', 'Four!'])
  const { conversations } = await restarted.port.listConversationCatalogV2({ lifecycle: 'active' })
  // Four answers were given, but those to "Two" and "Three" went with their messages. "One!" and
  // "Four!" remain.
  expect(conversations).toMatchObject([{ unread: { count: 2 } }])
  restarted.close()
})

test('a branch goes on from an earlier message, and the way leads back to what it left', async () => {
  const [first, second] = await talk('One', 'Two', 'Three')
  // Answers the id of the branch that was left, which goTo() needs for the way back.
  const left = await chat.branchAt(first!)
  await talk('Four', 'Five')
  expect(await texts()).toEqual(['One', 'One!', 'Four', 'Four!', 'Five', 'Five!'])
  expect(await device.port.getConversation(chat.id)).toMatchObject({
    context_branches: [{ parent_branch_id: left, origin: 'fork', fork_from_sequence: expect.any(String) }],
  })

  const otherWays = async () => (await device.port.getConversation(chat.id)).other_ways
  // The text is that of the first message after the fork. The four messages are "Two" and "Three"
  // with their answers; what both branches share is not counted.
  const back = { branch_id: left, after_message_id: first, text: 'Two', message_count: 4 }
  expect(await otherWays()).toEqual([back])

  await chat.goTo(left)
  const before = ['One', 'One!', 'Two', 'Two!', 'Three', 'Three!']
  expect(await texts()).toEqual(before)
  expect(await otherWays()).toMatchObject([{ after_message_id: first, text: 'Four', message_count: 4 }])
  // What happens here from now on is no business of the other branch.
  const { runs } = await projectionOf(device.port, chat.id)
  // Tries the run of "One" again, which both branches share. The new answer must not show on the
  // other branch, where "One!" is still expected.
  answer(await chat.retry(runs[0]!.run_id, 1, first!), 'Once more')
  const { context_branches } = await device.port.getConversation(chat.id)
  await chat.goTo(context_branches[0]!.branch_id)
  expect(await texts()).toEqual(['One', 'One!', 'Four', 'Four!', 'Five', 'Five!'])
  // "Two" exists, but not on the branch that is now open.
  await expect(chat.branchAt(second!)).rejects.toMatchObject({ code: 'INVALID_COMMAND' })
})

test('a message that is taken back on one branch is on no other', async () => {
  const [, second] = await talk('One', 'Two')
  // Branches after "Two", so both branches hold "One" and "Two". Then "Three" is said on the new
  // one and "Four" on the old.
  const left = await chat.branchAt(second!)
  await talk('Three')
  await chat.goTo(left)
  await talk('Four')
  await chat.takeBack(second!)
  expect(await texts()).toEqual(['One', 'One!'])
  const { context_branches } = await device.port.getConversation(chat.id)
  await chat.goTo(context_branches[0]!.branch_id)
  // "Two" is gone here as well, but "Three", which followed it on this branch only, stays. On the
  // other branch "Four" went with it.
  expect(await texts()).toEqual(['One', 'One!', 'Three', 'Three!'])
})

test('whoever has not seen a branch can’t command, and none begins while the agent works', async () => {
  const [first] = await talk('One', 'Two')
  // Taken before the branch begins, so the command that carries it below is out of date and meets
  // a conflict.
  const old = await chat.head()
  const left = await chat.branchAt(first!)
  const late = device.port.setConversationTitle(chat.id, { ...old, title: 'Late' }, 'title')
  await expect(late).rejects.toMatchObject({ code: 'CONVERSATION_SEQ_CONFLICT' })

  const run = await chat.say('Three')
  // Begun and not ended, so the agent counts as working during all three attempts.
  device.journal.begin(run)
  for (const attempt of [chat.branchAt(first!), chat.goTo(left), chat.takeBack(first!)]) {
    await expect(attempt).rejects.toMatchObject({ code: 'RUN_TRANSITION_INVALID' })
  }
})

test('a message can be taken back while the work on it is still coming to its end', async () => {
  const [message] = await talk('One')
  const { runs } = await projectionOf(device.port, chat.id)
  const run = await chat.retry(runs[0]!.run_id, 1, message!)
  device.journal.begin(run)
  // Cancelling only asks the run to stop. It comes to its end with the journal.end() further down.
  await chat.cancel(run)
  const arrived = Promise.withResolvers<void>()
  // Wraps the device's handlers to learn when the command has reached the device. Only then is the
  // run ended, which makes sure that the command came while it was still open.
  const port = createTestPort({
    ...device.handlers,
    retractMessage(command, call) {
      arrived.resolve()
      return device.handlers.retractMessage!(command, call)
    },
  })
  // Not awaited yet, because the run it may have to wait for is ended only below.
  const takenBack = userOf(port, chat.id).takeBack(message!)
  await arrived.promise
  device.journal.end(run, { outcome: 'cancelled' })
  await takenBack
  expect((await projectionOf(device.port, chat.id)).runs).toEqual([])
})
