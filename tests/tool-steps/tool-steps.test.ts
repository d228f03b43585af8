// @vitest-environment happy-dom
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { wordSystemFailure } from '../../platform/agent-device/src/loop/system-failure.ts'
import { createWorkplace } from '../../platform/agent-device/src/tools/tools.fixture.ts'
import type { JsonValue, TimelineToolCall } from '../../renderer/conversation/domain/snapshot.ts'
import { setInterfaceLocale } from '../../renderer/shell/text/i18n.ts'
import { toToolCallView } from '../../renderer/workbench-surfaces/tool-results/call-view.ts'
import { toolCallDetailText } from '../../renderer/workbench-surfaces/tool-results/detail.ts'
import { toolCallLabel } from '../../renderer/workbench-surfaces/tool-results/labels.ts'
import { hasToolPresentation, toolWireName } from '../../renderer/workbench-surfaces/tool-results/presentations.ts'
import { buildToolResultBlocks } from '../../renderer/workbench-surfaces/tool-results/result-blocks.ts'
import { buildToolResultSurfaceItem } from '../../renderer/workbench-surfaces/tool-results/surface-item.ts'
import { toolPreviewTarget } from '../../renderer/workbench-surfaces/tool-results/targets.ts'
import type { ToolCallView } from '../../renderer/workbench-surfaces/tool-results/types/calls.ts'

/**
 * One folder serves all the tests below, and they build on each other in the order they stand in.
 */
const work = createWorkplace()
beforeAll(async () => {
  mkdirSync(path.join(work.folder, 'house'))
  writeFileSync(path.join(work.folder, 'house/roof.md'), 'The roof\nis old.\n')
  await setInterfaceLocale('en-US')
})
afterAll(() => work.remove())

/** The call as a conversation knows it once the device has answered. */
async function callOf(name: string, args: Record<string, JsonValue>): Promise<ToolCallView> {
  // The name stays as the conversation writes it, with its version. Only the device is asked by
  // the wire name.
  const call = { name, toolCallId: 'call', arguments: args }
  const entry = (status: 'completed' | 'failed', tool: TimelineToolCall) =>
    toToolCallView({ id: 'step', occurredAt: 1, status, tool })
  try {
    const result = (await work.use(toolWireName({ name }), args)) as JsonValue
    return entry('completed', { ...call, result })
  } catch (error) {
    // A system failure gets its own wording where there is one, and any other error keeps its
    // message. The text goes into both the result and the detail, so the label and the blocks can
    // each find it.
    const message = wordSystemFailure(error as Error) ?? (error as Error).message
    return entry('failed', { ...call, result: { error: message }, detail: message, error: true })
  }
}

// The order of the rows matters. wall.md is read before it exists, which makes that a failed step,
// and the folder is listed while house is the only thing in it. The row that writes wall.md has to
// stay behind both, or the list would count 2 items. After the arguments come the whole line that
// the step shows and a part of the text that it opens.
test.each<[string, Record<string, JsonValue>, string, string]>([
  ['device.workspace.file.read@3', { path: 'house/roof.md' }, 'Read file: house/roof.md · L1–2', 'The roof\nis old.'],
  ['device.workspace.file.read@3', { path: 'wall.md' }, 'Read file: wall.md', 'wall.md'],
  ['device.workspace.file.list@2', {}, 'View folder: 1 item', 'house'],
  ['device.workspace.file.find@2', { glob: '*.md' }, 'Search files: *.md · 1 item', 'house/roof.md'],
  [
    'device.workspace.file.search@2',
    { pattern: 'old' },
    'Search files: old · 1 match',
    'house/roof.md · L2 · 2  is old.',
  ],
  ['device.workspace.file.search@2', { pattern: 'new' }, 'Search files: new · 0 matches', 'No search results found'],
  ['device.workspace.file.write@2', { path: 'wall.md', content: 'White' }, 'Write file: wall.md', 'wall.md'],
  [
    'device.terminal.exec@2',
    { command: 'echo new; echo old >&2; exit 3', description: '' },
    'Run command: echo new; echo old >&2; exit 3',
    'Exit code: 3\n$ echo new; echo old >&2; exit 3\nnew\nold',
  ],
])('a step of %s with %j reads “%s”', async (name, args, line, text) => {
  const call = await callOf(name, args)
  expect(`${toolCallLabel(call)}: ${toolCallDetailText(call)}`).toBe(line)
  // Without a surface item the text is undefined, and the expectation fails too.
  expect(buildToolResultSurfaceItem(call)?.text).toContain(text)
})

test.each<[string, Record<string, JsonValue>, string]>([
  ['device.workspace.file.read@3', { path: 'cellar.md' }, '找不到文件或文件夹：'],
  ['device.workspace.file.read@3', { path: '../wall.md' }, ' 不在工作区内'],
  ['device.workspace.file.read@3', { path: 'house/roof.md', line_start: 9 }, 'house/roof.md 只有 2 行'],
  [
    'device.workspace.file.edit@3',
    { path: 'house/roof.md', old_text: 'red', new_text: 'new' },
    '文件中没有这段内容。请重新读取文件。',
  ],
  ['device.workspace.file.search@2', { pattern: '(' }, '正则表达式无效：'],
])('why a step of %s with %j has failed stands there in Chinese', async (name, args, reason) => {
  // Set before the call is made, because the reason may be worded while the error is caught, and
  // kept until the blocks have been read.
  await setInterfaceLocale('zh-CN')
  try {
    const call = await callOf(name, args)
    expect(call.executionStatus).toBe('failed')
    // Builds the blocks anew at each try, so words that come a little later are found as well.
    // Searching them as JSON works in any kind of block, as long as the reason holds nothing that
    // JSON escapes, such as quotes or line breaks.
    await expect.poll(() => JSON.stringify(buildToolResultBlocks(call)?.blocks)).toContain(reason)
  } finally {
    // Also after a failure, or the tests that follow would read Chinese where they expect English.
    await setInterfaceLocale('en-US')
  }
})

test('an edit can be opened as a change', async () => {
  // This changes roof.md for good, so whatever needs the word “old” has to come earlier.
  const call = await callOf('device.workspace.file.edit@3', { path: 'house/roof.md', old_text: 'old', new_text: 'new' })
  // The change shows whole lines, though only one word was replaced.
  expect(buildToolResultSurfaceItem(call)?.text).toContain('-is old.\n+is new.')
  expect(toolPreviewTarget(call)).toMatchObject({ kind: 'diff', resourceId: 'step', path: 'house/roof.md' })
})

test('every tool of our own device is known as ours', () => {
  const sources = globSync(path.join(import.meta.dirname, '../../platform/agent-device/src/**/*.ts'))
  // The keys are read from the source text: a lower-case name with a version, in single quotes
  // after “key: ”. Written any other way, a key goes by unnoticed. Tests and fixtures are left
  // out, since their tools needn't be real.
  const keys = sources
    .filter((file) => !/\.(test|fixture)\.ts$/.test(file))
    .flatMap((file) => [...readFileSync(file, 'utf8').matchAll(/\bkey: '([a-z_.-]+@\d+)'/g)].map(([, key]) => key!))
  // If the folder moved or the pattern matched nothing, the list would be empty and the next line
  // would pass without having looked at anything.
  expect(keys).toContain('device.workspace.file.read@3')
  // Comparing with an empty list names the unknown keys when it fails.
  expect(keys.filter((key) => !hasToolPresentation(key))).toEqual([])
})

test('what a member lends shows whose it is, and opens nothing on this computer', () => {
  const lent = { path: 'Plan.md', kind: 'file', lent_by: 'Iris' }
  const result = { path: '', entries: [lent], result_truncated: false }
  // Built by hand, because this answer comes from a project and not from the workplace above.
  const call = toToolCallView({
    id: 'step',
    occurredAt: 1,
    status: 'completed',
    tool: { name: 'project.lent.list@1', result },
  })
  expect(`${toolCallLabel(call)}: ${toolCallDetailText(call)}`).toBe('View shared device files: 1 item')
  const items = [{ key: 'Plan.md:0:0', title: 'Plan.md', subtitle: 'Iris' }]
  // The blocks are compared as a whole, so an entry that got a target to open would no longer be
  // equal.
  expect(buildToolResultBlocks(call)?.blocks).toEqual([{ kind: 'entryList', titleKey: 'entries', count: 1, items }])
})
