/*
 * Runs the sign-in composable without a component, inside an effect scope and on fake timers,
 * against a service whose answers each test sets. The tests follow a sign-in from its start
 * through polling to approval, expiry, failure or closing. They count the calls, because polling
 * too long or leaving a sign-in uncancelled wouldn't show in the dialog alone.
 */
import type { ModelOAuthOperation } from '@quillstead/types/desktop-commands/model-connections'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { modelConnectionService as service } from '../../../model-connections/model-connection-service.ts'
import { providerRow, scriptedCatalog } from '../../../model-connections/scripted-models.fixture.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { createProviderOperations } from './provider-operations.ts'
import { useProviderOAuth } from './use-provider-oauth.ts'

const { providers } = await scriptedCatalog({ cloud: [], rows: [providerRow('halden')] }).load()
const halden = providers[0]!

/**
 * A pending operation, unless the given fields say otherwise.
 */
const answer = (oauth: Partial<ModelOAuthOperation['oauth']>): ModelOAuthOperation => ({
  operationId: '1',
  oauth: { status: 'pending', ...oauth },
})
const session = answer({ flow: 'device_code', session_id: 's', user_code: 'KZTM' })

let scope = effectScope()

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  clientFeedback.setAdapter({ toast: () => () => {}, confirm() {}, destroy() {} })
  scope = effectScope()
})
// The scope stops while the fake clock is still in place, since that clock holds the timers to be
// cleared.
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Must be called within a test, once beforeEach has made a fresh scope. Running the composable in
 * that scope ties its cleanup to scope.stop().
 */
function open() {
  const start = vi.spyOn(service, 'startOAuth').mockResolvedValue(session)
  const poll = vi.spyOn(service, 'pollOAuth').mockResolvedValue(answer({}))
  const cancel = vi.spyOn(service, 'cancelOAuth').mockResolvedValue()
  return { oauth: scope.run(() => useProviderOAuth(createProviderOperations()))!, start, poll, cancel }
}

test('it asks every two seconds until the provider approves, and cancels nothing then', async () => {
  const { oauth, poll, cancel } = open()
  await oauth.start(halden)
  await vi.advanceTimersByTimeAsync(4000)
  // Four seconds make two polls. Their answers carry no user code, yet the dialog must still hold
  // the session with the code.
  expect([poll.mock.calls.length, oauth.dialog.value?.operation]).toEqual([2, session])
  poll.mockResolvedValue({ ...answer({ status: 'approved' }), connection: {} as never })
  // The third poll brings the approval. Another minute would have room for some thirty polls, so a
  // count of 3 shows that asking has ended.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([poll.mock.calls.length, oauth.dialog.value, cancel.mock.calls.length]).toEqual([3, null, 0])
})

// Both replies end the polling after one call. An expired sign-in takes over the new status, while
// a failed request leaves the last known one, "pending".
test.each([
  ['that has expired stays to be seen', () => Promise.resolve(answer({ status: 'expired' })), 'expired'],
  ['that nobody can ask about waits for the user', () => Promise.reject(new Error('offline')), 'pending'],
])('a sign-in %s', async (_, reply, status) => {
  const { oauth, poll } = open()
  await oauth.start(halden)
  poll.mockImplementation(reply)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([poll.mock.calls.length, oauth.dialog.value?.operation?.oauth.status]).toEqual([1, status])
})

test('whoever closes the dialog before the provider has answered cancels the sign-in all the same', async () => {
  const { oauth, start, cancel } = open()
  const { promise, resolve } = Promise.withResolvers<ModelOAuthOperation>()
  start.mockReturnValue(promise)
  const started = oauth.start(halden)
  // There is no operation to cancel yet, and closing must not wait for one. The cancellation has
  // to follow once the start has been answered.
  await oauth.close()
  expect(cancel).not.toHaveBeenCalled()
  resolve(session)
  await started
  expect(cancel).toHaveBeenCalledExactlyOnceWith(session, 'halden')
})

test('nobody is asked any more once the settings have gone', async () => {
  await open().oauth.start(halden)
  scope.stop()
  // Counts the timers left on the fake clock, so a poll that is merely scheduled would fail this
  // too.
  expect(vi.getTimerCount()).toBe(0)
})
