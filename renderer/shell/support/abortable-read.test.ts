import { expect, test } from 'vitest'
import { abortableRead, throwIfReadAborted } from './abortable-read.ts'

test('an abort ends the wait with its own reason, and what was awaited is dropped', async () => {
  const reason = new Error('left the page')
  const controller = new AbortController()
  const { promise, reject } = Promise.withResolvers<string>()
  const read = abortableRead(promise, controller.signal)
  controller.abort(reason)
  await expect(read).rejects.toBe(reason)
  await expect(abortableRead(promise, controller.signal)).rejects.toBe(reason)
  // Nobody waits for this any more: it must not turn up as an unhandled rejection.
  reject(new Error('too late'))
  expect(() => throwIfReadAborted(controller.signal)).toThrow(reason)
})

test('a finished read stays finished', async () => {
  const controller = new AbortController()
  const read = abortableRead(Promise.resolve('text'), controller.signal)
  await read
  controller.abort()
  expect(await read).toBe('text')
  await expect(abortableRead(Promise.reject(new Error('gone')), new AbortController().signal)).rejects.toThrow('gone')
})
