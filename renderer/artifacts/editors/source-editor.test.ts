import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import QuillsteadSourceEditor from './QuillsteadSourceEditor.vue'
import { loadSourceLanguage } from './source-language.ts'
import { openEditor } from './text-editor.fixture.ts'

test('what is typed is told once, and texts from outside are not', async () => {
  const { editor, props, told, host } = openEditor(QuillsteadSourceEditor, { modelValue: 'one\r\ntwo\n' })
  expect(editor().getContent()).toBe('one\r\ntwo\n')
  expect(editor().replaceRange(3, 3, '!')).toBe(true)
  await nextTick()
  props.modelValue = 'from outside'
  await nextTick()
  expect(editor().getContent()).toBe('from outside')
  expect(told).toEqual(['one!\r\ntwo\n'])
  expect(editor().undo()).toBe(false)

  const opened = editor()
  host.unmount()
  expect([opened.getSelection(), opened.replaceRange(0, 0, 'x')]).toEqual([undefined, false])
})

test('a file is read-only without a new editor', async () => {
  const { props, host } = openEditor(QuillsteadSourceEditor, { modelValue: 'text', editable: false })
  const area = host.get('.cm-content')
  expect(area.attributes('contenteditable')).toBe('false')
  props.editable = true
  await nextTick()
  expect(area.attributes('contenteditable')).toBe('true')
})

test('colours follow the name of the file, and the last name counts', async () => {
  const sample = { modelValue: 'fn main() {}', language: 'auto', fileName: 'a.py' }
  const { props, host } = openEditor(QuillsteadSourceEditor, sample)
  props.fileName = 'b.rs'
  await expect.poll(() => host.find('.tok-keyword').exists() && host.get('.tok-keyword').text()).toBe('fn')

  props.language = 'auto'
  props.fileName = 'c.py'
  await nextTick()
  Object.assign(props, { language: 'json', modelValue: '{"a": true}' })
  await loadSourceLanguage('c.py')
  await nextTick()
  expect(host.find('.tok-bool').exists()).toBe(true)
})

test.each(['a.MJS', 'run.zsh', 'build.gradle.kts', 'page.vue', 'Dockerfile', 'deep/er/style.scss'])(
  '%s has a language',
  async (name) => expect(await loadSourceLanguage(name)).toBeDefined(),
)
