/*
 * Runs the opening of a task's source page against a faked service and a faked desktop bridge. The
 * first test follows one opening from the request to the command that reaches the shell; the
 * second counts the idempotency keys over three openings. The keys live in a map of the tested
 * module, which outlasts a test, so the two tests use different request keys.
 */
import { expect, it, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { API, installApi, reply, signIn, type SeenRequest } from '../../shell/http/http.fixture.ts'
import { openTaskHubExternalDecision } from './open-external-decision.ts'

const keyOf = ({ init }: SeenRequest) => (JSON.parse(String(init.body)) as { idempotency_key: string }).idempotency_key

it('hands the decision of the service to the shell, and never an address', async () => {
  const receipt = { action_id: 'a', status: 'open_dispatched', acknowledged: true }
  const { calls } = installDesktopBridge(() => receipt)
  const tokens = signIn()
  const seen = installApi(() => reply({ status: 200, data: { decision_token: 'sealed' } }))
  expect(await openTaskHubExternalDecision('catalog:1', '1', 'catalog', { browserSessionId: 'browser:1' })).toEqual(
    receipt,
  )
  expect(seen[0]!.url).toBe(`${API}/api/v1/task-hub/catalog/items/1:open-source`)
  const payload = { decision_token: 'sealed', access_token: tokens.access, api_origin: API }
  expect(calls).toEqual([
    { command: 'task_hub_open_external_decision', payload: { ...payload, browser_session_id: 'browser:1' } },
  ])
})

it('repeats a request that has failed under its key, and forgets the key once the decision stands', async () => {
  installDesktopBridge(() => {
    throw new Error('closed')
  })
  signIn()
  const answer = vi.fn(() => reply({ status: 200, data: { decision_token: 'sealed' } }))
  // Stands for the first request alone; the later ones get the sealed decision.
  answer.mockReturnValueOnce(reply({ message: 'no' }, 400))
  const seen = installApi(answer)
  const open = () => openTaskHubExternalDecision('detail:1', '1', 'detail')
  await expect(open()).rejects.toThrow('no')
  // The first round reuses the failed key, gets its decision and drops the key before the bridge
  // throws. The second round therefore draws a new one.
  for (let time = 0; time < 2; time++) await expect(open()).rejects.toThrow('closed')
  const [failed, repeated, next] = seen.map(keyOf)
  expect(repeated).toBe(failed)
  expect(next).not.toBe(failed)
})
