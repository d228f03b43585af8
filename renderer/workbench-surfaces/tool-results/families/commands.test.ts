/*
 * Pins down how command output is shown and how printed JSON becomes a tree. The first tests run
 * commandOutputBlocks on results of different shapes and compare whole blocks, so an additional
 * row or block fails them as well. The last one checks structuredValue directly, with its limits
 * on breadth, depth and total size.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import { commandOutputBlocks } from './commands.ts'
import { structuredValue } from './structured.ts'

// The expected rows contain English labels such as 'Exit code', so the language has to be fixed
// before any test runs.
beforeAll(() => setInterfaceLocale('en-US'))

const code = (text: string) => ({ kind: 'code', text })
/**
 * `commandLength` covers the prompt too: 2 characters for '$ ' and 23 for the command make 25. It
 * marks where the typed part ends and the output begins.
 */
const typed = (text: string) => ({ ...code(text), commandLength: `$ ${command}`.length })
const exitRow = { key: 'exit_code', label: 'Exit code', labelKey: 'exitCode', value: '2', tone: 'error' }
/**
 * Has to stand above the table, because `typed` reads it while the table is being built.
 */
const command = 'python3 tools/photos.py'

// An exit code of 0 gives no row, be it a number or a text. A line's leading space is kept, but
// colour codes and the closing line break go. A carriage return overwrites the line, so ' 10%', '
// 20%' and '100%' leave only '100%'.
test.each<[string, unknown, unknown]>([
  [
    'a failure',
    { stdout: '', stderr: 'no such folder\n', exit_code: 2 },
    [{ kind: 'keyValues', rows: [exitRow] }, typed(`$ ${command}`), code('no such folder')],
  ],
  [
    'output in colours',
    { stdout: ' a\n\u001B[32mb\u001B[0m\n', stderr: '', exit_code: 0 },
    [typed(`$ ${command}\n a\nb`)],
  ],
  [
    'a progress bar',
    { stdout: 'Reading\r\n 10%\r 20%\r100%\r\nDone\r', exit_code: 0 },
    [typed(`$ ${command}\nReading\n100%\nDone`)],
  ],
  ['silence', { data: { stdout: '', exit_code: '0' } }, [typed(`$ ${command}`)]],
  ['a plain text', 'ok', [code('ok')]],
  ['its own JSON', '{"files": []}', [code('{"files": []}')]],
])('a command that answers %s', (_, result, blocks) => {
  const call = aCall('device.terminal.exec@2', { arguments: { command } })
  expect(commandOutputBlocks(call, result)).toEqual(blocks)
})

test('what a command is for stands above it', () => {
  const call = aCall('device.terminal.exec@2', { arguments: { command, description: 'Shrinks the photos' } })
  expect(commandOutputBlocks(call, { stdout: '', exit_code: 0 })).toEqual([
    { kind: 'keyValues', rows: [expect.objectContaining({ label: 'Purpose', value: 'Shrinks the photos' })] },
    typed(`$ ${command}`),
  ])
})

test('other tools show as commands only when they have printed something', () => {
  // The name of this tool does not make it a command, so a plain 'ok' is refused, while `stdout`
  // inside JSON text is enough.
  const call = aCall('notes')
  expect([commandOutputBlocks(call, 'ok'), commandOutputBlocks(call, { notes: [] })]).toEqual([null, null])
  expect(commandOutputBlocks(call, '{"stdout": "ok"}')).toEqual([code('ok')])
})

test('a printed report is shown by its parts, also with line numbers', () => {
  const report = ['```json', '{', '"summary": "Two lists merged",', '"guests": 64}', '```']
  const structured = { kind: 'structured', value: structuredValue({ summary: 'Two lists merged', guests: 64 }) }
  // The second form puts '1| ', '2| ' and so on before each line, fence included, and must give
  // the same tree.
  for (const stdout of [report.join('\n'), report.map((line, index) => `${index + 1}| ${line}`).join('\n')]) {
    expect(commandOutputBlocks(aCall('read_terminal'), { stdout, stderr: 'late' })).toEqual([structured, code('late')])
  }
  // JSON without a fence stays code, exactly as it was printed.
  expect(commandOutputBlocks(aCall('read_terminal'), { stdout: '{"guests": 64}' })).toEqual([code('{"guests": 64}')])
})

test('values become trees of a bearable size', () => {
  const scalar = (value: string, valueType: string) => ({ kind: 'scalar', value, valueType })
  // Null becomes an empty scalar, underscores in labels become spaces, and texts are trimmed.
  expect(structuredValue({ last_invited: null, is_open: true, names: [' a '] })).toEqual({
    kind: 'record',
    rows: [
      { key: 'last_invited', label: 'last invited', value: scalar('', 'empty') },
      { key: 'is_open', label: 'is open', value: scalar('true', 'boolean') },
      { key: 'names', label: 'names', value: { kind: 'array', items: [scalar('a', 'string')] } },
    ],
  })
  // 41 elements are cut to 40 and 61 members to 60, with the remainder reported as omitted.
  expect(structuredValue(Array(41).fill(1))).toMatchObject({ items: { length: 40 }, omittedCount: 1 })
  expect(structuredValue(Object.fromEntries(Array(61).fill(1).entries()))).toMatchObject({
    rows: { length: 60 },
    omittedCount: 1,
  })

  // A walk that followed all 100,000 levels by recursion would exhaust the stack, so this passes
  // only if the depth is limited.
  const deep: unknown = JSON.parse('['.repeat(100_000) + ']'.repeat(100_000))
  expect(JSON.stringify(structuredValue(deep)).length).toBeLessThan(2000)
  // No single list here exceeds 40, yet together they hold 64,000 texts. Only a limit on the whole
  // tree can stop this one, as the limit for each list is never passed.
  const wide = Array(40).fill(Array(40).fill(Array(40).fill('a')))
  expect(JSON.stringify(structuredValue(wide)).match(/"kind"/g)).toHaveLength(2001)
})
