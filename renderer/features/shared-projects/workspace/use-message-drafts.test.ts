/*
 * Checks that an unsent message comes back to the member who wrote it, in its own project and
 * conversation, even in another window. Each call of open makes fresh drafts and an effect scope,
 * so reading through a second call shows what was kept outside the first. The database comes from
 * fake-indexeddb, which is imported ahead of the modules that may use it.
 */
import 'fake-indexeddb/auto'
import { expect, onTestFinished, test } from 'vitest'
import { effectScope, ref } from 'vue'
import { createDrafts } from '../../../conversation/workbench/state/drafts.ts'
import { useMessageDrafts } from './use-message-drafts.ts'

/** A project in a window that has just been opened. */
function open(principalId: string, projectId = 'house') {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const conversationId = ref('roof')
  const drafts = createDrafts()
  const place = { principalId, projectId, conversationId, error: ref(''), drafts }
  const messages = scope.run(() => useMessageDrafts(place))!
  return { ...messages, conversationId, drafts, leave: () => scope.stop() }
}

test('keeps a message for whoever wrote it, in its project and conversation, until it is sent', async () => {
  const before = open('mara')
  before.draft.value = 'Is it tight?'
  before.conversationId.value = 'kitchen'
  expect(before.draft.value).toBe('')
  before.draft.value = 'Which tiles?'
  expect(open('tom').draft.value).toBe('')
  expect(open('mara', 'garden').draft.value).toBe('')

  // The engine was lost before the page's storage had reached the disk.
  await before.drafts.journal.flush()
  // From here the text must come from what flush wrote, which arrives later, hence the polling.
  localStorage.clear()
  const after = open('mara')
  await expect.poll(() => after.draft.value).toBe('Is it tight?')
  after.removeSent('roof', 'Is it tight?')
  expect([after.draft.value, open('mara').draft.value]).toEqual(['', ''])
  after.conversationId.value = 'kitchen'
  await expect.poll(() => after.draft.value).toBe('Which tiles?')
})

test('what comes back after the screen has gone leaves alone what was written since', () => {
  const before = open('mara', 'yard')
  before.leave()
  open('mara', 'yard').draft.value = 'And the gate?'
  // The scope has stopped, yet the text is put before the newer one, with a blank line between.
  before.giveBack('roof', 'Is it tight?')
  expect(open('mara', 'yard').draft.value).toBe('Is it tight?\n\nAnd the gate?')
})
