/*
 * Runs the wait before quitting against an in-memory host, with pages that answer, close, hang,
 * reload or never became usable. A page counts once it has sent `SHELL_INTERACTIVE_CHANNEL`, so
 * each test sends that and lets a turn pass before asking. `page.sent` then shows whether a page
 * got the question.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { ALL_SENT_CHANNEL, SHELL_INTERACTIVE_CHANNEL } from './channels.ts'
import { createQuitQuestion } from './quit-question.ts'

afterEach(() => void vi.useRealTimers())

const OPTIONS = {
  width: 800,
  height: 600,
  title: '',
  backgroundColor: '',
  spellcheck: false,
  backgroundThrottling: true,
}

test('the end waits for what usable pages have sent, but neither for closed ones nor for ever', async () => {
  // `setImmediate` stays real, so `nextTurn` still works, here and within the code under test.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const host = createMemoryHost()
  const pages = Array.from({ length: 4 }, () => host.windows.create({ ...OPTIONS, pageScript: '' }).page)
  const waitForPages = createQuitQuestion({ messages: host.messages, pages: () => pages })
  const [loading, answering, closing, hanging] = pages
  for (const { messages } of [answering!, closing!, hanging!]) messages.send(SHELL_INTERACTIVE_CHANNEL)
  await nextTurn()

  const hasEnded = vi.fn()
  void waitForPages().then(hasEnded)
  expect(loading!.sent).toEqual([])
  answering!.messages.send(ALL_SENT_CHANNEL)
  host.windows.windowOf(closing!)!.destroy()
  // Two of the three asked pages are settled by now; the hanging one holds up the end until its
  // deadline of 5000 ms, so 4999 ms is one too few.
  await vi.advanceTimersByTimeAsync(4999)
  expect(hasEnded).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  await vi.waitFor(() => expect(hasEnded).toHaveBeenCalled())
})

test('nobody waits for an answer of a document that has given way to the next', async () => {
  const host = createMemoryHost()
  const { page } = host.windows.create({ ...OPTIONS, pageScript: '' })
  const waitForPages = createQuitQuestion({ messages: host.messages, pages: () => [page] })
  page.messages.send(SHELL_INTERACTIVE_CHANNEL)
  await nextTurn()
  const asked = waitForPages()
  expect(page.sent).toHaveLength(1)
  // The end of the old document settles the pending question, though no answer is ever sent.
  await page.reload()
  await asked
  // The next one isn't usable yet.
  await waitForPages()
  expect(page.sent).toHaveLength(1)
})
