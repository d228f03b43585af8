import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import type { TextEditor } from './text-editor.ts'
import { useDocumentEditing, type DocumentEditingOptions, type DocumentMode } from './use-document-editing.ts'

/** Has steps of its own, as real editors do, which end with the text that is set. */
function scriptEditor(first: string) {
  let steps = [first]
  let at = 0
  const editor: Partial<TextEditor> = {
    getContent: () => steps[at]!,
    setContent(text) {
      steps = [text]
      at = 0
    },
    undo: () => at > 0 && (at--, true),
    redo: () => at < steps.length - 1 && (at++, true),
    focus: () => {},
  }
  const type = (text: string) => {
    steps = [...steps.slice(0, ++at), text]
  }
  return { ...(editor as TextEditor), type }
}

function open(first: string, options: Partial<DocumentEditingOptions> = {}, mode: DocumentMode = 'visual') {
  const told: string[] = []
  const outside = ref(first)
  const editors = { current: scriptEditor(first) }
  let document!: ReturnType<typeof useDocumentEditing>
  const host = mount({
    setup() {
      document = useDocumentEditing(
        {
          text: () => outside.value,
          editor: () => editors.current,
          streaming: () => false,
          modeSwitchEnabled: () => true,
          describe: () => ({}),
          onWrite: (text) => void told.push(text),
          onMode: () => (editors.current = scriptEditor(document.text.value)),
          checkSafety: async (text) => {
            return { safe: !text.includes('<'), unsupportedNodeTypes: text.includes('<') ? ['html'] : [], issues: [] }
          },
          ...options,
        },
        mode,
      )
      return () => null
    },
  })
  onTestFinished(() => host.unmount())
  const type = (text: string) => {
    editors.current.type(text)
    document.write(text)
  }
  return { document, editors, outside, told, type }
}

test('one way leads back through both editors, and forth again', async () => {
  const { document, type } = open('one')
  await flushPromises()
  type('two')
  await document.setMode('source')
  expect([document.mode.value, document.revision.value]).toEqual(['source', 1])
  type('three')
  type('four')

  const walk = (step: () => void) => Array.from({ length: 4 }, () => (step(), document.text.value))
  expect(walk(document.undo)).toEqual(['three', 'two', 'one', 'one'])
  expect(walk(document.redo)).toEqual(['two', 'four', 'four', 'four'])
})

test('a text that the visual editor can’t hold stays in the source, whoever asks', async () => {
  const { document, outside } = open('<b>')
  await flushPromises()
  expect([document.mode.value, document.safety.value?.unsupportedNodeTypes]).toEqual(['source', ['html']])
  await document.setMode('visual', { force: true })
  expect([document.mode.value, document.revision.value]).toEqual(['source', 0])

  outside.value = 'plain'
  await nextTick()
  await document.setMode('visual')
  expect(document.mode.value).toBe('visual')
  outside.value = 'not <i>'
  await flushPromises()
  expect(document.mode.value).toBe('source')
})

test('whoever is writing stays in the editor until the hand rests, whatever somebody else puts into the text', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { document, outside, type } = open('one')
  await vi.advanceTimersByTimeAsync(0)
  type('one two')
  outside.value = 'one two <b>'
  await vi.advanceTimersByTimeAsync(1500)
  type('one two three <b>')
  await vi.advanceTimersByTimeAsync(1500)
  expect([document.mode.value, document.safety.value?.safe]).toEqual(['visual', true])
  await vi.advanceTimersByTimeAsync(500)
  expect(document.mode.value).toBe('source')
})

test('who writes before the text has been checked doesn’t stay in an editor that can’t hold it', async () => {
  const checks: PromiseWithResolvers<void>[] = []
  const { document, type } = open('<b>', {
    async checkSafety(text) {
      const check = Promise.withResolvers<void>()
      checks.push(check)
      await check.promise
      return { safe: !text.includes('<'), unsupportedNodeTypes: [], issues: [] }
    },
  })
  type('<b> and more')
  checks[0]!.resolve()
  await flushPromises()
  checks[1]?.resolve()
  await flushPromises()
  expect([document.mode.value, document.text.value]).toEqual(['source', '<b> and more'])
})

test.each([
  ['somebody else writes', { streaming: () => true }, { force: true }],
  ['it is not allowed', { modeSwitchEnabled: () => false }, {}],
])('the mode stays while %s', async (_, options, change) => {
  const { document } = open('one', options, 'source')
  await document.setMode('visual', change)
  expect(document.mode.value).toBe('source')
})
