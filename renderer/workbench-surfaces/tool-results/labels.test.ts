/*
 * Checks the words in which a tool call is told to the user: label, detail, the summary of several
 * reads, the template a tool falls under and the model of the execution panel. Each call is made
 * by `aCall` from a name and the few fields that matter to the case. The expected texts are
 * English, so the locale is set once before the first test, and a changed translation breaks these
 * tests as surely as changed logic.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { toolCallDetailText } from './detail.ts'
import { buildToolExecutionPanelModel, toolCopyText, toolPrimaryUrl } from './execution-panel.ts'
import { fileReadSequenceSummary, memoryToolLabel, toolCallLabel } from './labels.ts'
import { templateForToolName, toolTemplateId } from './templates.ts'
import { aCall } from './tool-call.fixture.ts'
import type { ToolCallView } from './types/calls.ts'

beforeAll(() => setInterfaceLocale('en-US'))

/** Calls as our own device makes them. */
test.each<[string, Partial<ToolCallView>, string, string]>([
  ['device.workspace.file.read@3', { arguments: { path: 'a/b.md' } }, 'Read file', 'a/b.md'],
  ['device.workspace.file.edit@3', { arguments: { path: 'a/b.md' } }, 'Edit file', 'a/b.md'],
  ['device.workspace.file.search@2', { arguments: { pattern: 'roof' } }, 'Search files', 'roof'],
  ['device.terminal.exec@2', { arguments: { command: '$  ls\n  -l' } }, 'Run command', 'ls -l'],
  ['web.fetch@1', { arguments: { url: 'https://a.test' } }, 'Read page', 'a.test'],
  ['plan.update@2', { arguments: { steps: [] } }, 'Update plan', ''],
  ['memory', { arguments: { action: 'list' } }, 'Search memory', 'List'],
  ['session_search', { detail: 'Recall : “the roof”' }, 'Search memory', 'the roof'],
  ['web_search', { arguments: { query: 'list' } }, 'Search', 'list'],
])('%s with %j is called “%s” and says “%s”', (name, fields, label, detail) => {
  // Label and detail are compared as one pair, so a failure shows both. The detail is tidied: `$
  // ls\n  -l` loses its prompt and its extra white space and becomes `ls -l`, and an address is
  // cut to its host.
  expect([toolCallLabel(aCall(name, fields)), toolCallDetailText(aCall(name, fields))]).toEqual([label, detail])
})

// The rows reach the steps of the guess one by one: a stated action, the wording of the answer, a
// search field, a content field, a list in the answer, and nothing to go by. "Entry  added" has
// two spaces, which the pattern has to bear, and the empty `memories` list still counts as a
// search.
test.each<[Partial<ToolCallView>, string]>([
  [{ arguments: { action: 'remember' } }, 'Remember'],
  [{ result: { data: { message: 'Entry  added' } } }, 'Remember'],
  [{ arguments: { query: 'roof' } }, 'Search memory'],
  [{ arguments: { content: 'the roof is old' } }, 'Remember'],
  [{ result: { memories: [] } }, 'Search memory'],
  [{}, 'Memory'],
])('the memory tool with %j does “%s”', (fields, label) => {
  expect(memoryToolLabel(aCall('memory', fields))).toBe(label)
})

test('reads in a row are told by their files', () => {
  const read = (path: string) => aCall('device.workspace.file.read@3', { arguments: { path } })
  // Both reads name one path, so the file is told once and the calls are counted as its parts.
  expect(fileReadSequenceSummary([read('a/b.md'), read('a/b.md')])).toBe('a/b.md · 2 parts')
  // Three paths make three files, but two names at most are written out, each cut to its last
  // segment; the ellipsis stands for `d.md`.
  expect(fileReadSequenceSummary(['a/b.md', 'c.md', 'd.md'].map(read))).toBe('3 files · b.md, c.md…')
  // One call of another kind is enough to give up the summary.
  expect(fileReadSequenceSummary([read('a'), aCall('write_file')])).toBeUndefined()
  expect(fileReadSequenceSummary([read('a')])).toBeUndefined()
})

test('tools that we know least of find a family too', () => {
  // Names and templates stand in the same order. `mcp__a__search` gets T13 in spite of the
  // "search" in it, the same as `odd`, which hints at nothing.
  const names = ['browser_click', 'screen_vision_scan', 'fetch_it', 'my_todo', 'odd', 'mcp__a__search']
  expect(names.map(templateForToolName)).toEqual(['T05', 'T06', 'T04', 'T09', 'T13', 'T13'])
  // The last case has a name that says nothing, so the second argument decides: `plan_get` leads
  // to T09.
  expect([toolTemplateId('mcp__a__search'), toolTemplateId('read_file'), toolTemplateId('x', 'plan_get')]).toEqual([
    'T13',
    'T02',
    'T09',
  ])
})

test('a result says where its tool comes from, and which page it is about', () => {
  const result = { data: { link: 'HTTPS://a.test/b' } }
  // The address in the arguments is no web page and has to be passed over for the link in the
  // result, which is kept as written, capitals included.
  const call = aCall('mcp__Figma__get_metadata', { arguments: { url: 'javascript:alert(1)' }, result })
  expect(buildToolExecutionPanelModel(call)).toEqual({
    template: { id: 'T13', label: 'Tools from elsewhere', resultLabel: 'Result' },
    toolLabel: 'Get metadata',
    iconKind: 'external',
    status: 'complete',
    statusLabel: 'Done',
    sourceLabel: 'MCP · Figma',
    primaryUrl: 'HTTPS://a.test/b',
    copyText: JSON.stringify(result, null, 2),
    external: true,
  })
  const edit = aCall('device.workspace.file.edit@3', { error: true })
  // A set `error` is enough for the status "failed", without any `executionStatus`. A tool of the
  // device has an empty source.
  expect(buildToolExecutionPanelModel(edit)).toMatchObject({ status: 'failed', sourceLabel: '', external: false })
  // A tool that is not known and names no server gets the label of its template as its source.
  expect(buildToolExecutionPanelModel(aCall('own_thing')).sourceLabel).toBe('Tools from elsewhere')
  // Without an address the answer is an empty string, not undefined. Copied text loses its
  // terminal escape codes and the spaces around it.
  expect([toolPrimaryUrl(aCall('a')), toolCopyText(aCall('a', { resultText: ' \u001B[1mb ' }))]).toEqual(['', 'b'])
})
