/*
 * Checks the names shown for tools, toolsets, skills and events, from the raw name to the text in
 * the interface language. Some tests go through the describing functions, while another walks the
 * tables themselves to find missing texts and names used twice. The tools of plug-ins are tested
 * here too, since their names come by way of the server's name.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { hasText } from '../../../shell/text/translate.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { builtinPluginDefinitions } from '../plug-ins/builtin-plugins.ts'
import { figmaPlugin } from '../plug-ins/figma.ts'
import { findPluginMcpTool, toolsOfPlugin } from '../plug-ins/plugin-tools.ts'
import { skillLabelEntries } from './skill-labels.ts'
import { streamEventLabelEntries } from './stream-event-labels.ts'
import { describeStreamEvent, describeToolName, hasCatalogedTool, resolveToolCatalogLabel } from './tool-labels.ts'
import { toolLabelEntries } from './tool-label-table.ts'
import { normalizeCatalogToolKey, parseNamespacedToolName } from './tool-names.ts'
import { toolsetLabelEntries } from './toolset-labels.ts'

// The labels expected below are Chinese, so the language has to be set before any test runs.
beforeAll(() => setInterfaceLocale('zh-CN'))

// The last three rows have no entry: a readable form of the name stands in, or a general word
// where the name is empty.
test.each([
  ['agenda_list', '查看日程与待办', 'calendar', 'emerald'],
  ['personal.sources.search@1', '搜索资料来源', 'search', 'emerald'],
  ['data.python.run@1', '运行 Python', 'code', 'slate'],
  ['device.workspace.file.edit@3', '编辑文件', 'file-edit', 'slate'],
  ['rovo_search_tool', '网络搜索', 'search', 'blue'],
  ['experience__search__v1', '经验检索', 'memory', 'emerald'],
  ['home_scheduler', '定时任务', 'calendar', 'emerald'],
  ['turl_up', 'Turl up', 'tool', 'slate'],
  ['constructor', 'Constructor', 'tool', 'slate'],
  ['', '工具', 'tool', 'slate'],
])('the tool %j is called %s', (name, label, iconKind, tone) => {
  expect(describeToolName(name)).toMatchObject({ label, iconKind, tone })
})

test('every row has its texts, and no name stands in two rows of a table', () => {
  const tables = {
    tools: toolLabelEntries,
    toolsets: toolsetLabelEntries,
    skills: skillLabelEntries,
    events: streamEventLabelEntries,
  }
  for (const [group, entries] of Object.entries(tables)) {
    // Repeats within a row are allowed, as a tool without a wire name has its key several times.
    // Taking them out leaves only clashes between rows to be counted.
    const rows = entries.map(({ keys }) => [...new Set(keys.map(normalizeCatalogToolKey))])
    // Only the first name is looked up, since the texts of a row stand under that one.
    const silent = rows.filter(([name]) => !hasText(`desktop.toolNames.${group as 'tools'}`, [name!, 'label']))
    expect(silent).toEqual([])
    expect(new Set(rows.flat()).size).toBe(rows.flat().length)
  }
})

test('a description of its own counts for skills and unknown tools, not for ours', () => {
  const description = 'A browser for papers'
  expect(resolveToolCatalogLabel({ kind: 'tool', name: 'agenda_list', description }).description).toBe('查看日程与待办')
  expect(resolveToolCatalogLabel({ kind: 'toolset', name: 'web', description }).description).toBe(
    '搜索网络并读取网页内容',
  )
  // No row is called "helper", so the label comes from "arxiv" in the display name, while key and
  // description stay the skill's own.
  const skill = { kind: 'skill', name: 'helper', displayName: 'Arxiv helper', description } as const
  expect(resolveToolCatalogLabel(skill)).toMatchObject({ key: 'helper', label: 'arXiv 论文检索', description })
  expect(resolveToolCatalogLabel({ ...skill, displayName: '' })).toMatchObject({ label: 'Helper', iconKind: 'plugin' })
})

describe('tools from elsewhere', () => {
  test('carry their origin in their name', () => {
    expect(parseNamespacedToolName(' MCP__Figma__get_metadata')).toEqual({
      namespace: 'mcp',
      provider: 'Figma',
      tool: 'get_metadata',
    })
    // Only the first separator after the provider divides; later ones belong to the tool's name.
    expect(parseNamespacedToolName('mcp__a__b__c')).toMatchObject({ provider: 'a', tool: 'b__c' })
    expect(['plugin__x__ ', 'mcp__a', null].map(parseNamespacedToolName)).toEqual([undefined, undefined, undefined])
    expect(describeToolName('plugin__acme__sync_all')).toMatchObject({
      label: 'Sync all',
      description: 'Plugin · Acme',
      iconKind: 'external',
      tone: 'cyan',
    })
    // The same tool name counts as ours only when it comes without an origin.
    expect([hasCatalogedTool('mcp__acme__read_file'), hasCatalogedTool('read_file')]).toEqual([false, true])
  })

  test('belong to the plug-in that has their server', () => {
    // Spaces and capitals in the names of server and tool make no difference.
    expect(findPluginMcpTool('Quillstead Figma Canvas Writer', 'Get_Metadata')).toMatchObject({
      pluginId: 'figma',
      connectionId: 'canvas_writer',
      displayName: '读取 Figma 元数据',
    })
    const ownTool = { name: 'other', displayName: 'Other', description: 'Not in the first plug-in' }
    const namesake = { ...figmaPlugin, id: 'other', toolPresentations: [ownTool] }
    expect(findPluginMcpTool('quillstead_figma', 'other', [namesake])).toMatchObject({ displayName: 'Other' })
    // The first plug-in that has the server decides. It lacks this tool, and the search doesn't go
    // on to the namesake, which has it.
    expect(findPluginMcpTool('quillstead_figma', 'other', [figmaPlugin, namesake])).toBeUndefined()
    expect(findPluginMcpTool('other', 'get_metadata')).toBeUndefined()
    expect(describeToolName('mcp__quillstead_figma_desktop__get_metadata')).toMatchObject({
      label: '读取 Figma 元数据',
      iconKind: 'plugin',
    })
  })

  test('of built-in plug-ins have their names in every language', async () => {
    const tools = builtinPluginDefinitions.flatMap(({ id }) => toolsOfPlugin(id))
    expect(tools).toEqual(builtinPluginDefinitions.flatMap(({ toolPresentations }) => toolPresentations))
    await setInterfaceLocale('en-US')
    const inEnglish = builtinPluginDefinitions.flatMap(({ id }) => toolsOfPlugin(id))
    // Set back before the check, so that a failure there can't leave English to the tests that
    // follow.
    await setInterfaceLocale('zh-CN')
    // Any Han character left in the English texts gives away a tool without a translation.
    expect(
      inEnglish.filter(({ displayName, description }) => /\p{Script=Han}/u.test(displayName + description)),
    ).toEqual([])
  })
})

test('events are found by either form of their kind', () => {
  expect(describeStreamEvent('subagent.spawn_requested')).toMatchObject({ label: '协作员工派发', iconKind: 'workflow' })
  expect(describeStreamEvent('subagent_spawn')).toMatchObject({ label: '协作员工派发' })
  expect(describeStreamEvent('odd')).toBeUndefined()
})
