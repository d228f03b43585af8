/*
 * Fires `link-out` events at followLinksOut through the bridge fixture and checks what reaches the
 * bridge before and after the user agrees.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import type { ClientConfirmRequest } from '../feedback/feedback-requests.ts'
import { followLinksOut } from './links-out.ts'

beforeEach(() => vi.restoreAllMocks())

test('the user reads the whole address before a page has it opened, once for each host', async () => {
  const asked: ClientConfirmRequest[] = []
  // Keeps each question instead of showing it, so nothing is agreed to until the test calls `onOk`
  // itself.
  vi.spyOn(clientFeedback, 'confirm').mockImplementation((request) => void asked.push(request))
  const { calls, emit } = installDesktopBridge()
  followLinksOut()
  const want = (url: string) => emit('link-out', { url })
  want('javascript:alert(1)')
  want('https://evil.example/?secret')
  expect(calls).toEqual([])
  expect(JSON.stringify(asked.map(({ content }) => (content as { children: unknown }).children))).toContain(
    'https://evil.example/?secret',
  )
  // Agreeing opens the first address and remembers its host, so `/more` goes through unasked while
  // `other.example` raises the second question.
  await asked[0]!.onOk!(() => {})
  want('https://evil.example/more')
  want('https://other.example/')
  expect(asked).toHaveLength(2)
  expect(calls.map(({ payload }) => payload)).toEqual([
    { url: 'https://evil.example/?secret' },
    { url: 'https://evil.example/more' },
  ])
})
