/*
 * Runs the pool of disk threads with real workers. Most tests use a tiny script that answers with
 * the number of its thread, so that equal answers prove that a thread was reused; the last loads
 * the real listing work.
 */
import { Worker } from 'node:worker_threads'
import { afterEach, expect, test, vi } from 'vitest'
import type { ListingWork } from '../workspace-files/disk-work/disk-work.ts'
import { BROKE_OFF, DISK_THREADS, createDiskThreads } from './disk-threads.ts'

/** Answers with its own number, unless it is told to end. */
const script = `
  const { parentPort, threadId } = process.getBuiltinModule('node:worker_threads')
  const answer = ([, what]) => what === 'end' ? process.exit() : parentPort.postMessage({ value: threadId })
  const exported = { serve: () => parentPort.on('message', answer) }`
/**
 * The pool appends a call of `exported.serve()` to whatever script it loads, which is why the
 * script defines `exported`.
 */
const loadScript = async () => ({ default: script })

afterEach(() => void vi.useRealTimers())

test('a thread that ends takes only its own work along', async () => {
  const onDiskThread = createDiskThreads<ListingWork>({ loadScript, idleMs: 50 })
  // As many as the pool allows, so that every thread is taken and the next question has to wait.
  // It is served once an exit makes room for a new thread.
  const ending = Array.from({ length: DISK_THREADS }, () => onDiskThread('names', 'end', false))
  const outcomes = await Promise.allSettled([...ending, onDiskThread('names', 'go on', false)])
  expect(outcomes).toMatchObject([...ending.map(() => ({ reason: { code: BROKE_OFF } })), { status: 'fulfilled' }])
})

test('one thread serves one question after the other, until it has long been idle', async () => {
  // Only these two are faked: the messages between the threads need the real event loop.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const onDiskThread = createDiskThreads<ListingWork>({ loadScript, idleMs: 50 })
  const first = await onDiskThread('names', '', false)
  expect(await onDiskThread('names', '', false)).toBe(first)
  // Exactly the idle time, so the thread retires and the next question gets a new one with another
  // number.
  vi.advanceTimersByTime(50)
  expect(await onDiskThread('names', '', false)).not.toBe(first)
  // Retires the last thread too, before the real timers return.
  vi.runAllTimers()
})

test('work makes do with the threads that the system grants, and fails only without any', async () => {
  let granted = 0
  const spawn = (source: string) => {
    if (granted === 0) throw Object.assign(new Error('EAGAIN'), { code: 'ERR_WORKER_INIT_FAILED' })
    granted -= 1
    return new Worker(source, { eval: true, execArgv: [] })
  }
  const onDiskThread = createDiskThreads<ListingWork>({ loadScript, spawn, idleMs: 50 })
  // With no thread at work nobody could ever take the question, so it is rejected instead of left
  // waiting.
  await expect(onDiskThread('names', '', false)).rejects.toMatchObject({ code: BROKE_OFF })
  // The first question gets the only thread. Starting another for the second fails, but one is at
  // work, so the rest wait and are answered by it in turn: three answers, one number.
  granted = 1
  const threads = await Promise.all(['a', 'b', 'c'].map((folder) => onDiskThread('names', folder, false)))
  expect(new Set(threads).size).toBe(1)
})

test('a failure of the disk keeps its code', async () => {
  const loadListingWork = () => import('../workspace-files/disk-work/disk-work.ts?script')
  const onDiskThread = createDiskThreads<ListingWork>({ loadScript: loadListingWork, idleMs: 50 })
  // The thread survives such a failure and reports it, so the code is that of the file system and
  // not `BROKE_OFF`.
  await expect(onDiskThread('names', `${import.meta.dirname}/missing`, false)).rejects.toMatchObject({ code: 'ENOENT' })
})
