/*
 * Checks three watchers that bring up panels while the agent works: for its tools and sub-agents,
 * for missions and their plans, and for the source of a task. Each test feeds new values into
 * shallow refs, as the running program would, and looks at the calls that reach a mocked function.
 * The recurring rule is that the same piece of work is shown once, however often a snapshot
 * repeats it. The first test also follows who holds the browser, through the subscription to its
 * leases. Effect scopes stand in for the component that would own the watchers.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { subscribeBrowserUseInteractiveLeases } from '../../../shell/bridge/browser-use-lease.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import { ActivityId } from '../../domain/identifiers.ts'
import { anEntry } from '../../projections/entry.fixture.ts'
import { createRunSurfaceAutoActivation, type RunSurfaceActivationInputs } from './run-surface-activation.ts'
import { createTaskHubSourceIntentWatcher } from './task-hub-source-intents.ts'
import { useMissionReveal } from './use-mission-reveal.ts'

type Snapshot = NonNullable<RunSurfaceActivationInputs['snapshot']['value']>

/**
 * A tool call in progress by default. The id serves as both entry id and call id, and the given
 * fields are spread last so that they can end the call or move it to another run.
 */
const step = (id: string, name: string, fields: Partial<ConversationEntry> = {}, dispatchActivityId?: string) =>
  anEntry(id, {
    kind: 'tool',
    status: 'streaming',
    runStatus: 'running',
    tool: { name, toolCallId: id, ...(dispatchActivityId && { dispatchActivityId }) },
    ...fields,
  })

/**
 * Holds just the fields that the watchers read, hence the cast. The active run is called run, as
 * in the expected ids below.
 */
const snapshotOf = (conversationId: string, ...entries: ConversationEntry[]) =>
  ({ conversation: { conversation: { id: conversationId } }, entries, activeRun: { id: 'run' } }) as unknown as Snapshot

test('shows where the agent works, once, and lets nobody take the browser from it meanwhile', () => {
  const conversationId = ref('c')
  const snapshot = shallowRef<Snapshot>()
  const revealSurface = vi.fn(async () => true)
  let holders: (string | undefined)[] = []
  // Each change replaces the list, so holders shows who has the browser now, not who had it.
  subscribeBrowserUseInteractiveLeases((leases) => (holders = leases.map(({ toolCallId }) => toolCallId)))
  const scope = effectScope()
  scope.run(() => createRunSurfaceAutoActivation({ conversationId, snapshot, revealSurface }))

  const browsing = step('b', 'device.browser.act@1')
  const delegating = step('s', 'delegate_task', {}, ActivityId('a'))
  // Writing a file belongs to none of the panels watched for, so it leads to no call. The second
  // snapshot repeats the other two steps, which must not be revealed again.
  snapshot.value = snapshotOf('c', browsing, delegating, step('w', 'write_file'))
  snapshot.value = snapshotOf('c', browsing, delegating)
  // The sub-agent comes first although its step is second, because activities are handled before
  // browser calls.
  expect(revealSurface.mock.calls).toEqual([
    ['subagent', 'a', { intentId: 'c:subagent:a', scopeId: 'c:subagent:run:run' }],
    ['browser', undefined, { intentId: 'c:run:b', scopeId: 'c:browser:run:run' }],
  ])
  expect(holders).toEqual(['b'])

  // The end of the call gives the browser back at once, without waiting for a tick, as the watcher
  // runs synchronously.
  snapshot.value = snapshotOf('c', { ...browsing, status: 'completed' }, { ...delegating, status: 'completed' })
  expect(holders).toEqual([])
  // The activity is under way again, but its id was already revealed in this conversation, so the
  // count stays at 2.
  snapshot.value = snapshotOf('c', delegating)
  expect(revealSurface).toHaveBeenCalledTimes(2)

  // What belongs to the conversation that is left counts for nothing in the next one.
  snapshot.value = snapshotOf('c', browsing)
  // The snapshot is still that of c at this moment. Leaving c releases its lease, and the mismatch
  // of ids keeps the call from being taken up again under d.
  conversationId.value = 'd'
  expect(holders).toEqual([])
  snapshot.value = snapshotOf('d', step('e', 'browser_observe'))
  expect(holders).toEqual(['e'])
  // Stopping the scope must release the lease even though the call of e has not ended.
  scope.stop()
  expect(holders).toEqual([])
})

test('a mission shows when it begins, and each of its plans when it waits', async () => {
  const active = shallowRef<{ kind: string }>()
  const missionApproval = shallowRef<{ id: string; frameId: ActivityId }>()
  const missionGraph = shallowRef<{ rootId: string; status: 'running' | 'completed' }>()
  const revealSurface = vi.fn(async () => true)
  const surfaces = { active, revealSurface } as unknown as Parameters<typeof useMissionReveal>[0]['surfaces']
  const isPreview = ref(false)
  effectScope().run(() => useMissionReveal({ isPreview, missionApproval, missionGraph, surfaces }))
  const revealed = async () => {
    // These watchers are given a tick to run before the calls are read. The result covers all
    // calls so far, not just the new ones.
    await nextTick()
    return (revealSurface.mock.calls as unknown as [string, string, { intentId: string }][]).map(
      ([, , { intentId }]) => intentId,
    )
  }

  // A mission that is already over when it is first seen is not brought up.
  missionGraph.value = { rootId: 'old', status: 'completed' }
  expect(await revealed()).toEqual([])
  // While another panel is in front, the mission waits. It is not forgotten: it shows as soon as
  // that panel is gone.
  active.value = { kind: 'files' }
  missionGraph.value = { rootId: 'm', status: 'running' }
  expect(await revealed()).toEqual([])
  active.value = undefined
  expect(await revealed()).toEqual(['mission:m'])
  // Coming back to p1 after p2 adds nothing, so plans are remembered beyond the latest one.
  for (const id of ['p1', 'p2', 'p1']) {
    missionApproval.value = { id, frameId: ActivityId('m') }
    await revealed()
  }
  missionApproval.value = undefined
  expect(await revealed()).toEqual(['mission:m', 'approval:p1', 'approval:p2'])
})

test('the source of a task opens once, for the run under way', () => {
  const snapshot = shallowRef<Snapshot>()
  const openSource = vi.fn(async () => {})
  effectScope().run(() => createTaskHubSourceIntentWatcher({ snapshot, openSource }))
  // A finished call that names its catalog item in the arguments. The tool is rebuilt from the
  // step so that its name and call id stay.
  const done = (id: string, fields: Partial<ConversationEntry> = {}) => {
    const entry = step(id, 'task_hub_open_source', { status: 'completed', ...fields })
    return { ...entry, tool: { ...entry.tool!, arguments: { catalog_item_id: `item-${id}` } } }
  }
  // Only the first qualifies: the second has not finished, and the third belongs to a run other
  // than the active one.
  snapshot.value = snapshotOf('c', done('1'), done('2', { status: 'streaming' }), done('3', { runId: 'old' as never }))
  // The same finished call in a new snapshot must not open its source a second time.
  snapshot.value = snapshotOf('c', done('1'))
  expect(openSource.mock.calls).toEqual([['item-1', { toolCallId: expect.any(String), runId: expect.any(String) }]])
})
