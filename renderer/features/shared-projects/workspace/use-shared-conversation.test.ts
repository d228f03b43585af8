/*
 * Checks how a conversation is read, refreshed and closed, against sample conversations that count
 * their reads and keep the set of open ones. The page made by open counts as visible at all times,
 * so acknowledgements depend on the reading alone. Several tests open again while or after an
 * earlier open runs, and look at which read stays open and which text shows.
 */
import { expect, test, vi } from 'vitest'
import { SampleConversations } from './conversation.fixture.ts'
import { useSharedConversation } from './use-shared-conversation.ts'

function open(port = new SampleConversations()) {
  const onFailure = vi.fn<(failure: unknown) => void>()
  const conversation = useSharedConversation({ port, isVisible: () => true, onFailure })
  return { port, onFailure, ...conversation, texts: () => conversation.messages.value.map(({ text }) => text) }
}

test('only the last hundred messages are read, and no text twice', async () => {
  const page = open()
  for (let index = 0; index < 150; index++) page.port.say('chat', `Message ${index}`)
  await page.open('chat')
  expect(page.texts()).toEqual(Array.from({ length: 100 }, (_, index) => `Message ${index + 50}`))
  page.port.say('chat', 'New')
  await page.open('chat', true)
  // The first open reads 100 texts, messages 50 to 149; the refresh reads the new one and takes
  // the other 99 from before.
  expect(page.port.reads).toBe(101)
  expect(page.port.open.size).toBe(1)
  await vi.waitFor(() => expect(page.port.seen).toEqual(['chat', 'chat']))
})

test('what is too long or no text is named instead', async () => {
  const page = open()
  const { port } = page
  // These are 65,536 one-byte characters. One more is too long, and 32 such texts make 2,097,152
  // bytes, of which the last text is no longer shown.
  const mebibyte = 'x'.repeat(65_536)
  port.say('chat', `${mebibyte}x`)
  port.say('chat', '', { content_ref: port.content('%PDF', 'application/pdf') })
  port.say('chat', '', { content_ref: port.content(new Uint8Array([0xff])) })
  for (let index = 0; index < 32; index++) port.say('chat', mebibyte)
  await page.open('chat')
  const texts = page.texts()
  const words = ['longContent', 'fileContent', 'binary'].map((key) => `sharedProject.${key}`)
  expect(texts.slice(0, 3)).toEqual(words)
  // Two mebibytes of all are enough.
  expect(texts.slice(3).map((text) => text === mebibyte)).toEqual([...Array.from({ length: 31 }, () => true), false])
})

test('a growing answer keeps its last text until the next one is there', async () => {
  const page = open()
  page.port.say('chat', 'Once', { role: 'assistant', status: 'streaming' })
  await page.open('chat')
  const [message] = page.port.messages.get('chat')!
  message!.content_ref = page.port.content('Once upon')
  const { promise, resolve } = Promise.withResolvers<void>()
  const { readContent } = page.port
  // Holds the new text back, so the refreshed message is there before its content and the old text
  // can be seen meanwhile.
  Object.assign(page.port, {
    readContent: (...args: Parameters<typeof readContent>) => promise.then(() => readContent(...args)),
  })
  const refresh = page.open('chat', true)
  await vi.waitFor(() => expect(page.read.value!.snapshot.messages[0]!.content_ref.content_id).toBe('content-1'))
  expect(page.texts()).toEqual(['Once'])
  resolve()
  await refresh
  expect(page.texts()).toEqual(['Once upon'])
})

test('whatever comes after another choice is closed', async () => {
  const page = open()
  page.port.say('first', 'First')
  page.port.say('second', 'Second')
  // The second choice overtakes the first, whose read is closed when it arrives.
  await Promise.all([page.open('first'), page.open('second')])
  expect(page.texts()).toEqual(['Second'])
  expect([...page.port.open].map(({ snapshot }) => snapshot.conversation_id)).toEqual(['second'])
  // A refresh of what is not selected ends at once and leaves the selection alone.
  await page.open('first', true)
  expect(page.selectedId.value).toBe('second')
  page.close()
  await page.open('first')
  expect(page.port.open.size).toBe(0)
  expect(page.onFailure).not.toHaveBeenCalled()
})
