/*
 * Opens a dialog over a textarea and checks that a request to focus the textarea takes effect only
 * once the dialog closes or unmounts.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { focusBelowLayers } from './overlay-layer.ts'
import QuillsteadDialog from './QuillsteadDialog.vue'

test.each(['closes', 'goes with its screen'])(
  'what wants the focus below a dialog gets it when that %s',
  async (end) => {
    const field = document.body.appendChild(document.createElement('textarea'))
    const dialog = mount(QuillsteadDialog, { props: { open: true }, slots: { default: '<input />' } })
    await nextTick()
    const entered = document.querySelector('input')
    expect(document.activeElement).toBe(entered)
    // The field lies outside the covering layer, so this only stores it as that layer's
    // `returnTo`.
    focusBelowLayers(field)
    expect(document.activeElement).toBe(entered)
    if (end === 'closes') await dialog.setProps({ open: false })
    else dialog.unmount()
    expect(document.activeElement).toBe(field)
    document.body.replaceChildren()
  },
)
