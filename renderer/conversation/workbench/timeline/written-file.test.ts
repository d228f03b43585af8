/*
 * Runs made-up calls through `writtenFileOf` to check which argument gives the path and how the
 * text falls into lines.
 */
import { expect, test } from 'vitest'
import { aCall } from '../../../workbench-surfaces/tool-results/tool-call.fixture.ts'
import { writtenFileOf } from './written-file.ts'

const written = (args: Record<string, string>, name = 'write_file', detail?: string) =>
  writtenFileOf(aCall(name, { arguments: args, ...(detail && { detail }) }))

test('tells which file a call writes, and its lines', () => {
  // Both kinds of line break occur, and the last one adds no third, empty line.
  const text = 'one\r\ntwo\n'
  expect(written({ path: ' ', file_path: 'roof/notes/a.md', content: text })).toEqual({
    path: 'roof/notes/a.md',
    name: 'a.md',
    lines: ['one', 'two'],
  })
  // Backslashes part a path, too, and without a path argument the detail serves.
  expect(written({ path: 'C:\\roof\\b.md', new_content: text })?.name).toBe('b.md')
  expect(written({ content: text }, 'write_file', 'c.md')?.name).toBe('c.md')
})

test('takes nothing else for a written file', () => {
  expect(written({ path: 'a.md', content: ' \n' })).toBeUndefined()
  expect(written({ path: 'a.md', content: 'text' }, 'read_file')).toBeUndefined()
})
