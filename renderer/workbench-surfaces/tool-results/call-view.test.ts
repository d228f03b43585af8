/*
 * Checks how a timeline entry becomes the view of a tool call, and how a tool's name leads to its
 * presentation. The entries come from one helper that fills in a finished read_file call, so a
 * case states just what differs. The first tests go through toToolCallView and compare the view;
 * the later ones ask the presentation table, both directly and through its lookups.
 */
import { expect, test } from 'vitest'
import { isCompletedToolCall, type ToolEntry, toToolCallView } from './call-view.ts'
import { hasToolPresentation, resolveToolPresentation, TOOL_PRESENTATIONS, toolWireName } from './presentations.ts'

/**
 * The tool is merged apart from the rest, so a case that gives only a result keeps the name
 * read_file.
 */
function anEntry({ tool, ...entry }: Partial<ToolEntry> = {}): ToolEntry {
  return { id: 'row', occurredAt: 1, status: 'completed', ...entry, tool: { name: 'read_file', ...tool } }
}

// The columns are entry, phase, executionStatus and error. Phase follows the row's status alone,
// while a runtimeStatus goes before it in executionStatus and silences the error: a failed row
// that is awaiting gives complete, awaiting, false. Exit code 2 sets the error but leaves
// executionStatus at complete.
test.each<[Partial<ToolEntry>, string, string, boolean]>([
  [{ status: 'pending', tool: { name: 'a', runtimeStatus: 'reconciling' } }, 'running', 'running', false],
  [{ status: 'streaming', runRecovery: { action: 'retry_dependency' } }, 'running', 'paused', false],
  [{ status: 'failed', tool: { name: 'a', runtimeStatus: 'awaiting', error: true } }, 'complete', 'awaiting', false],
  [{ status: 'failed' }, 'complete', 'failed', true],
  [{ status: 'cancelled' }, 'complete', 'canceled', false],
  [{ status: 'partial', tool: { name: 'a', error: true } }, 'complete', 'complete', true],
  [{ tool: { name: 'device.terminal.exec@2', result: { exit_code: 2 } } }, 'complete', 'complete', true],
  [{ tool: { name: 'device.terminal.exec@2', result: { exit_code: 0 } } }, 'complete', 'complete', false],
])('%j is %s and %s', (entry, phase, executionStatus, error) => {
  const view = toToolCallView(anEntry(entry))
  expect(view).toMatchObject({ phase, executionStatus, error })
  // A call that failed or was canceled counts as completed too, and the error flag plays no part.
  expect(isCompletedToolCall(view)).toBe(['complete', 'failed', 'canceled'].includes(executionStatus))
})

test('only tools that change files show the change in their result', () => {
  const result = { path: 'a.md', diff: '@@ -1 +1 @@\n-a\n+b' }
  // The extra parts are spread last, so a case can replace the result, for instance by its JSON
  // text.
  const changeOf = (name: string, more: object = {}) => {
    return toToolCallView(anEntry({ tool: { name, result, ...more } })).inlineDiff
  }
  expect(changeOf('device.workspace.file.edit@3')).toBe(result.diff)
  expect(changeOf('device.workspace.file.edit@3', { result: JSON.stringify(result) })).toBe(result.diff)
  expect(changeOf('device.workspace.file.write@2')).toBe(result.diff)
  // The name is unknown here, so the alias alone leads to a tool that edits files.
  expect(changeOf('anything', { presentationAlias: 'edit_file' })).toBe(result.diff)
  // A change on the tool itself goes before the one in its result.
  expect(changeOf('device.workspace.file.edit@3', { inlineDiff: '+c' })).toBe('+c')
  expect(changeOf('device.workspace.file.read@3')).toBeUndefined()
  // A null result stays in the view as null.
  expect(toToolCallView(anEntry({ tool: { name: 'a', result: null } }))).toHaveProperty('result', null)
})

test('tools are known by key and by name, and by nothing else', () => {
  const read = resolveToolPresentation('device.workspace.file.read@3')
  expect(read).toEqual({
    canonicalKey: 'device.workspace.file.read@3',
    wireName: 'read_file',
    templateId: 'T02',
    timelineMode: 'surface',
    surfaceKind: 'files',
    previewKind: 'file',
  })
  // The same object is expected, not an equal copy, so key and name must lead to one entry.
  expect(resolveToolPresentation('read_file')).toBe(read)
  expect(resolveToolPresentation('other', 'web_search')?.canonicalKey).toBe('web.search@2')
  expect(toolWireName({ name: 'device.workspace.file.read@3' })).toBe('read_file')
  expect(toolWireName({ name: 'mcp__a__b' })).toBe('mcp__a__b')
  expect(hasToolPresentation('experience.inspect@1')).toBe(true)
  // An inherited member such as constructor must not pass for a tool, nor a version that isn't
  // listed, nor a key rewritten with an underscore.
  for (const name of ['', 'constructor', 'device.workspace.file.read@9', 'experience_inspect']) {
    expect(hasToolPresentation(name)).toBe(false)
  }
  // The set drops duplicates, so a key listed twice would leave the number short. It has to change
  // when a tool is added or removed.
  expect(new Set(TOOL_PRESENTATIONS.map((entry) => entry.canonicalKey)).size).toBe(215)
  const asking = TOOL_PRESENTATIONS.filter((entry) => entry.timelineMode === 'attention')
  expect(asking.map((entry) => entry.wireName)).toEqual([
    'interaction_question',
    'capability_request',
    'interaction_request',
  ])
})

test('versions that share a name are presented alike', () => {
  // The key is left out of the comparison because versions with one name differ in it, and the
  // lookup by name gives just one of them.
  for (const { canonicalKey: _, ...entry } of TOOL_PRESENTATIONS) {
    if (entry.wireName) expect(resolveToolPresentation(entry.wireName)).toMatchObject(entry)
  }
})
