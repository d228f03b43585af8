/*
 * Follows the records of a conversation through the page's client, against a device that a user
 * speaks to. The helper starts the conversation and notes its latest cursor before anything is
 * said, so the stream begins just after that point.
 */
import { startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { expect, test } from 'vitest'
import { connectPage, type PageClient } from './page-client.fixture.ts'

/** A page that is about to follow what a user says. */
async function follow({ client, device }: PageClient) {
  const user = await startConversation(device.port)
  const { latest_cursor } = await client.getConversation(user.id)
  const end = new AbortController()
  const records = client.subscribeRecords(user.id, latest_cursor, end.signal)[Symbol.asyncIterator]()
  /** The name of the next event. Nothing after the end. */
  async function next(): Promise<string | undefined> {
    const { done, value } = await records.next()
    return done ? undefined : value.payload.kind === 'domain_event' ? value.payload.event_type : value.payload.kind
  }
  return { user, end, next }
}

test('records arrive in order until the page has seen enough', async () => {
  const page = await connectPage()
  const { user, end, next } = await follow(page)
  // Making the iterator has sent nothing yet. The subscription goes out with the first call of
  // next.
  expect(page.sent).toEqual(['get_conversation'])
  const first = next()
  await user.say('Hello')
  expect(await first).toBe('message_accepted')
  end.abort()
  // What has come already is still handed out.
  while (await next());
  expect(page.sent.slice(1)).toEqual(['subscribe_records', 'activate_records_subscription', 'unsubscribe_records'])
})

test('a device that starts again while the page subscribes ends the stream like any other end', async () => {
  const page = await connectPage()
  const { next } = await follow(page)
  // The restart falls between subscribing and activating. An error from the stream would reject
  // here, so undefined proves a plain end.
  page.before.set('activate_records_subscription', page.restartDevice)
  expect(await next()).toBeUndefined()
})
