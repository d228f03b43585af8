/*
 * Fires starts, stops, reloads and a dying process at one handler and looks at what remains.
 * `play` begins the steps without awaiting them, except for 'wait', while the delays stretch the
 * work of the test process so that steps overlap. What remains is judged by three things that must
 * agree: the background supervisors, the process and the session.
 */
import * as fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { createTestHandler, SESSION } from './handler.fixture.ts'

type Step = 'start' | 'start in vain' | 'stop' | 'detach' | 'reload' | 'tell' | 'exchange tools' | 'die' | 'wait'

/** Every change takes a while, so that all of them meet. */
async function play(steps: readonly Step[], delays: readonly number[]) {
  const room = createTestHandler()
  const { call, handler, process, controlPlane } = room
  let turn = 0
  // Takes the next delay from the list and begins again at its end. With delays [2, 0] the first
  // change takes two turns, the second none and the third two again.
  process.wait = async () => {
    for (let left = delays[turn++ % delays.length] ?? 0; left > 0; left--) await nextTurn()
  }
  const outcomes: Promise<unknown>[] = []
  const run: Record<Step, () => unknown> = {
    // The token is the number of steps before this one, so the third step signs in as '2' and
    // sessions can be told apart.
    start: () => call('device_start', { ...SESSION, accessToken: String(outcomes.length) }),
    'start in vain'() {
      // The rejection goes to whichever start configures the account next, which need not be this
      // one.
      vi.mocked(controlPlane.configureHostedAccount).mockRejectedValueOnce(new Error('offline'))
      return call('device_start', SESSION)
    },
    stop: () => call('device_stop'),
    detach: () => call('device_detach'),
    reload: () => handler.mutateDeviceProcessBootstrap(() => {}),
    tell: () => handler.reloadDeviceProcessCapabilities(),
    'exchange tools': () => handler.reloadDeviceProviders(),
    // The process ends without a word to the handler, as after a crash.
    die: () => void (process.isRunning = false),
    wait: nextTurn,
  }
  for (const step of steps) {
    // A step that throws at once becomes a rejection here and does not break off the loop.
    const outcome = Promise.try(run[step])
    outcomes.push(outcome.catch(() => {}))
    // Failures are expected from steps that overtake each other. Only 'wait' lets time pass; the
    // other steps pile up.
    if (step === 'wait') await outcome
  }
  await Promise.all(outcomes)
  // Drops a rejection that no start has used up, which would otherwise hit the start that follows.
  vi.mocked(controlPlane.configureHostedAccount).mockReset()
  return room
}

/**
 * Promise callbacks that are already due run before `setImmediate`, so one turn lets settled work
 * move on.
 */
const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

test('however windows start, stop and reload the device, nothing is left over and the next start works', async () => {
  const step = fc.constantFrom<Step>(
    'start',
    'start',
    'start in vain',
    'stop',
    'detach',
    'reload',
    'tell',
    'exchange tools',
    'die',
    'wait',
    'wait',
  )
  const property = fc.property(
    fc.array(step, { minLength: 2, maxLength: 12 }),
    fc.array(fc.nat(4), { minLength: 1, maxLength: 5 }),
    async (steps, delays) => {
      const { call, supervisors, session, process, logger } = await play(steps, delays)
      expect(supervisors.size).toBeLessThanOrEqual(1)
      // A device that has died, or started for nobody, is put right by the next start.
      if (!steps.includes('die') && !steps.includes('start in vain')) {
        expect([supervisors.size, session() !== null]).toEqual(process.isRunning ? [1, true] : [0, false])
      }
      await call('device_start', { ...SESSION, accessToken: 'last' })
      expect([supervisors.size, process.isRunning, session()]).toEqual([1, true, { ...SESSION, accessToken: 'last' }])
      expect(logger.error).not.toHaveBeenCalled()
      await call('device_stop')
      expect([supervisors.size, process.isRunning, session()]).toEqual([0, false, null])
    },
  )
  await fc.assert(property, { numRuns: 150, seed: 11 })
})
