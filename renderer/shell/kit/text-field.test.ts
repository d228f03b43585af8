/*
 * Checks `useTextField` through a mounted textarea, where composed text must stay unreported until
 * the composition ends, and directly, where an input event from a button must throw.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import QuillsteadTextarea from './QuillsteadTextarea.vue'
import { useTextField } from './text-field.ts'

test('an input method reports only what it has settled on', async () => {
  const component = mount(QuillsteadTextarea, { props: { modelValue: '' } })
  const field = component.get('textarea')
  await field.setValue('ni')
  await field.trigger('compositionstart')
  await field.setValue('ni h')
  await field.setValue('ni hao')
  // A parent that renders meanwhile must not wipe out the unfinished text.
  await component.setProps({ rows: 5 })
  expect(field.element.value).toBe('ni hao')

  await field.setValue('你好')
  await field.trigger('compositionend')
  // 'ni' was typed before the composition and '你好' comes from its end. The three input events in
  // between emitted nothing.
  expect(component.emitted('update:modelValue')).toEqual([['ni'], ['你好']])
})

test('anything but a text control is a mistake of the caller', () => {
  const { onInput } = useTextField(() => {})
  const button = document.createElement('button')
  button.addEventListener('input', (event) => {
    expect(() => onInput(event)).toThrow(
      new TypeError('Quillstead text field input event requires an input or textarea target'),
    )
  })
  button.dispatchEvent(new Event('input'))
  // The check above runs inside a listener, so without this count the test would also pass if the
  // event never arrived.
  expect.assertions(1)
})
