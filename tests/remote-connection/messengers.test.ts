/*
 * Drives the application's window against a test Feishu server and a scripted model, from entering
 * a bot's secret to the answers that people get. Both tests share one running application, and
 * their order matters: the first signs Ann out and Bea in, and the second goes on as Bea and
 * quits. A message starts with bot.hear, whose id ties it to the answers in bot.said.
 */
import type { TestBot } from '@quillstead/test-feishu/bot'
import { writeConnectorProgram } from '@quillstead/test-feishu/connector-program'
import { createTestFeishu } from '@quillstead/test-feishu/server'
import { expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, hears, openChat, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { connectModel, signInByCode, signOut } from '../page/open-window.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'

/** Ann has talked to her agent. */
const application = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const feishu = await createTestFeishu({ repeatAfterMs: 500 })
  afterUse(() => feishu.close())
  // This has to be set before openChat, so that the application starts with the path of the test
  // connector.
  vi.stubEnv('QUILLSTEAD_FEISHU_CONNECTOR_PATH', await writeConnectorProgram(folder, feishu.url))
  // The greedy match finds the last mark in the whole request: after mark-one and mark-two the
  // answer is "You said mark-two." Without any mark it is "You said hello."
  const { user, model } = await openChat(folder, {
    // Repeats the last words that it was told.
    turns: ({ body }) => [`You said ${/.*(mark-\w+)/s.exec(JSON.stringify(body.messages))?.[1] ?? 'hello'}.`],
  })
  await say(user, 'Hello')
  await hears(user, 'You said hello.')
  return { feishu, user, model }
})

async function enter(user: Window, { appId }: TestBot['app'], secret: string): Promise<void> {
  await user.fill('App ID*', appId)
  await user.fill('App secret*', secret)
  await user.press('Save and connect')
}

const answersTo = (bot: TestBot, message: string) => bot.said.filter(({ replyTo }) => replyTo === message)

/** Somebody writes, tells the user their code, and is let in. Answers what they have written. */
async function letIn(user: Window, bot: TestBot, text: string): Promise<string> {
  const message = bot.hear(text)
  const [told] = await vi.waitFor(() => {
    // Until the user approves, the one answer is the message with the pairing code.
    expect(answersTo(bot, message)).toHaveLength(1)
    return answersTo(bot, message)
  })
  // The user has to see the very code that the person was sent, two groups of four hexadecimal
  // digits.
  await user.sees(/[0-9A-F]{4}-[0-9A-F]{4}/.exec(told!.text)![0])
  await user.press('Approve')
  // The same message is answered once its sender is let in, so callers wait for that answer by
  // this id.
  return message
}

/**
 * Looks at the last answer only, since the first one to a newcomer is the pairing code.
 */
const hearsBack = (bot: TestBot, message: string, text: string) =>
  vi.waitFor(() => expect(answersTo(bot, message).at(-1)?.text).toBe(text))

test('what is wrong with a bot is said in a sentence, and after signing out it is silent', async () => {
  const { feishu, user } = application()
  await click(user, 'Remote Connections')
  const bot = feishu.createBot()
  await enter(user, bot.app, 'a wrong one')
  await user.sees('Feishu or Lark refuses this App ID and secret')
  feishu.vanish()
  await enter(user, bot.app, bot.app.secret)
  await user.sees("Feishu or Lark can't be reached")
  feishu.comeBack()
  // Nothing is filled in again: the form has kept the values of the attempt that failed.
  await user.press('Save and connect')
  await user.sees('Owned by Desktop Runtime · connected')

  // With a new secret and its connections cut, the bot can't come back by itself. Entering the new
  // secret mends the account.
  bot.resetSecret()
  bot.cutConnections()
  await user.sees('Owned by Desktop Runtime · degraded')
  await enter(user, bot.app, bot.app.secret)
  await user.sees('Owned by Desktop Runtime · connected')
  // The account is the same one.
  expect(await user.page.evaluate(`document.querySelectorAll('.channel-account').length`)).toBe(1)
  await hearsBack(bot, await letIn(user, bot, 'mark-four'), 'You said mark-four.')

  await signOut(user)
  // Only when no connection is left does the bot hear mark-five, or the message could still reach
  // Ann's agent.
  await vi.waitFor(() => expect(bot.connections).toBe(0))
  const unheard = bot.hear('mark-five')
  await signInByCode(user, 'bea@mail.test')
  await click(user, 'Remote Connections')
  await user.sees('No accounts')
  expect(await user.page.evaluate('document.body.innerText')).not.toMatch(/mark-|cli_|Authorization approved/)
  // Signing in as somebody else doesn't fetch the message either: it stays unconfirmed and
  // unanswered.
  expect([bot.isConfirmed(unheard), answersTo(bot, unheard)]).toEqual([false, []])
})

test('people reach the agent from Feishu, once the user has connected a bot and let them in', async () => {
  const { feishu, user, model } = application()
  // Bea has no bots yet.
  await connectModel(user, model, "Open bea's user profile")
  // Counted after the model is connected, so that only requests caused by the messages make the
  // difference.
  const earlier = model.requests.length
  await click(user, 'Remote Connections')
  const bot = feishu.createBot({ name: 'Studio bot' })
  await enter(user, bot.app, bot.app.secret)
  await user.sees('Studio bot')
  await user.sees('Owned by Desktop Runtime · connected')

  const first = await letIn(user, bot, 'mark-one')
  await hearsBack(bot, first, 'You said mark-one.')
  const second = bot.hear('/new mark-two')
  await hearsBack(bot, second, 'You said mark-two.')
  // Two messages make two requests, so the pairing code was sent without asking the model.
  expect(model.requests).toHaveLength(earlier + 2)

  // The command /new began a second conversation, so each one holds just its own question and
  // answer, and the command itself isn't shown.
  for (const text of ['mark-one', 'mark-two']) {
    await click(user, text)
    await vi.waitFor(async () => expect(await rowsOf(user)).toEqual([`Feishu\nAnna\n\n${text}`, `You said ${text}.`]))
  }

  // A scanned code makes a bot without anybody typing a secret.
  await click(user, 'Remote Connections')
  await user.press('Get authorization QR code')
  await user.sees('Open in Feishu')
  // The address behind the link is handed to the test server, which takes the place of a phone
  // that scans the code.
  const address = await user.page.evaluate<string>(`document.querySelector('a[rel~=noopener]').href`)
  const scanned = feishu.scan(address, { name: 'Scanned bot' })!
  await user.sees('Scanned bot')
  await hearsBack(scanned, await letIn(user, scanned, 'mark-three'), 'You said mark-three.')
  await user.quit()
})
