/*
 * Plays an outage on a fake clock and counts the requests that reach the API, to show when
 * `watchForService` asks and when it falls silent.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { installApi, reply } from '../http/http.fixture.ts'
import { networkStatusMonitor } from '../http/network-status.ts'
import { webFetch } from '../http/web-fetch.ts'
import { watchForService } from './service-watch.ts'

afterEach(() => void vi.useRealTimers())

test('a service that can’t be reached is asked until it answers, ever more rarely', async () => {
  vi.useFakeTimers()
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  let isAway = true
  const seen = installApi(() => {
    if (isAway) throw new TypeError('Failed to fetch')
    return reply({ status: 401 }, 401)
  })
  const stop = watchForService()
  await vi.advanceTimersByTimeAsync(60_000)
  // Watching alone asks nothing; only a failed request sets it off.
  expect(seen).toEqual([])

  await webFetch('https://api.quillstead.test/api/v1/notes').catch(() => {})
  await vi.advanceTimersByTimeAsync(15_000)
  expect([seen.length, networkStatusMonitor.current.status]).toEqual([4, 'reconnecting'])
  isAway = false
  // The 401 counts as an answer: one more request brings the status back to online, and the
  // following minute adds none.
  await vi.advanceTimersByTimeAsync(16_000)
  expect([seen.length, networkStatusMonitor.current.status]).toEqual([5, 'online'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(seen).toHaveLength(5)
  stop()
})
