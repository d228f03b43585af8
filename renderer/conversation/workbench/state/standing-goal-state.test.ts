/*
 * Drives the standing goals of a conversation through a mocked client and a fake clock, so that
 * answers and waits come when a test lets them. `open` builds the refs and the client, runs the
 * composable in the scope of the running test, and lets the first listing arrive. The tests then
 * change refs or mocks, move the clock, and compare the goals, the client's calls and the error
 * text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope, nextTick, ref } from 'vue'
import type { StandingGoal, StandingGoalStatus } from '../../../agent-runtime/goals/standing-goal.ts'
import { useStandingGoalState } from './use-standing-goal-state.ts'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  // The scope stops while the clock is still the fake one, so its cleanup meets the timers it
  // started with.
  scope.stop()
  vi.useRealTimers()
})

/**
 * Every status but `active` gets the phase `paused`, an achieved or cancelled goal too. The cast
 * allows the other fields to be left out.
 */
function goalOf(id: string, status: StandingGoalStatus, more: object = {}): StandingGoal {
  const phase = status === 'active' ? 'executing' : 'paused'
  return { id, status, conversationId: 'first', progress: { phase, runNumber: 1 }, ...more } as StandingGoal
}

async function open(stored: StandingGoal[]) {
  const [conversationId, conversationCursor, errorMessage] = [ref('first'), ref(0), ref('')]
  const changeOf = (goal: StandingGoal, status: StandingGoalStatus) => ({ ...goal, status })
  // Each change answers a copy and leaves `stored` alone, so a later listing brings the old
  // statuses again.
  const client = {
    standingGoalList: vi.fn(async () => stored),
    standingGoalReplace: vi.fn(async (goal: StandingGoal, edit: object) => ({ ...goal, ...edit })),
    standingGoalChangeStatus: vi.fn(async (goal: StandingGoal, status: StandingGoalStatus) => changeOf(goal, status)),
    standingGoalDelete: vi.fn(async () => {}),
  }
  const onEnd = vi.fn()
  const state = scope.run(() =>
    useStandingGoalState({ conversationId, conversationCursor, errorMessage, client, onEnd }),
  )!
  // Moving by zero still runs what is due and the promises behind it.
  await vi.advanceTimersByTimeAsync(0)
  return { state, client, conversationId, conversationCursor, errorMessage, onEnd }
}

test('what is under way comes first, and what was given up never', async () => {
  // The active goal stands last, so its place in the list can't be what brings it forward.
  const goals = [goalOf('a', 'cancelled'), goalOf('b', 'paused'), goalOf('c', 'active')]
  const { state } = await open(goals)
  expect(state.current.value?.id).toBe('c')
  state.goals.value = goals.slice(0, 1)
  expect(state.current.value).toBeUndefined()
})

test('goals are listed once a second while much happens, and once more after the last change', async () => {
  const { client, conversationCursor } = await open([])
  expect(client.standingGoalList).toHaveBeenCalledTimes(1)
  // 45 changes at 33 ms take 1485 ms, so the one-second mark is passed once: one listing at the
  // start and one on the way make two.
  for (let change = 0; change < 45; change++) {
    conversationCursor.value++
    await vi.advanceTimersByTimeAsync(33)
  }
  expect(client.standingGoalList).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(client.standingGoalList).toHaveBeenCalledTimes(3)
})

test('the goals of a conversation that was left don’t come to the next', async () => {
  const { state, client, conversationId } = await open([goalOf('a', 'active')])
  const late = Promise.withResolvers<StandingGoal[]>()
  // The order counts: the refresh takes the late promise, and the listing for the second
  // conversation takes the empty answer.
  client.standingGoalList.mockReturnValueOnce(late.promise).mockResolvedValueOnce([])
  void state.refresh()
  conversationId.value = 'second'
  await nextTick()
  late.resolve([goalOf('a', 'active')])
  await vi.advanceTimersByTimeAsync(0)
  expect(state.goals.value).toEqual([])
})

test('an active goal is given up before it is deleted, and its mode ends', async () => {
  const { state, client, onEnd } = await open([goalOf('a', 'active')])
  // Both start in the same turn. Only `cancelled` is sent, so the pause asks nothing of the client
  // during the removal.
  await Promise.all([state.remove(), state.pause()])
  expect(client.standingGoalChangeStatus.mock.calls.map(([, status]) => status)).toEqual(['cancelled'])
  expect(client.standingGoalDelete).toHaveBeenCalledWith(expect.objectContaining({ status: 'cancelled' }))
  expect(state.goals.value).toEqual([])
  expect(onEnd).toHaveBeenCalledOnce()
})

// The number says how often `onEnd` runs: once when every listed goal is achieved or cancelled,
// not at all for a paused one or an empty list.
test.each([
  ['reached', [goalOf('a', 'achieved'), goalOf('b', 'cancelled')], 1],
  ['still there', [goalOf('a', 'achieved'), goalOf('b', 'paused')], 0],
  ['not yet on the list', [], 0],
])('whoever comes back to a goal that is %s finds its mode as it should be', async (_, stored, ends) => {
  const { state, onEnd } = await open(stored)
  expect(onEnd).toHaveBeenCalledTimes(ends)
  // The next one begins while the old ones are still listed.
  await state.refresh()
  expect(onEnd).toHaveBeenCalledTimes(ends)
})

test('a failure is told, and nothing is lost by it', async () => {
  const { state, client, errorMessage } = await open([goalOf('a', 'active')])
  client.standingGoalChangeStatus.mockRejectedValue(new Error('The goal has changed'))
  await expect(state.pause()).rejects.toThrow('The goal has changed')
  expect(errorMessage.value).toContain('The goal has changed')
  state.actions.retryEvaluation({ runId: 'run', expectedAttempt: 1 })
  // The retry isn't awaited, so its failure is read from the error text after a turn.
  await vi.advanceTimersByTimeAsync(0)
  expect(errorMessage.value).toContain('recovery is unavailable')
  expect([state.current.value?.status, state.mutation.value]).toEqual(['active', undefined])
})
