import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, test, vi } from 'vitest'
import { defineComponent, h, shallowRef } from 'vue'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { EDITOR_LOADERS, warmUpArtifactEditors } from './lazy-editors.ts'
import { createLazyPreviewComponent } from './lazy-preview-component.ts'

beforeAll(() => setInterfaceLocale('en-US'))

const MANIFEST = 'application/vnd.quillstead.presentation-manifest+json'

test.each([
  ['letter.md', true, '', ['document', 'visual']],
  ['letter.md', false, '', []],
  ['guests.csv', true, '', ['table']],
  ['notes.txt', false, '', ['source']],
  ['page.html', true, '', []],
  ['costs.xlsx', false, '', ['archive']],
  ['deck.pptx', false, '', ['presentation', 'archive']],
  ['deck.pptx', false, MANIFEST, ['presentation']],
])('%s, editable %s, %s needs %j', async (title, editable, media_type, expected) => {
  const loaders = Object.entries(EDITOR_LOADERS).map(([name, loader]) => {
    return [name, vi.spyOn(EDITOR_LOADERS, name as 'source').mockRejectedValue(loader)] as const
  })
  const runtimeContentRef = { media_type } as never
  await warmUpArtifactEditors({ title, path: '', mimeType: '', runtimeContentRef }, { editable })
  const called = loaders.filter(([, loader]) => loader.mock.calls.length > 0).map(([name]) => name)
  vi.restoreAllMocks()
  expect(called).toEqual(expected)
})

test('a text can be read while its editor loads, fails to, and is loaded again', async () => {
  const Editor = defineComponent({
    props: ['modelValue'],
    setup: (props, { expose }) => {
      expose({ getContent: () => `${props.modelValue}!` })
      return () => h('main', props.modelValue)
    },
  })
  const loader = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue({ default: Editor })
  const Lazy = createLazyPreviewComponent('LazyEditor', loader)
  const editor = shallowRef<{ getContent(): string; focus(): void }>()
  const host = mount(() => h(Lazy, { ref: editor, modelValue: 'Slate' }))
  expect([host.get('[role=status]').text(), editor.value?.getContent()]).toEqual([
    'Preparing the preview… Slate',
    undefined,
  ])
  await flushPromises()
  expect(host.get('[role=alert]').text()).toContain('Slate')
  await host.get('button').trigger('click')
  await flushPromises()
  expect([host.get('main').text(), editor.value?.getContent(), editor.value?.focus()]).toEqual([
    'Slate',
    'Slate!',
    undefined,
  ])
  host.unmount()
})
