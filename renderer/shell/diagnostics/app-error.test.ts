/*
 * Checks how errors are collected and posted, what a post tells of the page's address, and how
 * uncaught errors are handed on. Fake timers drive the reporter's interval. A stubbed `fetch`
 * notes the messages of a post and then answers through `reach`, which a test swaps to let the
 * endpoint fail or hang.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError, ErrorReporter } from './app-error.ts'
import { setupGlobalErrorHandling } from './global-errors.ts'

const posted: string[][] = []
let reach: () => Promise<Response>

beforeEach(() => {
  vi.useFakeTimers()
  posted.length = 0
  reach = async () => new Response(null, { status: 500 })
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    // Noted before the answer, so that posts which fail are counted too.
    posted.push(JSON.parse(body).errors.map(({ message }: AppError) => message))
    return reach()
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('errors wait for an endpoint that fails, and go out in their order', async () => {
  reach = () => Promise.reject(new TypeError('Failed to fetch'))
  const reporter = new ErrorReporter('https://quillstead.test/errors')
  reporter.report(new AppError('first'))
  await vi.advanceTimersByTimeAsync(10_000)
  reach = async () => new Response()
  reporter.report(new AppError('second'))
  await vi.advanceTimersByTimeAsync(10_000)
  // The buffer is empty by now, so this third interval must not add a post.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(posted).toEqual([['first'], ['first', 'second']])
  reporter.dispose()
})

test('one post at a time, and a bounded memory', async () => {
  const { promise, resolve } = Promise.withResolvers<Response>()
  reach = () => promise
  const reporter = new ErrorReporter('https://quillstead.test/errors')
  // The tenth report starts a post with the first 10, which hangs. Of the other 990 the buffer
  // takes 200 and drops the rest; those 200 go out together at the next interval.
  for (let index = 0; index < 1000; index++) reporter.report(new AppError(String(index)))
  expect(posted).toHaveLength(1)
  resolve(new Response())
  await vi.advanceTimersByTimeAsync(10_000)
  expect(posted.map((batch) => batch.length)).toEqual([10, 200])
  reporter.dispose()
})

test('no report tells an invitation, which lets in whoever reads it', async () => {
  const sent: string[] = []
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    sent.push(body)
    return new Response()
  })
  const link = '/shared-projects#project-invitation=secret'
  // In the second address the "#" is written as %23, so cutting at a plain "#" wouldn't be enough.
  for (const address of [link, `/auth?redirect=${encodeURIComponent(link)}`]) {
    history.replaceState(null, '', address)
    const reporter = new ErrorReporter('https://quillstead.test/errors')
    reporter.report(new AppError('failed'))
    await vi.advanceTimersByTimeAsync(10_000)
    reporter.dispose()
  }
  history.replaceState(null, '', '/')
  // Without this count the next check would also pass if nothing had been posted.
  expect(sent).toHaveLength(2)
  expect(sent.join()).not.toContain('secret')
})

test('what nobody caught is logged and handed on once, worded for the user', () => {
  const handled: AppError[] = []
  setupGlobalErrorHandling((error) => handled.push(error))
  // Must add no second pair of listeners, or the error below would be handed on twice.
  setupGlobalErrorHandling((error) => handled.push(error))
  // Unless the event is cancelable, `defaultPrevented` stays false whatever the listener does.
  const event = new ErrorEvent('error', { error: { status: 401 }, message: 'Unauthorized', cancelable: true })
  window.dispatchEvent(event)
  window.dispatchEvent(new ErrorEvent('error', { error: new Error(), message: 'ResizeObserver loop limit exceeded' }))
  expect(event.defaultPrevented).toBe(true)
  expect(handled).toMatchObject([
    { message: '登录已过期，请重新登录。', code: 'auth', context: { source: 'global_error' } },
  ])
})
