import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import QuillsteadConfirmDialog from './QuillsteadConfirmDialog.vue'

test.each([
  ['a question', { kind: 'confirm' }, 1],
  ['what has to be typed', { kind: 'typed-confirm', confirmationText: 'delete' }, 1],
  ['an alert, which has nothing to cancel', { kind: 'alert' }, undefined],
  ['what has begun', { kind: 'confirm', loading: true }, undefined],
] as const)('Escape is "Cancel" for %s as far as there is one', async (_, props, times) => {
  const dialog = mount(QuillsteadConfirmDialog, { props: { open: true, title: 'Delete?', ...props } })
  await nextTick()
  document.querySelector('form')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  expect(dialog.emitted('cancel')?.length).toBe(times)
  dialog.unmount()
})
