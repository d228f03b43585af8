import { mount } from '@vue/test-utils'
import { onTestFinished } from 'vitest'
import { h, reactive, shallowRef, type Component } from 'vue'
import type { TextEditor } from './text-editor.ts'

/** Shows an editor as its host does: it gets back what it has told, and what else is put into `props`. */
export function openEditor<Props extends { modelValue: string }>(component: Component, given: Props) {
  const props = reactive({ ...given })
  const told: string[] = []
  const editor = shallowRef<TextEditor>()
  const host = mount(
    () =>
      h(component, {
        ...props,
        ref: editor,
        'onUpdate:modelValue': (text: string) => (props.modelValue = text),
        onChange: (text: string) => void told.push(text),
      }),
    { attachTo: document.body },
  )
  onTestFinished(() => host.unmount())
  return { props, told, host, editor: () => editor.value! }
}
