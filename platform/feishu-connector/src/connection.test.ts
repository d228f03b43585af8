/*
 * Runs `keepConnected` within the test process against a local service, and compares the events it
 * tells with the connections the service counts.
 */
import { createTestFeishu, type TestFeishu } from '@quillstead/test-feishu/server'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Event } from '../protocol.ts'
import { keepConnected } from './connection.ts'
import { PATIENCE } from './connector.fixture.ts'
import { askForBot, createFeishuClient } from './feishu-client.ts'
import { prepareHttp } from './http.ts'

let service: TestFeishu
beforeAll(async () => {
  service = await createTestFeishu({ repeatAfterMs: 100 })
  prepareHttp(service.url)
})
afterAll(() => service.close())

test('a connection that has fallen silent is replaced, and what was missed arrives', async () => {
  const bot = service.createBot()
  const events: Event[] = []
  const tell = (event: Event) => void events.push(event)
  // Less than the service lets pass between two signs of life.
  const connection = keepConnected({ account: 'a', client: createFeishuClient(bot.app), tell, maxSilenceMs: 300 })
  onTestFinished(connection.end)
  await vi.waitFor(() => expect(bot.connections).toBe(1), PATIENCE)

  bot.fallSilent()
  // Said while the first connection is silent, so it has to arrive over the one that takes its
  // place.
  bot.hear('Are you there?')
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ text: 'Are you there?' }), PATIENCE)
  const states = events.flatMap((event) => (event.event === 'connection' ? event.state : []))
  expect(states.slice(0, 4)).toEqual(['connecting', 'connected', 'connecting', 'connected'])
})

test('a connection that is ended while it begins never stands', async () => {
  const bot = service.createBot()
  const tell = vi.fn()
  const client = createFeishuClient(bot.app)
  // When `end` runs, 'connecting' has been told and `connect` is still waiting for `askForBot`. It
  // then finds the signal aborted and returns before it makes a socket.
  keepConnected({ account: 'a', client, tell }).end()
  // Begins later, and so is there later.
  await askForBot(client)
  const connection = keepConnected({ account: 'a', client, tell })
  onTestFinished(connection.end)
  await vi.waitFor(
    () => expect(tell).toHaveBeenLastCalledWith(expect.objectContaining({ state: 'connected' })),
    PATIENCE,
  )
  // After `end` no change of state is told, so events couldn't betray a leftover connection. The
  // service's count can.
  expect(bot.connections).toBe(1)
})
