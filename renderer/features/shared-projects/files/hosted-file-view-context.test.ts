/*
 * Drives leases of hosted files through a scripted port with fake timers, so that head checks,
 * focus and change notices can be set off by hand. Each test begins with `open`, which takes a
 * first lease and hands out the levers: `state.head` for the next revision, `notify` for a change
 * and `end` for the end of the connection. What the lease does in turn shows in the calls of
 * `head` and `invalidate` and in how many listeners are left.
 */
import type { ProductProjection } from '@quillstead/types/projection'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { scriptFilePort } from '../../../workspace-files/file-port.fixture.ts'
import type { SharedChangeListener } from '../hosted/session/shared-project-connection.ts'
import { acquireHostedFiles, type HostedFilesPort } from './hosted-file-view-context.ts'

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

function open() {
  const script = scriptFilePort()
  const listeners = new Set<SharedChangeListener>()
  const end = Promise.withResolvers<void>()
  const state = { head: 1n }
  const head = vi.fn(async () => ({ headRevision: state.head }))
  const port = {
    fileQueries: script.port,
    files: { head },
    stopped: end.promise,
    closedReason: undefined,
    subscribe(listener: SharedChangeListener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } as unknown as HostedFilesPort
  const lease = acquireHostedFiles(port)
  // The views share this context, so the spy also sees the calls that the timer and the listeners
  // make.
  const invalidate = vi.spyOn(lease.context, 'invalidate')
  const notify: SharedChangeListener = (id) => listeners.forEach((listener) => listener(id))
  return { port, lease, listeners, head, state, notify, invalidate, end: end.resolve }
}

test('files are looked after only while somebody sees them', async () => {
  const { lease, head, state, invalidate } = open()
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(head).not.toHaveBeenCalled()
  lease.setActive(true)
  // Activating has already begun a check, so this focus must not add a second one.
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(0)
  expect(head).toHaveBeenCalledOnce()
  state.head = 2n
  // Two ticks of 15 seconds fall in here. The first finds 2 instead of 1 and invalidates, the
  // second finds 2 again and doesn't.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(invalidate).toHaveBeenCalledOnce()
})

test('a change of the project makes its files old, and one of a conversation only with other files', () => {
  const { lease, notify, invalidate } = open()
  notify('chat')
  expect(invalidate).not.toHaveBeenCalled()
  notify()
  expect(invalidate).toHaveBeenCalledOnce()
  const snapshot = { conversation_id: 'chat', home_epoch: '1', messages: [], artifacts: [], tool_timeline: [] }
  const observe = (changes: object) => lease.observe({ ...snapshot, ...changes } as unknown as ProductProjection)
  // The first snapshot has nothing to be compared with, and a message without attachments doesn't
  // count, so neither makes files old.
  observe({})
  observe({ messages: [{ message_id: '1', attachment_refs: [] }] })
  expect(invalidate).toHaveBeenCalledOnce()
  observe({ artifacts: [{ artifact_id: '1' }] })
  const [matches] = invalidate.mock.lastCall!
  const binding = (target: object, scope: string) => ({ target, query: { scope } }) as Parameters<typeof matches>[0]
  expect(matches(binding({ conversation_id: 'chat' }, 'conversation'))).toBe(true)
  expect(matches(binding({ conversation_id: 'other' }, 'conversation'))).toBe(false)
  expect(matches(binding({ workspace_id: '1' }, 'project'))).toBe(true)
})

test('views of one connection share what is known, until the last one or the connection ends', async () => {
  const { port, lease, listeners, end } = open()
  const second = acquireHostedFiles(port)
  expect(second.context).toBe(lease.context)
  lease.release()
  expect(listeners.size).toBe(1)
  second.release()
  expect(listeners.size).toBe(0)

  const third = acquireHostedFiles(port)
  expect(third.context).not.toBe(lease.context)
  end()
  // The end arrives through a promise, which needs a turn before the listeners are gone.
  await vi.advanceTimersByTimeAsync(0)
  expect(listeners.size).toBe(0)
})
