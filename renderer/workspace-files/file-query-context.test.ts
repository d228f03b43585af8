/*
 * Checks that a reset of the context leaves nothing of the former identity behind, and that
 * remembered list positions are dropped by last use. Both tests run on a scripted port, without a
 * component.
 */
import { expect, test, vi } from 'vitest'
import { computed } from 'vue'
import type { FileQueryBinding } from './file-query-controller.ts'
import { createFileQueryContext } from './file-query-context.ts'
import { CONVERSATION, outputFile, scriptFilePort } from './file-port.fixture.ts'

test('another identity meets nothing of the last one', async () => {
  const context = createFileQueryContext(scriptFilePort([outputFile('a')]).port)
  const { file_ref } = outputFile('a')
  // `watchFile` throws at once, while `reconcileFile` is async and rejects.
  expect(() => context.watchFile(file_ref, () => {})).toThrow('signedOut')
  await expect(context.reconcileFile(file_ref)).rejects.toThrow('signedOut')

  context.reset('mara')
  const onReset = vi.fn()
  context.onReset(onReset)
  const onState = vi.fn()
  const target = { conversation_id: CONVERSATION }
  const binding: FileQueryBinding = { partition: 'mara', target, query: { scope: 'conversation' } }
  const { controller } = context
  const handle = controller.value.acquire(binding, onState)
  await handle.ensureFresh()
  // A computed keeps its value until something it has read changes. `position` reads the
  // partition, so the reset makes this one fetch a new position with `scrollTop` 0.
  const position = computed(() => context.position('list'))
  position.value.scrollTop = 40
  context.expanded('list').add('folder')
  context.watchFile(file_ref, () => {})
  // Not awaited yet, because the reset has to end it while it is pending.
  const waiting = context.reconcileFile(file_ref)

  context.reset('tom')
  await expect(waiting).rejects.toThrow('File observation ended')
  expect(onReset).toHaveBeenCalledOnce()
  expect(onState).toHaveBeenLastCalledWith(expect.objectContaining({ entries: [], revision: null }))
  expect([position.value.scrollTop, context.expanded('list').size, context.partition.value]).toEqual([0, 0, 'tom'])
  expect(() => controller.value.acquire(binding, onState)).not.toThrow()
})

test('what is remembered of a list lasts until many others were used', () => {
  const context = createFileQueryContext(scriptFilePort().port)
  const first = context.position('0')
  const second = context.position('1')
  for (let key = 2; key < 64; key++) context.position(String(key))
  expect(context.position('0')).toBe(first)
  // Keys 0 to 63 fill the 64 places. Reading "0" again left "1" as the oldest, so "64" pushes out
  // "1".
  context.position('64')
  expect(context.position('0')).toBe(first)
  expect(context.position('1')).not.toBe(second)
})
