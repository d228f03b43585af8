/*
 * Covers the registry of named clean-ups and the registry that grants a cue to one caller. The
 * clean-ups live in one map for the whole module, so a test has to leave it empty for the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { disposeAll, registerDisposable, snapshot } from './quillstead-disposables.ts'
import { createQuillsteadEventClaimRegistry } from './quillstead-event-dedupe.ts'

const logger = { info: vi.fn(), warn: vi.fn() }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.clearAllMocks()
})

it('keeps the latest registration of a name, which an earlier one cannot remove', async () => {
  const [first, second] = [vi.fn(), vi.fn()]
  const unregisterFirst = registerDisposable('watchers', first)
  registerDisposable(' watchers ', second)
  // Removal compares functions: the name now holds second, so this does nothing.
  unregisterFirst()
  expect(snapshot()).toEqual({ count: 1, names: ['watchers'] })
  await disposeAll('quit', { logger })
  expect(first).not.toHaveBeenCalled()
  expect(second).toHaveBeenCalledExactlyOnceWith('quit')
})

it('gives up on a hanging clean-up, reports a throwing one and finishes the others', async () => {
  registerDisposable('hangs', () => new Promise(() => {}))
  registerDisposable('throws', () => {
    throw new Error('broken')
  })
  // The map is emptied before the clean-ups run, so 'late' lands in it for a later call.
  registerDisposable('works', () => registerDisposable('late', () => {}))
  const result = disposeAll('quit', { logger })
  await vi.advanceTimersByTimeAsync(5000)
  // Failures are listed as they occur: the throw at once, the hanging one at 5000 ms.
  expect(await result).toMatchObject({
    disposedCount: 1,
    failed: [
      { name: 'throws', error: { message: 'broken' } },
      {
        name: 'hangs',
        error: {
          code: 'QUILLSTEAD_DISPOSABLE_TIMEOUT',
          message: 'Disposable hangs exceeded its 5000ms cleanup deadline',
        },
      },
    ],
  })
  expect(snapshot().names).toEqual(['late'])
  // Clears 'late', which the next test would otherwise count as disposed.
  await disposeAll('again', { logger })
})

it('says nothing when there is nothing to do', async () => {
  expect(await disposeAll('quit', { logger })).toEqual({ reason: 'quit', disposedCount: 0, failed: [] })
  expect(logger.info).not.toHaveBeenCalled()
})

it('grants a cue to one page within a second, also when the clock is set back', () => {
  let time = 10_000
  const { claim, size } = createQuillsteadEventClaimRegistry({ now: () => time })
  expect(claim(' done ')).toBe(true)
  // The claim from 10,000 is 999 ms old here and still holds; at 11,000 it reaches 1000 and
  // expires.
  time += 999
  expect(claim('done')).toBe(false)
  time += 1
  expect(claim('done')).toBe(true)
  expect(claim('  ')).toBe(false)
  // Now 6,000, before the claim made at 11,000, which is dropped as lying in the future.
  time -= 5000
  expect(claim('done')).toBe(true)
  expect(size()).toBe(1)
})
