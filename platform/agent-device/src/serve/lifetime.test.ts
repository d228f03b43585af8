import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLifetime } from './lifetime.ts'

const end = vi.fn()
let isBusy = false
let isReachable = true

beforeEach(() => {
  vi.useFakeTimers()
  end.mockClear()
  isBusy = false
  isReachable = true
})

afterEach(() => vi.useRealTimers())

const live = (lingerMs: number) =>
  createLifetime({ lingerMs, firstClientMs: 100, isBusy: () => isBusy, isReachable: () => isReachable, end })

test('a process lives for its applications, a while after the last one, and for its work', () => {
  const { clientCame } = live(1000)
  const firstGoes = clientCame()
  vi.advanceTimersByTime(10_000)
  const secondGoes = clientCame()
  firstGoes()
  firstGoes()
  vi.advanceTimersByTime(10_000)
  secondGoes()
  vi.advanceTimersByTime(900)
  clientCame()()
  isBusy = true
  vi.advanceTimersByTime(60_000)
  expect(end).not.toHaveBeenCalled()
  isBusy = false
  vi.advanceTimersByTime(5000)
  expect(end).toHaveBeenCalledOnce()
})

test('without a linger nothing holds it, and without any application it ends', () => {
  isBusy = true
  live(0).clientCame()()
  vi.advanceTimersByTime(0)
  expect(end).toHaveBeenCalledOnce()
  isBusy = false
  live(1000)
  vi.advanceTimersByTime(100)
  expect(end).toHaveBeenCalledTimes(2)
})

test('a process that nobody can reach any more ends once it is alone, whatever it does', () => {
  const lastGoes = live(60_000).clientCame()
  isBusy = true
  isReachable = false
  vi.advanceTimersByTime(60_000)
  expect(end).not.toHaveBeenCalled()
  lastGoes()
  vi.advanceTimersByTime(5000)
  expect(end).toHaveBeenCalledOnce()
})
