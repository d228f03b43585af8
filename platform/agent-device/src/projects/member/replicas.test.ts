/*
 * Checks that a copy can be removed while its follower waits for a home that stays silent. A
 * consent and a copy are stored, and the follower sends its first request over a mock lane.
 * `discard` must then end that use, let a later `use` in only afterwards, and cause no reported
 * failure.
 */
import path from 'node:path'
import { LocalReplicaLifecycle as Lifecycle } from '@quillstead/agent-protocol/local_replica_maintenance'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { openTestProjects } from '../projects.fixture.ts'
import { createWaitingRecords } from '../relay/waiting-records.ts'
import { createReplicaFollower } from './replica-follower.ts'
import { createReplicas } from './replicas.ts'

const [PRINCIPAL, CONSENT] = [id(6).value, id(7).value]

test('a copy is removed while it asks its home for something newer, and asks for nothing afterwards', async () => {
  const { root, store } = openTestProjects()
  const replicas = createReplicas(store, path.join(root, 'projects'), id(8).value)
  const projectId = SAMPLE_SCOPE.projectId.value
  const none = new Uint8Array()
  const consent = 'INSERT INTO executor_consent VALUES (?, ?, ?, ?, ?, ?, 0, NULL)'
  // The consent lasts another 1,000,000 ms, almost 17 minutes, so the copy is active throughout
  // the test.
  store.run(consent, CONSENT, PRINCIPAL, projectId, none, none, Date.now() + 1e6)
  replicas.keep({ consentId: CONSENT, projectId, principalId: PRINCIPAL, placement: 1, homeBinding: sampleBinding() })
  const { id: replicaId } = replicas.byConsent(CONSENT, PRINCIPAL)

  // The home never answers.
  const sent = vi.fn(() => true)
  const openLane = vi.fn(async () => {
    // Closing the lane ends the queue that `receive` waits on, which lets the stopped follower
    // finish.
    const { next, end } = createWaitingRecords()
    return { send: sent, receive: next, close: end }
  })
  const onFailed = vi.fn()
  const follower = createReplicaFollower({ replicas, openLane, onFailed })
  follower.follow(PRINCIPAL)
  // Once a request is out, the follower is inside its use of the copy.
  await vi.waitFor(() => expect(sent).toHaveBeenCalledTimes(1))
  expect(replicas.usageOf(replicaId).users).toBe(1)

  // Not awaited yet: the call has already barred new uses when it returns, so the next one has to
  // wait.
  const removing = replicas.discard(replicaId)
  // Whoever comes now waits, and finds that there is no copy any more.
  const late = replicas.use(replicaId, async () => replicas.lifecycleOf(replicas.find(replicaId, PRINCIPAL)))
  expect(await removing).toEqual({ bytes: 0, objects: 0, trees: 0 })
  expect(await late).toBe(Lifecycle.DISCARDED)
  expect(replicas.usageOf(replicaId).users).toBe(0)
  // The interrupted look must count as a home that is away, not as a failure.
  expect([replicas.all(PRINCIPAL), onFailed.mock.calls]).toEqual([[], []])
  // Clears the timer of the follower.
  follower.follow('')
})
