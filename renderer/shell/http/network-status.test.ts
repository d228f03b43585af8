/*
 * Feeds monitors of their own with answers, failures and browser events, and checks the published
 * status and the number of recoveries.
 */
import { expect, test, vi } from 'vitest'
import { NetworkStatusMonitor } from './network-status.ts'

const API = 'https://api.quillstead.test'

test('an answer after a failure is a recovery, told once', () => {
  const monitor = new NetworkStatusMonitor()
  const seen: string[] = []
  // Subscribing reports the present state at once, hence "0 online" below.
  monitor.subscribe(({ status, revision }) => seen.push(`${revision} ${status}`))
  const recovered = vi.fn()
  monitor.onRecovery(recovered)

  monitor.responded(API, 200)
  // An error that isn't a network error leaves the status alone.
  monitor.failed(API, { status: 404 })
  expect(recovered).not.toHaveBeenCalled()
  monitor.responded(API, 503)
  // The origin already counts as unreachable, so no new revision follows.
  monitor.failed(API, new TypeError('Failed to fetch'))
  // Even a refusal proves that the API answers; the 200 after it finds nothing to recover.
  monitor.responded(API, 401)
  monitor.responded(API, 200)
  expect(seen).toEqual(['0 online', '1 reconnecting', '2 online'])
  expect(recovered).toHaveBeenCalledOnce()
})

test('the browser says why nothing answers', () => {
  const monitor = new NetworkStatusMonitor()
  const recovered = vi.fn()
  monitor.onRecovery(recovered)
  const onLine = vi.spyOn(navigator, 'onLine', 'get')
  const [leaveFirst, leaveSecond] = [monitor.mountBrowser(), monitor.mountBrowser()]
  const change = (online: boolean) => {
    onLine.mockReturnValue(online)
    window.dispatchEvent(new Event(online ? 'online' : 'offline'))
    return monitor.current.status
  }
  expect(change(false)).toBe('online')
  monitor.failed(API, new TypeError('Failed to fetch'))
  expect(monitor.current.status).toBe('offline')
  leaveFirst()
  // Leaving twice counts once, so the second mount still follows the browser.
  leaveFirst()
  expect(change(true)).toBe('reconnecting')
  // The return of the network prompts a retry, though the API hasn't answered yet.
  expect(recovered).toHaveBeenCalledOnce()
  leaveSecond()
  expect(change(false)).toBe('reconnecting')
  vi.restoreAllMocks()
})
