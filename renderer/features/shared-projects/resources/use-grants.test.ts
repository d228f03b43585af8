/*
 * Runs the grant steps against a fake source and checks two promises: a discarded review can't be
 * confirmed, and the history is read again after a confirmation or revocation, whether or not that
 * went well.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useGrants } from './use-grants.ts'

const FAILURES = {
  history: 'sharedProject.resourceUnavailable',
  review: 'sharedProject.resourceSelectionFailed',
  confirmation: 'sharedProject.resourceConfirmationUnknown',
  revocation: 'sharedProject.resourceRevocationUnknown',
} as const

function open(history = vi.fn(async () => ({ entries: ['kept'] }))) {
  // The composable registers a clean-up with onScopeDispose, so it needs a scope to run in, which
  // ends with the test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const source = { history, revoke: vi.fn(async () => {}) }
  return { history, grants: scope.run(() => useGrants<string, string>(() => source, FAILURES))! }
}

test('what was reviewed under other terms is never shown, and so never confirmed', async () => {
  const { grants } = open()
  const choice = Promise.withResolvers<string>()
  const prepared = grants.prepare(() => choice.promise)
  // Discarding comes before the answer, so the answer arrives with an outdated count and is
  // dropped.
  grants.discardReview()
  choice.resolve('an hour')
  await prepared
  const confirm = vi.fn(async () => {})
  await grants.confirm(confirm)
  expect(grants.review.value).toBeUndefined()
  expect(confirm).not.toHaveBeenCalled()
  await grants.prepare(async () => 'a day')
  await grants.confirm(confirm)
  expect(confirm).toHaveBeenCalledExactlyOnceWith('a day')
})

test('after a confirmation whose answer is lost the history tells what has happened', async () => {
  const { grants, history } = open()
  await grants.prepare(async () => 'a day')
  await grants.confirm(() => Promise.reject(new Error('lost')))
  expect(grants.error.value).toContain('resourceConfirmationUnknown')
  expect(grants.page.value.entries).toEqual(['kept'])
  // Only the reading afterwards fails here, not the revocation, so the message is the one for the
  // history. The earlier error was cleared when the revocation began.
  history.mockRejectedValueOnce(new Error('offline'))
  await grants.revoke('kept')
  expect(grants.error.value).toContain('resourceUnavailable')
})
