/*
 * Drives the whole connector as the device does, against a local service whose bots and network
 * each test controls. `openService` starts both and `connect` waits until a bot's connection
 * stands. The tests then compare the connector's answers and events with what the service itself
 * has received or counted. A request that fails is answered with a `code` and doesn't throw, so
 * refusals are checked like other answers.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { TestBot, Written } from '@quillstead/test-feishu/bot'
import { createTestFeishu, type TestFeishuOptions } from '@quillstead/test-feishu/server'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MAX_FILE_BYTES } from '../protocol.ts'
import { PATIENCE, startConnector, type TestConnector } from './connector.fixture.ts'

async function openService(options?: TestFeishuOptions) {
  const service = await createTestFeishu(options)
  // Registered before the connector's own cleanup. Vitest runs these last first, so the connector
  // has ended before its service closes.
  onTestFinished(service.close)
  return { service, connector: await startConnector(service.url) }
}

async function connect(connector: TestConnector, bot: TestBot): Promise<void> {
  await connector.ask({ do: 'connect', account: 'account', app: bot.app })
  // The answer to `connect` only says that it has begun. Looking at the last state, not at whether
  // 'connected' was ever told, lets a test connect again after a refusal.
  await vi.waitFor(async () => {
    expect((await connector.events('connection')).at(-1)?.state).toBe('connected')
    expect(bot.connections).toBe(1)
  }, PATIENCE)
}

test('quick messages stay apart and in order, and come again until they are confirmed', async () => {
  const { service, connector } = await openService({ repeatAfterMs: 200 })
  const bot = service.createBot()
  await connect(connector, bot)
  const written = ['One', 'Two', 'Three'].map((text) => bot.hear(text))
  const isConfirmed = () => written.map((message) => bot.isConfirmed(message))

  const messages = await connector.events('message', 3)
  // Nothing is confirmed yet, so repeats may already follow the first three.
  expect(messages.slice(0, 3).map(({ text }) => text)).toEqual(['One', 'Two', 'Three'])
  const sender = { id: 'ou_anna', name: 'Anna' }
  expect(messages[0]).toMatchObject({ account: 'account', inGroup: false, thread: 'oc_ou_anna', files: [], sender })

  await connector.ask({ do: 'confirm', event: messages[0]!.id })
  await vi.waitFor(() => expect(isConfirmed()).toEqual([true, false, false]), PATIENCE)
  const { length } = await connector.events('message')
  // The first one may have been on its way once more.
  const later = await connector.events('message', length + 8)
  // With a `length` of 5 this waits for 13 events and looks at those from the tenth on. The four
  // skipped leave room for a late repeat of 'One'. The set ignores how often the other two came.
  expect(new Set(later.slice(length + 4).map(({ text }) => text))).toEqual(new Set(['Two', 'Three']))
  expect(isConfirmed()).toEqual([true, false, false])
})

test('only people are heard, and in groups only those who address the bot', async () => {
  const { service, connector } = await openService()
  const bot = service.createBot()
  await connect(connector, bot)
  const unheard: Written[] = [
    { text: 'I am a bot', from: { id: 'ou_bot', name: 'Bot', isBot: true } },
    { text: 'Not for the bot', group: 'friends' },
  ]
  // Said before the two that count. Messages are read in turn, so if one of these got through it
  // would stand ahead of them and upset the order below.
  const ignored = unheard.map((message) => bot.hear(message))
  bot.hear({ text: 'What  is\nthat?', group: 'friends', isToBot: true, topic: 'lunch' })
  bot.hear({ text: '', group: 'friends', isToBot: true })

  const [inTopic, call, ...others] = await connector.events('message', 2)
  // Runs of spaces shrink to one while the line break stays, and the topic, not the group's chat,
  // becomes the thread.
  expect(inTopic).toMatchObject({ inGroup: true, thread: 'omt_lunch', text: 'What is\nthat?' })
  // A call without words still arrives, with the mention as its text.
  expect(call).toMatchObject({ thread: 'oc_friends', text: '@Quill' })
  expect(others).toEqual([])
  // Nobody has to hear them again.
  await vi.waitFor(() => expect(ignored.every((message) => bot.isConfirmed(message))).toBe(true), PATIENCE)
})

test('a wrong secret is refused, also one that was right, and a new one helps', async () => {
  const { service, connector } = await openService()
  const bot = service.createBot({ name: 'Helper' })
  const { app } = bot
  expect(await connector.ask({ do: 'check', app })).toMatchObject({ name: 'Helper' })
  expect(await connector.ask({ do: 'check', app: { ...app, secret: 'wrong-secret' } })).toMatchObject({
    code: 'refused',
  })
  expect(await connector.ask({ do: 'check', app: { ...app, appId: 'my app' } })).toMatchObject({ code: 'refused' })

  await connect(connector, bot)
  const renewed = bot.resetSecret()
  // The connector still holds the old secret. The cut ends `connect`, which tells 'connecting',
  // and the next try is refused when it asks for the bot.
  bot.cutConnections()
  const states = await connector.events('connection', 4)
  expect(states.map(({ state }) => state)).toEqual(['connecting', 'connected', 'connecting', 'refused'])
  const answer = { markdown: 'Hello', replyTo: bot.hear('Hi'), thread: 'oc_ou_anna', key: 'hello' }
  expect(await connector.ask({ do: 'send', account: 'account', ...answer })).toMatchObject({ code: 'refused' })

  await connect(connector, bot)
  // Same key as the refused attempt. That one got nothing out, so the answer isn't taken for sent
  // and goes out now, once.
  expect(await connector.ask({ do: 'send', account: 'account', ...answer })).not.toHaveProperty('code')
  expect(bot.said).toHaveLength(1)

  // A connection outlives the secret that it was made with.
  const { length } = await connector.events('connection')
  bot.resetSecret()
  expect(await connector.ask({ do: 'send', account: 'account', ...answer, key: 'other' })).toMatchObject({
    code: 'refused',
  })
  // Nobody cuts the connection this time. The refused answer raises the doubt that ends it, which
  // adds two states: 'connecting', then 'refused'.
  expect((await connector.events('connection', length + 2)).at(-1)?.state).toBe('refused')

  // The log is complete only once the program has ended. A failure's number has to be in it, but
  // no secret and no text of a message.
  const log = await connector.end()
  expect(log).toContain('10014')
  for (const secret of [app.secret, renewed.secret, 'wrong-secret', 'Hello']) expect(log).not.toContain(secret)
})

test('a service that was gone is found again', async () => {
  const { service, connector } = await openService()
  const bot = service.createBot()
  await connect(connector, bot)
  service.vanish()
  await connector.events('connection', 3)
  expect(await connector.ask({ do: 'check', app: bot.app })).toMatchObject({ code: 'unreachable' })
  service.comeBack()
  // However many tries fail meanwhile, they add no event, because a state that stays the same
  // isn't told again. So the fourth can only be the recovery.
  const states = await connector.events('connection', 4)
  expect(states.map(({ state }) => state)).toEqual(['connecting', 'connected', 'connecting', 'connected'])
})

test('answers go out once, in full, and where the question was', async () => {
  const { service, connector } = await openService({ malformed: /<table>/ })
  const bot = service.createBot()
  await connect(connector, bot)
  const replyTo = bot.hear('Tell me all')
  const send = (markdown: string, key: string, to = replyTo) =>
    connector.ask({ do: 'send', account: 'account', thread: 'oc_ou_anna', replyTo: to, markdown, key })

  // Each paragraph has 901 characters. Three with their breaks make 2707, a fourth would make 3610
  // and pass the limit of 3500, so nine paragraphs become three messages.
  const long = Array.from({ length: 9 }, (_, index) => `${index} ${'word '.repeat(180)}`.trim()).join('\n\n')
  await send(long, 'long')
  // The connector forgets a key once its answer is out, so this sends all three parts again. Their
  // `uuid`s come from the key and the index and are the same as before, by which the service drops
  // them.
  await send(long, 'long')
  expect(bot.said.map(({ text }) => text).join('\n\n')).toBe(long)
  expect(bot.said).toHaveLength(3)
  expect(new Set(bot.said.map((each) => `${each.type} ${each.replyTo}`))).toEqual(new Set([`post ${replyTo}`]))

  await send('A <table>', 'table')
  await send('To nobody', 'withdrawn', 'om_withdrawn')
  // The first was refused as a post and went out as plain text, still as a reply. The second found
  // no message to reply to and went to the chat itself.
  expect(bot.said.slice(3)).toEqual([
    { type: 'text', text: 'A <table>', replyTo, thread: 'oc_ou_anna' },
    { type: 'post', text: 'To nobody', replyTo: null, thread: 'oc_ou_anna' },
  ])
  await connector.ask({ do: 'disconnect', account: 'account' })
  expect(await send('Too late', 'late')).toMatchObject({ code: 'gone' })
  await vi.waitFor(() => expect(bot.connections).toBe(0), PATIENCE)
})

test('files of a message are fetched, unless they are too large', async () => {
  const { service, connector } = await openService()
  const bot = service.createBot()
  await connect(connector, bot)
  const bytes = Buffer.from('A picture')
  bot.hear({ text: 'Look', image: { bytes, mediaType: 'image/png' } })
  // One byte over the limit, the smallest size that must be refused.
  bot.hear({ file: { name: 'large.bin', bytes: Buffer.alloc(MAX_FILE_BYTES + 1), mediaType: 'application/zip' } })
  const [picture, large] = await connector.events('message', 2)
  expect(picture).toMatchObject({ text: 'Look', files: [{ name: 'image' }] })
  expect(large).toMatchObject({ text: '', files: [{ name: 'large.bin' }] })

  const fetch = ({ message, files }: typeof picture & {}, name: string) =>
    connector.ask({
      do: 'fetch',
      account: 'account',
      message,
      file: files[0]!.id,
      into: path.join(connector.folder, name),
    })
  expect(await fetch(picture!, 'picture')).toMatchObject({ mediaType: 'image/png' })
  expect(await readFile(path.join(connector.folder, 'picture'))).toEqual(bytes)
  expect(await fetch(large!, 'large')).toMatchObject({ code: 'refused' })
  // A refused file leaves nothing behind at the path, not even a part.
  await expect(readFile(path.join(connector.folder, 'large'))).rejects.toThrow('ENOENT')
})

test('a scanned code makes a bot, with Feishu and with Lark', async () => {
  const { service, connector } = await openService()
  const register = async () => {
    const code = await connector.ask({ do: 'register' })
    if ('code' in code) throw new Error(`No code to scan: ${code.code}`)
    expect(code.expiresAt).toBeGreaterThan(Date.now())
    return code.url
  }
  const forgotten = await register()
  const url = await register()
  // Only the last code counts, and a network that is gone for a moment doesn't end it.
  service.scan(forgotten, { name: 'Nobody' })
  service.vanish()
  // Goes on only after more than one request has failed, so that a single retry wouldn't be enough
  // to pass.
  await vi.waitFor(() => expect(service.missed).toBeGreaterThan(1), PATIENCE)
  service.comeBack()
  const bot = service.scan(url, { name: 'Scanned', region: 'lark' })!
  // Comparing the whole list also shows that scanning the replaced code made no bot.
  expect(await connector.events('registered')).toEqual([{ event: 'registered', app: bot.app, name: 'Scanned' }])

  service.scan(await register(), 'denied')
  // Has to come before the next `register`, which would end this code before its refusal is told.
  await connector.events('registration-ended')
  service.scan(await register(), 'expired')
  const ends = await connector.events('registration-ended', 2)
  // The code that was replaced at the start ended without an event, or there would be one ahead of
  // 'denied'.
  expect(ends.map(({ reason }) => reason)).toEqual(['denied', 'expired'])
})
