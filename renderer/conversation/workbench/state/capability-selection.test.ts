import { expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import type { CapabilitySelectionPort } from '../services/capability-selection.ts'
import { useConversationCapabilitySelection } from './use-capability-selection.ts'

test('keeps what is chosen before a conversation exists for that conversation alone', async () => {
  const { conversationId, selection, port } = open('')
  await selection.select('terminal')
  expect(port.write).not.toHaveBeenCalled()
  await selection.bindConversation('new')
  expect(port.write.mock.calls).toEqual([['new', ['terminal']]])
  conversationId.value = 'new'
  expect(selection.selectedIds.value).toEqual(['terminal'])

  conversationId.value = ''
  await selection.select('browser')
  conversationId.value = 'old'
  expect(selection.selectedIds.value).toEqual([])
  await vi.waitFor(() => expect(selection.selectedIds.value).toEqual(['computer']))
  expect(port.write).toHaveBeenCalledTimes(1)
  conversationId.value = 'new'
  expect(port.read).toHaveBeenLastCalledWith('new')
})

test('writes in the order of choosing, and goes back to what holds only after the last', async () => {
  const { selection, port, errorMessage } = open('old')
  await vi.waitFor(() => expect(selection.selectedIds.value).toEqual(['computer']))
  const first = Promise.withResolvers<void>()
  port.write.mockReturnValueOnce(first.promise)
  const choices = [selection.select('terminal'), selection.select('browser')]
  await nextTick()
  expect(port.write).toHaveBeenCalledTimes(1)
  first.reject(new Error('Busy'))
  await expect(choices[0]).rejects.toThrow('Busy')
  await choices[1]
  expect(selection.selectedIds.value).toEqual(['browser', 'computer', 'terminal'])

  port.write.mockRejectedValueOnce(new Error('Gone'))
  await expect(selection.deselect('browser')).rejects.toThrow('Gone')
  expect([selection.selectedIds.value.length, errorMessage.value]).toEqual([3, 'Gone'])
})

test('lets a choice win over what was still being read', async () => {
  const { selection, port } = open('old')
  await selection.select('terminal')
  await port.read.mock.results[0]!.value
  expect(selection.selectedIds.value).toEqual(['terminal'])
})

function open(id: string) {
  const conversationId = ref(id)
  const errorMessage = ref('')
  const port = {
    read: vi.fn<CapabilitySelectionPort['read']>(async () => ['computer', 'computer']),
    write: vi.fn<CapabilitySelectionPort['write']>(async () => {}),
  }
  const selection = useConversationCapabilitySelection({
    conversationId: () => conversationId.value,
    errorMessage,
    port,
  })
  return { conversationId, selection, port, errorMessage }
}
