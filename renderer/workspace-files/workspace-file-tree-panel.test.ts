/*
 * Mounts the file panel with a scripted file port and, where needed, a scripted preview and
 * desktop bridge, and checks what the user sees. scriptPreview stands in for the viewer and keeps
 * the callbacks that the panel hands over; mountPanel builds the panel and answers helpers that
 * press buttons and use menus. Tests change the port, the bridge or the props, flush pending
 * promises and then read headings, tabs, toasts and bridge calls. What is open can outlive a
 * panel, so each test starts with a new Pinia.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { computed, defineComponent, h, ref } from 'vue'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { clientFeedback } from '../shell/feedback/client-feedback.ts'
import { setInterfaceLocale } from '../shell/text/i18n.ts'
import { CONVERSATION, outputFile, projectFile, scriptFilePort, WORKSPACE } from './file-port.fixture.ts'
import { previewArtifactFromQueryFile } from '../artifacts/reading/query-file-artifact.ts'
import { filePreviewKey, type FilePreview, type FollowedFile } from './file-preview.ts'
import { createFileQueryContext, fileQueryContextKey } from './file-query-context.ts'
import type { OutputArtifact } from './output-file-tree.ts'
import WorkspaceFileTreePanel from './WorkspaceFileTreePanel.vue'

// The assertions and the press helper look for the Chinese labels, so the language has to be fixed
// first.
beforeAll(() => setInterfaceLocale('zh-CN'))

const toasts: string[] = []
beforeEach(() => {
  setActivePinia(createPinia())
  toasts.length = 0
  clientFeedback.setAdapter({
    toast: ({ level, content }) => {
      toasts.push(`${level} ${String(content)}`)
      return () => {}
    },
    confirm: () => {},
    destroy: () => {},
  })
})
// Panels are attached to the document, where useMenu searches; one left behind would offer its
// rows to the next test.
enableAutoUnmount(afterEach)

/** A preview that shows the name of the file, and what the panel puts into its header. */
function scriptPreview() {
  const repository = {
    materialize: vi.fn(async () => '/copies/a.docx'),
    openInFileManager: vi.fn(async () => {}),
    download: vi.fn(async () => undefined),
  }
  const script = { repository, dispose: vi.fn(), followed: undefined as FollowedFile | undefined }
  const preview: FilePreview = {
    view: defineComponent({
      inheritAttrs: false,
      props: ['artifact', 'revisionKey'],
      emits: ['close', 'close-preview', 'updated'],
      // A click on the heading stands for the viewer's way back to the list, while data-revision
      // shows the revision key that the panel passes in.
      setup:
        (props, { slots, emit }) =>
        () => [
          h('h1', { 'data-revision': props.revisionKey, onClick: () => emit('close-preview') }, props.artifact.title),
          slots['preview-tabs']?.(),
          slots['header-actions']?.(),
        ],
    }),
    follow(options) {
      // Tests call onFileUpdated and onFileRemoved through this, as if the followed file had
      // changed outside the panel.
      script.followed = options
      const artifact = computed(() => {
        const file = options.node.value
        return file && previewArtifactFromQueryFile(outputFile(file.name), WORKSPACE.id)
      })
      return { artifact, repository: ref({}), loading: ref(false), error: ref(''), retry: () => {} }
    },
    moveText: async () => {},
    openArtifact: async (entry) => ({
      entry: previewArtifactFromQueryFile(entry, WORKSPACE.id),
      repository,
      dispose: script.dispose,
    }),
    canShow: ({ path }) => !path.endsWith('.zip'),
  }
  // The same object has to be answered, not a copy: follow sets script.followed later, and a copy
  // would keep undefined.
  return Object.assign(script, { preview })
}

async function mountPanel(files: FileEntry[], props: object = {}, preview?: FilePreview) {
  const script = scriptFilePort(files)
  const context = createFileQueryContext(script.port)
  context.reset('mara')
  const panel = mount(WorkspaceFileTreePanel, {
    props: { sessionId: CONVERSATION, workspace: WORKSPACE, ...props },
    attachTo: document.body,
    global: { provide: { [fileQueryContextKey as symbol]: context, [filePreviewKey as symbol]: preview } },
  })
  await flushPromises()
  const rows = () => panel.findAll('[data-row-button]').map((row) => row.text())
  const press = async (text: string) => {
    // A button matches by its whole text or its title; the first one in the panel wins, and
    // without a match the test throws.
    const found = panel.findAll('button').find((button) => [button.text(), button.attributes('title')].includes(text))
    await found!.trigger('click')
    await flushPromises()
  }
  const tabs = () => panel.findAll('.open-file-tabs [role=tab]').map((tab) => tab.text())
  /** Opens the menu of a file and answers its text, or chooses an action there. */
  const useMenu = async (file: string, action?: string) => {
    // Rows and menus are looked up in the document rather than in the panel, since a menu may be
    // rendered outside of it.
    const rows = [...document.querySelectorAll('.workspace-file-row')]
    const row = rows.find((element) => element.textContent.trim().startsWith(file))!
    row.querySelector<HTMLElement>('[aria-haspopup=menu]')!.click()
    await flushPromises()
    const menu = document.querySelector('[role=menu]')!
    // Read before an action is chosen, as that may close the menu. Without blanks the entries run
    // together, so 复制文件路径打开所在目录 is two of them.
    const text = menu.textContent.replaceAll(/\s/g, '')
    const items = [...menu.querySelectorAll<HTMLElement>('[role=menuitem]')]
    // Escape closes a menu that was only read, so that the next lookup of the menu role doesn't
    // find it again.
    if (action) items.find((item) => item.textContent?.includes(action))!.click()
    else document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    await flushPromises()
    return text
  }
  return { script, context, panel, rows, press, tabs, useMenu }
}

test('each conversation finds its tab and its search again, and none sees another’s open files', async () => {
  const { preview } = scriptPreview()
  const files = [outputFile('a'), projectFile('b'), projectFile('c')]
  const { panel, press, rows, tabs } = await mountPanel(files, {}, preview)
  await press('项目文件')
  await panel.get('input').setValue('b')
  await flushPromises()
  expect(rows()).toEqual(['b'])
  await press('b')
  expect([panel.get('h1').text(), tabs()]).toEqual(['b', ['b']])

  // The other conversation shows no preview and no rows, yet the first one gets back its project
  // tab and the search for b.
  await panel.setProps({ sessionId: '55555555-5555-4555-8555-555555555555' })
  await flushPromises()
  expect([panel.find('h1').exists(), rows()]).toEqual([false, []])
  await panel.setProps({ sessionId: CONVERSATION })
  await flushPromises()
  expect([panel.get('input').element.value, rows()]).toEqual(['b', ['b']])
  // Opening b gives the preview event and the switch away gives the second list; coming back to
  // the search adds none.
  expect(panel.emitted('view-mode-change')).toEqual([['list'], ['preview'], ['list']])
})

test('open files are tabs; a newer version takes the place of the old one, and one that is gone leaves', async () => {
  const script = scriptPreview()
  const { panel, press, tabs } = await mountPanel(
    ['a', 'b', 'c'].map((name) => outputFile(name)),
    {},
    script.preview,
  )
  // Each file is opened and then left by its heading, so the list is there for the next press. The
  // second a must not add a second tab.
  for (const name of ['a', 'b', 'c', 'a']) {
    await press(name)
    if (panel.find('h1').exists()) await panel.get('h1').trigger('click')
  }
  await press('b')
  expect([tabs(), panel.get('h1').text()]).toEqual([['a', 'b', 'c'], 'b'])

  // The new version arrives under another revision and name, and has to keep the middle place
  // among the tabs and stay in front.
  script.followed!.onFileUpdated(outputFile('b', { revision: 'r2', name: 'b, renamed' }))
  await flushPromises()
  expect([tabs(), panel.get('h1').text()]).toEqual([['a', 'b, renamed', 'c'], 'b, renamed'])
  await press('关闭 b, renamed')
  expect([tabs(), panel.get('h1').text()]).toEqual([['a', 'c'], 'a'])
  // The node is now a, the tab that came forward when b was closed. Once a is removed only c is
  // left, and closing it leads back to the list.
  script.followed!.onFileRemoved(script.followed!.node.value!)
  await flushPromises()
  await press('关闭 c')
  expect(panel.get('[data-file-panel-view]').attributes('data-file-panel-view')).toBe('list')
})

test('open files stay open while something else takes the place of the panel, until another panel shows', async () => {
  const { preview } = scriptPreview()
  const files = [outputFile('a'), outputFile('b')]
  const first = await mountPanel(files, {}, preview)
  await first.press('a')
  await first.panel.get('h1').trigger('click')
  await first.press('b')
  first.panel.unmount()

  // A second mount gets its own port and query context, so the tabs and the selected file must
  // come from state outside the component.
  const again = await mountPanel(files, {}, preview)
  expect([again.tabs(), again.panel.get('h1').text()]).toEqual([['a', 'b'], 'b'])
  again.panel.unmount()
  // A panel for another conversation ends this: afterwards even the first conversation starts
  // without a preview.
  const other = await mountPanel(files, { sessionId: '55555555-5555-4555-8555-555555555555' }, preview)
  expect(other.panel.find('h1').exists()).toBe(false)
  other.panel.unmount()
  expect((await mountPanel(files, {}, preview)).panel.find('h1').exists()).toBe(false)
})

test('an attachment of this conversation opens by its reference, and only of this one', async () => {
  const { preview } = scriptPreview()
  const { file_ref: fileRef } = outputFile('a')
  const foreign = { ...fileRef, conversation_id: '55555555-5555-4555-8555-555555555555' }
  const requestedFile = { fileRef: foreign, requestKey: '1' }
  const { panel, press, script } = await mountPanel([outputFile('a')], { requestedFile }, preview)
  expect(panel.text()).toContain('附件所属会话不一致')

  // While failure is set the port's reads fail. Clearing it and pressing 重试 has to open the file
  // without a new request key.
  script.failure = new Error('暂时读不了')
  await panel.setProps({ requestedFile: { fileRef, requestKey: '2' } })
  await flushPromises()
  expect(panel.text()).toContain('暂时读不了')
  script.failure = undefined
  await press('重试')
  expect(panel.get('h1').text()).toBe('a')
})

// Columns are the label, the path asked for, changes to the one known output, the node that the
// bridge finds and the expected heading. No node makes the bridge throw; no heading means that no
// preview opens. In the first row the path equals the output's source docs/a.md, so a.md opens
// although the bridge knows nothing.
test.each<[string, string, Partial<OutputArtifact>, object | undefined, string | undefined]>([
  ['an output', 'docs/a.md', {}, undefined, 'a.md'],
  ['a file of the workspace', 'b.md', {}, { name: 'b.md', kind: 'text', path: '/b.md' }, 'b.md'],
  ['a folder', 'docs', {}, undefined, undefined],
  ['a missing output', 'docs/a.md', { availability: 'missing' }, undefined, undefined],
  ['a file that can’t be shown', 'c.zip', {}, { name: 'c.zip', kind: 'file', path: '/c.zip' }, undefined],
  ['a file that nobody finds', 'd.md', {}, undefined, undefined],
])('%s that is asked for by its path opens if it can', async (_case, path, changes, node, shown) => {
  installDesktopBridge(({ command }) => {
    if (command !== 'workspace_get_file_node') return 'w1'
    if (!node) throw new Error('not found')
    return { node }
  })
  const output: OutputArtifact = {
    id: 'a',
    name: 'a.md',
    source: 'docs/a.md',
    backing: 'local',
    mediaType: 'text/markdown',
    availability: 'available',
    updatedAt: 1,
    sessionId: CONVERSATION,
    ...changes,
  }
  const props = { requestedFile: { path, requestKey: '1' }, outputArtifacts: [output] }
  const { panel } = await mountPanel([], props, scriptPreview().preview)
  expect(panel.find('h1').exists() ? panel.get('h1').text() : undefined).toBe(shown)
})

test('who asks for a file that is gone, or lies elsewhere, sees that in place of the one before', async () => {
  installDesktopBridge(({ command, payload }) => {
    if (command !== 'workspace_get_file_node') return 'w1'
    const { path } = payload as { path: string }
    // Only gone.md is reported as missing. For /elsewhere/c.md the bridge would answer a present
    // file, so that refusal has to come from the path itself.
    return { node: { name: path, kind: 'text', path: `/${path}`, missing: path === 'gone.md' } }
  })
  const asked = (path: string) => ({ requestedFile: { path, requestKey: path } })
  const { panel } = await mountPanel([], asked('b.md'), scriptPreview().preview)
  expect(panel.get('h1').text()).toBe('b.md')
  for (const [path, message] of [
    ['gone.md', '此文件夹中没有 gone.md'],
    ['/elsewhere/c.md', '位于工作区之外：/elsewhere/c.md'],
  ] as const) {
    await panel.setProps(asked(path))
    await flushPromises()
    expect(panel.find('h1').exists()).toBe(false)
    expect(panel.text()).toContain(message)
  }
  await panel.setProps(asked('d.md'))
  await flushPromises()
  expect(panel.get('h1').text()).toBe('d.md')
})

test('a change on disk makes the preview read a local file again', async () => {
  const node = { name: 'b.md', kind: 'text', path: `${WORKSPACE.path}/b.md` }
  const { emit } = installDesktopBridge(({ command }) => (command === 'workspace_get_file_node' ? { node } : 'w1'))
  const { preview } = scriptPreview()
  const { panel } = await mountPanel([], { requestedFile: { path: 'b.md', requestKey: '1' } }, preview)
  const revision = () => panel.get('h1').attributes('data-revision')
  const first = revision()
  // The watcher id has to be the w1 that the bridge gave out for the watch.
  const change = (path: string) => emit('workspace-file-change', { watcherId: 'w1', path: `${WORKSPACE.path}/${path}` })
  // A change to a neighbour comes first: a key that moved with every event would pass the second
  // check alone.
  change('another.md')
  await flushPromises()
  expect(revision()).toBe(first)
  change('b.md')
  await flushPromises()
  expect(revision()).not.toBe(first)
})

test('a file gets another name, and its open tab goes along', async () => {
  const script = scriptPreview()
  const answers = [
    { error: { code: 'EEXIST', message: '同名文件或文件夹已存在' } },
    { newPath: '/home/mara/harbour/c.md' },
  ]
  const { calls } = installDesktopBridge(({ command }) => {
    if (command !== 'workspace_rename_local_file') return 'w1'
    port.files = [projectFile('a.md'), projectFile('c.md')]
    // The watcher may see that the old one is gone before the answer is here.
    script.followed!.onFileRemoved(script.followed!.node.value!)
    return answers.shift()
  })
  const opened = await mountPanel([projectFile('a.md'), projectFile('b.md')], {}, script.preview)
  const { panel, press, script: port, tabs, useMenu } = opened
  await press('项目文件')
  await press('a.md')
  await panel.get('h1').trigger('click')
  await press('b.md')
  await press('文件')
  await useMenu('b.md', '重命名')
  const dialog = () => document.querySelector<HTMLElement>('[role=dialog] form')?.closest('[role=dialog]')
  const enter = async (name: string) => {
    const field = dialog()!.querySelector('input')!
    field.value = name
    // Setting value from code raises no event, so without this one Vue would not learn of the new
    // name.
    field.dispatchEvent(new Event('input'))
    await flushPromises()
    dialog()!.querySelector('form')!.requestSubmit()
    await flushPromises()
  }
  await enter('docs/b.md')
  expect([dialog()!.textContent, calls.filter(({ command }) => /rename/.test(command))]).toEqual([
    expect.stringContaining('名称不能包含斜杠'),
    [],
  ])
  await enter('a.md')
  expect(dialog()!.textContent).toContain('这里已有同名的文件或文件夹')
  await enter('c.md')
  expect(dialog()).toBeUndefined()
  // The renamed file keeps the second tab and stays selected, although its removal was reported
  // before the answer.
  expect([tabs(), panel.get('h1').text()]).toEqual([['a.md', 'c.md'], 'c.md'])
  expect(calls.findLast(({ command }) => /rename/.test(command))!.payload).toEqual({
    filePath: `${WORKSPACE.path}/b.md`,
    workspaceRoot: WORKSPACE.path,
    newName: 'c.md',
  })
})

test('project files on this computer are removed in the version that is shown, one action at a time', async () => {
  // Held back until the end, so the removal is still running when the second action is chosen.
  const answer = Promise.withResolvers<unknown>()
  const isRemoval = ({ command }: { command: string }) => command === 'workspace_delete_local_file'
  const { calls } = installDesktopBridge((call) => (isRemoval(call) ? answer.promise : 'w1'))
  const revision = 'a'.repeat(64)
  const { press, useMenu, context } = await mountPanel([projectFile('docs/'), projectFile('a.txt', { revision })])
  await press('项目文件')
  expect(await useMenu('docs')).toBe('复制文件路径打开所在目录')
  const invalidate = vi.spyOn(context, 'invalidate')
  await useMenu('a.txt', '删除文件')
  await useMenu('a.txt', '复制文件路径')
  expect(calls.filter(isRemoval)).toEqual([
    expect.objectContaining({
      payload: expect.objectContaining({
        expected_revision: revision,
        filePath: `${WORKSPACE.path}/a.txt`,
        workspaceRoot: WORKSPACE.path,
      }),
    }),
  ])
  answer.resolve({ error: { code: 'WORKSPACE_FILE_CONFLICT', message: '文件已发生变化，请重新选择后操作' } })
  await flushPromises()
  // The conflict gives the only toast: a copied path would have added its own, so the second
  // action was ignored. Nothing was removed, so no list is read again.
  expect([toasts, invalidate.mock.calls]).toEqual([['error 文件未删除：它刚刚发生了变化，或正在被使用'], []])
})

// In the second case the bridge reports a conflict but names a recovery path. That counts as
// removed, whereas the conflict without such a path in the test before is shown as an error.
test.each([
  ['at rest', '/kept/content', { path: 'a.txt', deleted: true, recoveryPath: '/kept/content' }],
  [
    'being written',
    '/kept/new',
    { error: { code: 'WORKSPACE_FILE_CONFLICT', details: { recoveryPath: '/kept/new' } } },
  ],
])('whoever removes a file that is %s learns where its copy is', async (_, copy, removed) => {
  installDesktopBridge(({ command }) => (command === 'workspace_delete_local_file' ? removed : 'w1'))
  const { press, useMenu } = await mountPanel([projectFile('a.txt', { revision: 'a'.repeat(64) })])
  await press('项目文件')
  await useMenu('a.txt', '删除文件')
  await flushPromises()
  expect(toasts).toEqual([`success 已删除 a.txt，副本保留在 ${copy}`])
})

test('what the agent runtime keeps is copied, shown and saved by way of the preview', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const { preview, repository, dispose } = scriptPreview()
  const { useMenu } = await mountPanel([outputFile('a')], {}, preview)
  // Each action opens the file through the preview and has to dispose of it afterwards, which
  // gives the three calls expected below; the menu that is only read adds none.
  for (const action of ['复制文件路径', '打开所在目录', '下载文件']) await useMenu('a', action)
  expect(await useMenu('a')).toBe('复制文件路径打开所在目录下载文件会话文件列表不提供重命名和删除')
  expect(writeText).toHaveBeenCalledExactlyOnceWith('/copies/a.docx')
  expect(toasts).toEqual(['success 文件路径已复制'])
  expect(repository.openInFileManager).toHaveBeenCalledOnce()
  expect(repository.download).toHaveBeenCalledOnce()
  expect(dispose).toHaveBeenCalledTimes(3)
})

test('a download goes on when its list gives way to a preview, and ends with the panel', async () => {
  const { preview, repository, dispose } = scriptPreview()
  // A download that never ends, so that only the unmount can bring about the dispose.
  repository.download.mockReturnValue(new Promise(() => {}))
  const { panel, press, useMenu } = await mountPanel([outputFile('a'), outputFile('b')], {}, preview)
  await useMenu('a', '下载文件')
  await press('b')
  expect(dispose).not.toHaveBeenCalled()
  panel.unmount()
  expect(dispose).toHaveBeenCalledOnce()
})

test('without a preview the system opens what lies on this computer', async () => {
  const { calls } = installDesktopBridge(() => 'w1')
  const { press } = await mountPanel([outputFile('a'), projectFile('b.txt')])
  // An output has no local path here, so the panel reports that instead of calling the system.
  await press('a')
  expect(toasts).toEqual(['error 当前文件没有本地工作副本'])
  await press('项目文件')
  await press('b.txt')
  expect(calls.at(-1)).toMatchObject({
    command: 'workspace_open_local_path',
    payload: { filePath: `${WORKSPACE.path}/b.txt`, workspaceRoot: WORKSPACE.path },
  })
})
