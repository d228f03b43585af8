/*
 * Leads one stored line through the tries of the sender, with a clock that the test moves by hand
 * and a connector that always fails. The helper tries() starts a round, waits until nothing in the
 * store is due and answers how often the connector has been asked so far. The steps build on each
 * other, as clock and number of calls run on.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { PRINCIPAL } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { openTestDevice } from '../conversations.fixture.ts'
import { createChannelStore } from './channel-store.ts'
import { ConnectorFailure, type ConnectorProcess } from './connector-process.ts'
import { createOutgoing } from './outgoing.ts'

const DAY_MS = 24 * 60 * 60 * 1000

test('for a day an answer is tried again and again, and for another it counts as lost', async () => {
  let time = Date.now()
  const device = openTestDevice({ now: () => time })
  const channels = createChannelStore(device.ledger, () => PRINCIPAL)
  channels.addAccount({ id: 'a', region: 'feishu', app: 'cli_1', name: 'Quill' })
  const ask = vi.fn().mockRejectedValue(new ConnectorFailure('unreachable'))
  const connector = { ask } as unknown as ConnectorProcess
  const log = { info() {}, warn: console.warn }
  const outgoing = createOutgoing({ ...device, channels, connector, isConnected: () => true, log })
  onTestFinished(() => {
    outgoing.close()
    device.close()
  })
  /** Once all that is due has been tried. */
  const tries = async () => {
    outgoing.look()
    await vi.waitFor(() => expect(channels.toSend().every(({ try_at }) => try_at > time)).toBe(true))
    return ask.mock.calls.length
  }

  channels.say({ account: 'a', thread: 'chat', reply_to: 'message', line: 'new_conversation' })
  expect(await tries()).toBe(1)
  // The clock stands still and a pause lasts at least one second, so nothing is asked again.
  expect(await tries()).toBe(1)
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({ thread: 'chat', markdown: expect.stringContaining('新的对话') }),
  )
  // Ten minutes are the longest pause, so the line is due whatever its number of tries.
  time += 10 * 60 * 1000
  expect(await tries()).toBe(2)
  expect(channels.counts()).toMatchObject({ toSend: 0, toSendAgain: 1, givenUp: 0 })
  // The line is now 24 hours and 10 minutes old. It gets a third try, and when that fails it is
  // given up.
  time += DAY_MS
  expect(await tries()).toBe(3)
  expect(channels.counts()).toMatchObject({ toSendAgain: 0, givenUp: 1 })
  time += DAY_MS
  expect(channels.counts().givenUp).toBe(0)

  // What the platform can't read, it never will.
  ask.mockRejectedValue(new ConnectorFailure('malformed'))
  channels.say({ account: 'a', thread: 'chat', reply_to: 'message', line: 'decision_needed' })
  await tries()
  expect(channels.counts()).toMatchObject({ toSendAgain: 0, givenUp: 1 })
})
