import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import QuillsteadDelimitedTableEditor from './QuillsteadDelimitedTableEditor.vue'
import { openEditor } from './text-editor.fixture.ts'

beforeAll(() => setInterfaceLocale('en-US'))
afterEach(() => vi.useRealTimers())

function open(modelValue: string, more = {}) {
  const { host, props, told } = openEditor(QuillsteadDelimitedTableEditor, { modelValue, ...more })
  const cell = (name: string) => host.get<HTMLTextAreaElement>(`textarea[aria-label="${name}"]`)
  const press = (name: string) => host.get(`button[aria-label="${name}"]`).trigger('click')
  const add = (name: string) =>
    host
      .findAll('button')
      .find((button) => button.text() === name)!
      .trigger('click')
  return { host, props, told, cell, press, add }
}

test('cells, rows and columns are changed, and each change writes the whole text', async () => {
  const { cell, press, add, props } = open('"Name",Coming\nBo,yes\nEda\n')
  await cell('B3').setValue('no, never')
  expect(props.modelValue).toBe('"Name",Coming\nBo,yes\nEda,"no, never"\n')
  await add('Add column')
  await press('Delete column A')
  await press('Delete row 2')
  await add('Add row')
  expect(props.modelValue).toBe('Coming,\n"no, never",\n,\n')
})

test('whatever was done is taken back step by step, and done again', async () => {
  const { host, cell, press, props } = open('Name,Coming\nBo,yes\nEda,no\n')
  const key = (name: string, more = {}) =>
    host.get('[role=table]').trigger('keydown', { key: name, ctrlKey: true, ...more })
  await cell('B2').setValue('y')
  await cell('B2').setValue('yeah')
  await press('Delete row 3')
  expect(props.modelValue).toBe('Name,Coming\nBo,yeah\n')
  await key('z')
  expect(props.modelValue).toBe('Name,Coming\nBo,yeah\nEda,no\n')
  expect(cell('A3').element.value).toBe('Eda')
  await key('z')
  expect(props.modelValue).toBe('Name,Coming\nBo,yes\nEda,no\n')
  await key('z')
  await key('Z', { shiftKey: true })
  await key('y')
  expect(props.modelValue).toBe('Name,Coming\nBo,yeah\n')

  // What somebody else has written isn't taken back, and all before it still is.
  props.modelValue = 'Name,Coming\nIda,no\nBo,yeah\n'
  await nextTick()
  await key('z')
  await key('z')
  expect(props.modelValue).toBe('Name,Coming\nIda,no\nBo,yes\nEda,no\n')
})

test('who takes back a new row stays in the table, and can go on taking back', async () => {
  const { cell, add, props } = open('Name\nBo\n')
  const undo = () => {
    const keys = { key: 'z', ctrlKey: true, bubbles: true }
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', keys))
    return flushPromises()
  }
  await cell('A2').setValue('Eda')
  await add('Add row')
  await flushPromises()
  expect(document.activeElement).toBe(cell('A3').element)
  await undo()
  expect(document.activeElement).toBe(cell('A2').element)
  await undo()
  expect(props.modelValue).toBe('Name\nBo\n')
})

test('columns keep their width while somebody types', async () => {
  const { cell, host, press } = open('Name,Coming\nBo,yes\n')
  const columns = () => host.get<HTMLElement>('[role=table]').element.style.getPropertyValue('--sheet-columns')
  const before = columns()
  await cell('A2').setValue('Bartholomew of the long and winding name')
  expect(columns()).toBe(before)
  await press('Delete row 1')
  expect(columns()).not.toBe(before)
})

test('an empty file has one cell, which can’t be deleted', async () => {
  const { cell, host, props } = open('')
  expect(host.findAll('button[aria-label^=Delete]')).toHaveLength(0)
  await cell('A1').setValue('first')
  expect(props.modelValue).toBe('first')
  props.modelValue = ''
  await nextTick()
  expect(cell('A1').element.value).toBe('')
})

test('a broken text says where, until it is mended', async () => {
  const { host, props, cell } = open('a\n"b')
  expect(host.text()).toContain('A quotation mark is never closed (line 2, column 3)')
  expect(host.findAll('button').every((button) => button.attributes('disabled') !== undefined)).toBe(true)
  props.modelValue = 'a\n"b"'
  await nextTick()
  expect(cell('A2').element.value).toBe('b')
})

test('a long table draws few rows, writes all of them after a pause, and keeps what is being typed', async () => {
  vi.useFakeTimers()
  const row = `${'x'.repeat(50)},1\n`
  const { host, props, told, cell } = open(row.repeat(25_000))
  expect(host.findAll('textarea').length).toBeLessThan(200)
  expect(host.text()).toContain('25,000 rows × 2 columns')
  expect(host.text()).toContain('Only the first 20,000 rows')

  await cell('B1').setValue('2')
  expect(told).toEqual([])
  props.modelValue = `new,1\n${row.repeat(24_999)}`
  await nextTick()
  expect([cell('A1').element.value, cell('B1').element.value]).toEqual(['new', '2'])
  await cell('B2').setValue('3')
  props.modelValue = `newer,2\n${row.repeat(24_999)}`
  await nextTick()
  vi.runAllTimers()
  expect(told.at(-1)).toBe(`newer,2\n${'x'.repeat(50)},3\n${row.repeat(24_998)}`)
})

test('whoever writes in a new row stays in it, whatever rows others add and fill above it', async () => {
  const { cell, props } = open('Name\nBo\n""\n""\n')
  cell('A4').element.focus()
  props.modelValue = 'Name\nBo\nEda\n""\n'
  await flushPromises()
  expect(document.activeElement).toBe(cell('A4').element)
  await cell('A4').setValue('To')
  // One is filled, and another one begun.
  props.modelValue = 'Name\nBo\nEda Holm\n""\nTo\n'
  await flushPromises()
  expect(document.activeElement).toBe(cell('A5').element)
})

test('whoever is about to write in a new row goes on in the next one when somebody else has filled it', async () => {
  const { cell, props } = open('Name,Coming\nBo,yes\n,\n,\n')
  cell('B3').element.focus()
  props.modelValue = 'Name,Coming\nBo,yes\nEda,\n,\n'
  await flushPromises()
  expect(document.activeElement).toBe(cell('B4').element)
})
