/*
 * Mounts the files surface on a scripted bridge and file port and checks what it shows, asks for
 * and tells its runtime. The workspace is resolved asynchronously, so the mount helper waits for
 * pending promises before a test looks at anything. The runtime is made of mocks, which record
 * changes of the view state and the closing of the surface.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { beforeAll, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { setInterfaceLocale } from '../shell/text/i18n.ts'
import { CONVERSATION, scriptFilePort, WORKSPACE } from './file-port.fixture.ts'
import { createFileQueryContext, fileQueryContextKey } from './file-query-context.ts'
import WorkbenchFilesSurface from './WorkbenchFilesSurface.vue'
import WorkspaceFileTreePanel from './WorkspaceFileTreePanel.vue'

beforeAll(() => setInterfaceLocale('en-US'))

/**
 * Three names that agree with one another, so the surface accepts them; a test overrides single
 * ones to break that.
 */
const input = { workspaceId: WORKSPACE.id, runtimeWorkspaceId: WORKSPACE.runtimeScopeId, workspacePath: WORKSPACE.path }

async function mountSurface(changes: object = {}, viewState = {}) {
  const runtime = { updateViewState: vi.fn(), back: vi.fn(), collapse: vi.fn() }
  const instance = { conversationId: CONVERSATION, input: { ...input, ...changes }, viewState }
  const surface = mount(WorkbenchFilesSurface, {
    props: { instance, runtime },
    global: {
      plugins: [createPinia()],
      provide: { [fileQueryContextKey as symbol]: createFileQueryContext(scriptFilePort().port) },
    },
  })
  await flushPromises()
  return { surface, runtime }
}

test('the files show once the workspace is known, and leave with the surface', async () => {
  // Every command but the resolving one gets 'w1', which also serves as the id of the directory
  // watch.
  installDesktopBridge(({ command }) => (command === 'quillstead_workspace_resolve' ? WORKSPACE : 'w1'))
  const { surface, runtime } = await mountSurface({}, { payload: { zoom: 2 } })
  // The view mode is added to the payload, and the zoom that was there is kept.
  expect(runtime.updateViewState.mock.calls).toEqual([[{ payload: { zoom: 2, fileViewMode: 'list' } }]])
  await surface.get('[aria-label=Close]').trigger('click')
  expect(runtime.collapse).toHaveBeenCalledOnce()
  // The payload already holds the view mode here, so there is nothing to write.
  const again = await mountSurface({}, { payload: { fileViewMode: 'list' } })
  expect(again.runtime.updateViewState).not.toHaveBeenCalled()
})

test('a file is asked for once with each opening of the surface, whatever else changes there', async () => {
  installDesktopBridge(({ command }) => (command === 'quillstead_workspace_resolve' ? WORKSPACE : 'w1'))
  const { surface } = await mountSurface({ requestedPath: 'b.md' })
  // Reads the prop afresh at each call, so that the values before and after a change can be
  // compared.
  const requested = () => surface.getComponent(WorkspaceFileTreePanel).props('requestedFile')
  const first = requested()
  const instance = surface.props('instance')
  // Only the view state changes and the input object stays the same, so the request must stay
  // equal; a new one would open the file again.
  await surface.setProps({ instance: { ...instance, viewState: { payload: { fileViewMode: 'list' } } } })
  expect(requested()).toEqual(first)
  // A copy of the input has the same contents but is a new object, and that counts as another
  // opening. The path is the same, yet the request differs.
  await surface.setProps({ instance: { ...instance, input: { ...instance.input } } })
  expect(requested()).toMatchObject({ path: 'b.md' })
  expect(requested()).not.toEqual(first)
})

// The blank path is turned down before the workspace is resolved. In the second row it does
// resolve, but its scope id isn't 'another'.
test.each([
  [{ workspacePath: ' ' }, 'Files Surface is missing its workspace authority'],
  [{ runtimeWorkspaceId: 'another' }, 'Files Surface workspace authority is inconsistent'],
])('a surface for %j shows no files', async (changes, message) => {
  await setInterfaceLocale('en-US')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  installDesktopBridge(() => WORKSPACE)
  const { surface } = await mountSurface(changes)
  expect(surface.text()).toContain(message)
  // Names that agree bring the list up in the same mounted surface, so an earlier error must not
  // stick.
  await surface.setProps({ instance: { ...surface.props('instance'), input } })
  await flushPromises()
  expect(surface.find('[data-file-panel-view=list]').exists()).toBe(true)
})
