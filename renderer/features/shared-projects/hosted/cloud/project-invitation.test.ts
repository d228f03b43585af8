/*
 * Checks how shared-project invitations are read, written and held until somebody takes them. One
 * link is formatted from fixed parts and serves both the parsing test and the page test, so a
 * change of format shows in both. The page test hands consumeProjectInvitation a mocked history
 * and a plain URL. The pending invitation is state that outlives a single call, so the steps of
 * that test build on one another and must keep their order.
 */
import { expect, test, vi } from 'vitest'
import {
  consumeProjectInvitation,
  onPendingProjectInvitation,
  rememberProjectInvitation,
  takePendingProjectInvitation,
} from './pending-invitation.ts'
import { formatProjectInvitation, parseProjectInvitation, sharedProjectsEntryPoint } from './project-invitation.ts'

const invitationId = '3f0c1b52-8a44-4c0e-9d0c-0f1d6a1f8a11'
/**
 * Four characters eleven times make 44, cut to the 43 that the pattern for a code demands.
 */
const secret = 'A_b-'.repeat(11).slice(0, 43)
const code = `${invitationId}.${secret}`
const entryPoint = 'https://desk.test/a/b_1/shared-projects'
const link = formatProjectInvitation(entryPoint, invitationId, secret)

test.each([
  ['https://desk.test/shared-projects', true],
  [entryPoint, true],
  ['http://127.0.0.1:8011/shared-projects', true],
  ['http://[::1]/shared-projects', true],
  ['http://desk.test/shared-projects', false],
  ['https://desk.test/shared-projects/', false],
  ['https://desk.test/shared-projects?a', false],
  ['https://desk.test/shared-projects#', false],
  ['https://ada@desk.test/shared-projects', false],
  ['https://DESK.test/shared-projects', false],
  ['https://desk.test/%61/shared-projects', false],
  [`https://desk.test/${'a'.repeat(2048)}/shared-projects`, false],
  ['shared-projects', false],
])('%s leads to shared projects: %s', (text, isEntry) => {
  if (isEntry) expect(sharedProjectsEntryPoint(text)).toBe(text)
  else expect(() => sharedProjectsEntryPoint(text)).toThrow()
})

test('an invitation is a link or a bare code', () => {
  expect(parseProjectInvitation(link)).toEqual({ invitationId, secret, entryPoint })
  expect(parseProjectInvitation(` ${code}\n`)).toEqual({ invitationId, secret })
  // Length is measured before trimming: the code's 80 characters may be padded to 2300, while 2301
  // are refused below.
  expect(parseProjectInvitation(code.padEnd(2300))).toEqual({ invitationId, secret })
  const nil = code.replace(invitationId, '00000000-0000-0000-0000-000000000000')
  const wrong = [code.padEnd(2301), nil, `${code}a`, link.replace('https', 'http'), link.replace('#project', '#'), '']
  for (const text of wrong) expect(() => parseProjectInvitation(text), text).toThrow()
})

test('an invitation in the page’s address is taken out of it, and waits', () => {
  const heard = vi.fn()
  const stop = onPendingProjectInvitation(heard)
  const open = (href: string) => {
    const history = { state: { position: 3 }, replaceState: vi.fn() }
    const location = new URL(href) as unknown as Location
    return { history, isTaken: consumeProjectInvitation({ location, history: history as unknown as History }) }
  }

  const { history, isTaken } = open(link)
  expect(isTaken).toBe(true)
  expect(history.replaceState.mock.calls).toEqual([[{ position: 3 }, '', '/a/b_1/shared-projects']])
  // Taking empties the slot, so the second call finds undefined.
  expect([takePendingProjectInvitation(), takePendingProjectInvitation()]).toEqual([link, undefined])

  rememberProjectInvitation(code)
  expect(heard).toHaveBeenCalledOnce()
  expect(open(`${entryPoint}#elsewhere`).history.replaceState).not.toHaveBeenCalled()
  expect(takePendingProjectInvitation()).toBe(code)

  // A known prefix with an unreadable code doesn't count as taken, yet it leaves null behind,
  // which differs from the undefined of an empty slot.
  expect(open(`${entryPoint}#project-invitation=broken`).isTaken).toBe(false)
  expect(heard).toHaveBeenCalledTimes(2)
  expect(takePendingProjectInvitation()).toBeNull()
  stop()
})
