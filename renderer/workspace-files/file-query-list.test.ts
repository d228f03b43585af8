/*
 * Mounts the list component over a scripted file port and checks what it draws: the text for an
 * empty list, folders opened in place, old rows during a reload, failures, and rows supplied by
 * the caller. `mountList` joins port, query context and component, so a click or an invalidation
 * passes through the query layer before the rows are compared. Tests steer later answers by
 * changing `script.files`, `script.failure` or the port's `listFiles`.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { setInterfaceLocale } from '../shell/text/i18n.ts'
import { createFileQueryContext, fileQueryContextKey } from './file-query-context.ts'
import { CONVERSATION, outputFile, projectFile, scriptFilePort, WORKSPACE } from './file-port.fixture.ts'
import FileQueryList from './FileQueryList.vue'

// The expected texts are Chinese, so the language is fixed before anything is mounted.
beforeAll(() => setInterfaceLocale('zh-CN'))

const project = { workspaceId: WORKSPACE.runtimeScopeId, scope: 'project', active: true } as const

/**
 * The identity is set before mounting, and the flush lets the first read finish, so a test starts
 * from a settled list. `row` takes the first row whose text starts with the name, which matters
 * where a name occurs twice. For a name that isn't drawn, `press` throws.
 */
async function mountList(files: FileEntry[], props: object = project, slots = {}) {
  const script = scriptFilePort(files)
  const context = createFileQueryContext(script.port)
  context.reset('mara')
  const list = mount(FileQueryList, {
    props: { ...project, ...props },
    slots,
    global: { provide: { [fileQueryContextKey as symbol]: context } },
  })
  await flushPromises()
  const row = (name: string) => list.findAll('[data-row-button]').find((button) => button.text().startsWith(name))!
  const press = async (name: string) => {
    await row(name).trigger('click')
    await flushPromises()
  }
  const names = () => list.findAll('[data-row-button]').map((button) => button.text())
  return { script, context, list, row, press, names }
}

test.each([
  ['without a place', { workspaceId: undefined }, '当前文件范围尚未就绪'],
  ['while it may not ask', { active: false }, '当前文件范围尚未就绪'],
  ['of a folder without files', { parent: projectFile('docs/').file_ref, depth: 1 }, '此文件夹为空'],
  ['of a search without hits', { search: 'roof' }, '没有找到匹配文件'],
  ['of a conversation without files', { conversationId: CONVERSATION, scope: 'conversation' }, '暂无文件'],
])('a list %s says why it is empty', async (_case, props, text) => {
  const { list } = await mountList([projectFile('docs/')], props)
  expect(list.text()).toBe(text)
})

test('folders open in place, with all that they hold', async () => {
  const files = ['docs/', 'docs/a.txt', 'docs/deep/', 'docs/deep/b.txt'].map((path) => projectFile(path))
  const { list, press, names, script } = await mountList(files, { search: 'docs' })
  await press('docs')
  await press('deep')
  expect(names()).toEqual(['docs', 'a.txt', 'deep', 'b.txt'])
  // The search goes with the top list alone. Both folders are read without it, so `a.txt` shows
  // although its name lacks the searched word.
  expect(script.queries.map(({ name_query }) => name_query)).toEqual(['docs', undefined, undefined])
  await press('b.txt')
  // Exactly one event: the presses on the two folders before it emitted none.
  expect(list.emitted('open')).toEqual([[files[3]]])
  await press('docs')
  expect(names()).toEqual(['docs'])
})

test('folders that hold one another end somewhere', async () => {
  const { script, press, names } = await mountList([projectFile('a/'), projectFile('b/')])
  const page = { next_cursor: null, revision: 'r', coverage: 'project_children' } as const
  // Replaced after mounting, so the top list keeps `a` and `b`, while a folder read from now on
  // makes `a` hold `b` and `b` hold `a`. The quotes in `"a"` keep the letter from matching inside
  // longer strings.
  vi.spyOn(script.port, 'listFiles').mockImplementation(async (_target, { parent }) => {
    const isInA = JSON.stringify(parent?.source).includes('"a"')
    return { ...page, entries: [isInA ? projectFile('b/') : projectFile('a/')] }
  })
  await press('a')
  await press('b')
  // Two chains of three rows: `a`, `b`, `a` and then `b`, `a`, `b`. Each ends where a folder turns
  // up again beneath itself.
  expect(names()).toEqual(['a', 'b', 'a', 'b', 'a', 'b'])
})

test('only so many folders open', async () => {
  const folders = Array.from({ length: 101 }, (_, index) => projectFile(`f${index}/`))
  const revealSources = folders.map(({ file_ref }) => JSON.stringify(file_ref.source))
  const { context, press } = await mountList(folders, { revealSources })
  const expanded = context.expanded(JSON.stringify(['', WORKSPACE.runtimeScopeId, 'project']))
  // All 101 folders were to be revealed, but the set stops at 100. Pressing `f0` then closes it,
  // which shows that the first folder was among those opened.
  expect(expanded.size).toBe(100)
  await press('f0')
  expect(expanded.size).toBe(99)
})

test('a folder that has changed shows its old files until it has been read again', async () => {
  const { script, context, press, names } = await mountList([projectFile('docs/'), projectFile('docs/a.txt')])
  await press('docs')
  script.files = [projectFile('docs/', { revision: 'r2' }), projectFile('docs/b.txt')]
  const { listFiles } = script.port
  const answer = Promise.withResolvers<void>()
  // Holds back the contents of folders but not the top list, so the new `docs` arrives before its
  // files do. The original `listFiles` was taken beforehand, or this would call itself.
  vi.spyOn(script.port, 'listFiles').mockImplementation(async (target, query, options) => {
    if (query.parent) await answer.promise
    return listFiles(target, query, options)
  })
  context.invalidate(() => true)
  // Not awaited, since it may not settle before `answer` does.
  void context.ensureFresh()
  await flushPromises()
  // A folder's revision is part of its query key, so `docs` at `r2` is a new query that starts
  // without entries. The old rows have to bridge that gap.
  expect(names()).toEqual(['docs', 'a.txt'])
  answer.resolve()
  await flushPromises()
  expect(names()).toEqual(['docs', 'b.txt'])
})

test('an outage is told calmly, a fault aloud, and both can be tried again', async () => {
  const { script, context, list, names } = await mountList([outputFile('a')], {
    conversationId: CONVERSATION,
    scope: 'conversation',
  })
  script.failure = Object.assign(new Error('down'), { status: 503 })
  // A list that was just read counts as up to date, so without this `ensureFresh` would have
  // nothing to do.
  context.invalidate(() => true)
  await context.ensureFresh()
  expect(list.get('[role=status]').text()).toBe('文件列表暂时无法更新，连接恢复后会自动同步。')
  expect(names()).toEqual(['a'])

  // An error without a status is no outage: its own message is shown, as an alert.
  script.failure = new Error('列表损坏')
  await list.get('.file-query-list__failure button').trigger('click')
  await flushPromises()
  expect(list.get('[role=alert]').text()).toBe('列表损坏')
  script.failure = undefined
  await list.get('.file-query-list__failure button').trigger('click')
  await flushPromises()
  expect(list.find('.file-query-list__failure').exists()).toBe(false)
})

test('others may draw the rows, also in the folders, and open some from the start', async () => {
  const { list } = await mountList(
    [projectFile('docs/'), projectFile('docs/a.txt')],
    { revealSources: [JSON.stringify(projectFile('docs/').file_ref.source)] },
    { row: ({ entry, depth }: { entry: FileEntry; depth: number }) => h('b', `${depth} ${entry.name}`) },
  )
  // The nested row has depth 1, so the slot reaches into folders as well. No press was needed, as
  // `revealSources` had opened `docs`.
  expect(list.findAll('b').map((row) => row.text())).toEqual(['0 docs', '1 a.txt'])
})
