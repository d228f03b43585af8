/*
 * Drives the account connections with fake timers and a connector that is only a mock, to check
 * when trouble shows and how restarts slow down. `keep` has already connected the one active
 * account before a test begins, so `ask` has been called once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChannelAccountRow } from '../ledger/tables/channels.ts'
import { type AccountConnections, createAccountConnections } from './account-connections.ts'

const ask = vi.fn<() => Promise<never>>()
let connections: AccountConnections

beforeEach(() => {
  vi.useFakeTimers()
  ask.mockReset().mockResolvedValue({} as never)
  const account = { id: 'a', status: 'active', region: 'feishu', app: 'app' } as ChannelAccountRow
  connections = createAccountConnections({
    channels: { accounts: () => [account], now: Date.now, tell() {} },
    secrets: { get: () => 'secret' },
    connector: { ask },
    onConnected() {},
  })
  connections.keep()
})

afterEach(() => {
  connections.close()
  vi.useRealTimers()
})

test('only a connection that stays away for a minute is a trouble', () => {
  connections.note({ event: 'connection', account: 'a', state: 'connected' })
  connections.note({ event: 'connection', account: 'a', state: 'connecting' })
  vi.advanceTimersByTime(59_000)
  // The minute counts from the break: 59 seconds are still silent, the 60th brings the trouble.
  expect(connections.of('a')).toMatchObject({ state: 'connecting', trouble: null })
  vi.advanceTimersByTime(1000)
  expect(connections.of('a')!.trouble).toBe('channel_unreachable')
  connections.note({ event: 'connection', account: 'a', state: 'connected' })
  expect(connections.of('a')!.trouble).toBeNull()
})

test('a connector that fails again and again starts less and less often, and that shows', () => {
  // Each attempt dies 100 ms after it was asked for, and that calls for the next restart.
  ask.mockImplementation(async () => void setTimeout(connections.lose, 100) as never)
  connections.lose()
  vi.advanceTimersByTime(5 * 60_000)
  // The pauses are 1, 2, 4, 8, 16 and 32 seconds, then 60 each time. With the first call from
  // `keep`, that makes 10 calls in five minutes.
  expect(ask.mock.calls.length).toBeGreaterThan(5)
  expect(ask.mock.calls.length).toBeLessThan(15)
  expect(connections.of('a')!.trouble).toBe('channel_unreachable')
})
