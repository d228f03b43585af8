/*
 * Checks which requests the account controllers send and under which keys. Ids come from a counter
 * instead of being random, so the expected keys show exactly when a new one was made and when an
 * old one was used again. The runtimes are fakes that note their calls or fail on demand.
 */
import { expect, test, vi } from 'vitest'
import {
  RemoteAccountLifecycleController,
  RemotePlacementController,
  RemoteProviderSetupController,
} from './account-rules.ts'

/** Ids that are told apart: "1", "2", … */
function counter(): () => string {
  let last = 0
  return () => `${++last}`
}

// Two failures with version 1 share id 1, and version 2 gets id 2.
test('a form that failed is sent again as it was, and once changed it means another account', async () => {
  const setupAccount = vi.fn(async (_platform: string, _values: object, _identity: object) => ({ accountId: 'any' }))
  const setups = new RemoteProviderSetupController({ setupAccount }, counter())
  const offline = new Error('Offline')
  setupAccount.mockRejectedValueOnce(offline).mockRejectedValueOnce(offline)
  await expect(setups.setup('feishu', {}, 1)).rejects.toBe(offline)
  await expect(setups.setup('feishu', {}, 1)).rejects.toBe(offline)
  await setups.setup('feishu', {}, 2)
  // Version 2 has succeeded by now and its id is forgotten, so sending it again takes id 3. The
  // other platform is a separate subject and takes id 4. Both ids are taken before the first wait,
  // in the order of the calls.
  await Promise.all([setups.setup('feishu', {}, 2), setups.setup('other', {}, 2)])
  const identityOf = (accountId: string) => ({
    accountId,
    idempotencyKey: `desktop-channel-provider-setup-${accountId}`,
  })
  expect(setupAccount.mock.calls.map(([platform, , identity]) => [platform, identity])).toEqual([
    ['feishu', identityOf('1')],
    ['feishu', identityOf('1')],
    ['feishu', identityOf('2')],
    ['feishu', identityOf('3')],
    ['other', identityOf('4')],
  ])
})

/**
 * `sent` collects the calls that reach the noting functions, each as the action followed by its
 * arguments.
 */
function lifecycle() {
  const sent: unknown[][] = []
  const note =
    (action: string) =>
    async (...request: unknown[]) => {
      sent.push([action, ...request])
      // The answer's content doesn't matter to these tests.
      return {} as never
    }
  const runtime = {
    pauseAccount: note('pause'),
    resumeAccount: note('resume'),
    revokeAccount: vi.fn(note('revoke')),
    markAccountCompromised: note('leak'),
  }
  return { sent, runtime, accounts: new RemoteAccountLifecycleController(runtime, counter()) }
}

// Tries all sixteen pairs of status and action. Eight are allowed, and the others must reject with
// the error that names the status.
test('only what an account’s status allows is sent', async () => {
  const { accounts, sent } = lifecycle()
  const allowed: string[] = []
  for (const status of ['pending', 'active', 'paused', 'revoked'] as const) {
    for (const action of ['pause', 'resume', 'revoke', 'markCompromised'] as const) {
      const [outcome] = await Promise.allSettled([accounts[action]({ accountId: 'a', status })])
      if (outcome.status === 'fulfilled') allowed.push(`${status} ${action}`)
      else expect(outcome.reason).toMatchObject({ code: 'REMOTE_CHANNEL_ACCOUNT_TRANSITION_INVALID', status })
    }
  }
  expect(allowed).toEqual([
    'pending revoke',
    'pending markCompromised',
    'active pause',
    'active revoke',
    'active markCompromised',
    'paused resume',
    'paused revoke',
    'paused markCompromised',
  ])
  // As many requests as allowed pairs: what was refused never reached the runtime.
  expect(sent).toHaveLength(allowed.length)
})

test('an account’s end is sent with the same key until it has succeeded', async () => {
  const { accounts, runtime, sent } = lifecycle()
  const account = { accountId: 'a', status: 'active' } as const
  // Replaces the noting function for one call, so the failed try shows up in the mock's calls but
  // not in `sent`.
  runtime.revokeAccount.mockRejectedValueOnce(new Error('Offline'))
  await expect(accounts.revoke(account)).rejects.toThrow('Offline')
  await accounts.revoke(account)
  await accounts.revoke(account)
  await accounts.markCompromised(account)
  // The retry repeats key 1. Its success drops that key, so the third call gets key 2, and
  // reporting the account, another action, gets key 3.
  expect(runtime.revokeAccount.mock.calls.map(([, , key]) => key)).toEqual([
    'desktop-channel-revoke-1',
    'desktop-channel-revoke-1',
    'desktop-channel-revoke-2',
  ])
  const reason = 'desktop_user_reported_remote_channel_credential_compromise'
  expect(sent.at(-1)).toEqual(['leak', 'a', reason, 'desktop-channel-mark_compromised-3'])
})

test('an account that moved meanwhile is taken over by a new request', async () => {
  const takeOverAccount = vi.fn(async (_account: string, _revision: number, _key: string) => {
    throw new Error('Moved')
  })
  const placements = new RemotePlacementController({ takeOverAccount }, counter())
  // All three tries fail, so the key made for revision 4 is still kept at the second try. Revision
  // 5 makes a new one.
  for (const revision of [4, 4, 5]) await expect(placements.takeOver('a', revision)).rejects.toThrow('Moved')
  expect(takeOverAccount.mock.calls).toEqual([
    ['a', 4, 'desktop-channel-placement-1'],
    ['a', 4, 'desktop-channel-placement-1'],
    ['a', 5, 'desktop-channel-placement-2'],
  ])
})
