/*
 * Runs the panels of a conversation and their content against a real router with its history in
 * memory, without mounting a page. Each test opens a screen at an address, feeds it folder,
 * entries or snapshot as if they arrived later, and looks at the active panel and the query. Panel
 * state and address influence each other through watchers, so the tests let these run before they
 * check. The last test needs no screen and drives the resource observer directly.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { computed, createApp, effectScope, nextTick, ref, shallowRef } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { ConversationEntry } from '../../conversation/domain/entry.ts'
import { RunId } from '../../conversation/domain/identifiers.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { anActivity } from '../../conversation/domain/conversation.fixture.ts'
import { createEmptyConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { anEntry } from '../../conversation/projections/entry.fixture.ts'
import { createSurfaceResourceObserver } from './surface-resource-observer.ts'
import type { ConversationPreviewImage, SurfaceInstance } from './surface-types.ts'
import { useConversationSurfaces } from './use-conversation-surfaces.ts'
import { useSurfaceContent } from './use-surface-content.ts'

// Screens share this storage, so panels of one test would otherwise turn up in the next.
beforeEach(() => localStorage.clear())

const change = '--- a.md\n+++ a.md\n@@ -1 +1 @@\n-a\n+b'
/**
 * The diff in the tool's result is what the panel is expected to carry as its payload.
 */
const edit = anEntry('edit', {
  kind: 'tool',
  runId: RunId('run'),
  tool: { name: 'device.workspace.file.edit@3', result: { diff: change } },
} as Partial<ConversationEntry>)
const folder = { id: 'w', path: '/w', runtimeScopeId: 'r' }

/** The panels of a screen at that address, over whatever an earlier one has stored. */
async function openScreen(address: string) {
  const component = { template: '' }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/workbench/new', component },
      { path: '/workbench/conversations/:conversationId', component },
      { path: '/workbench/conversations/:conversationId/activities/:activityId', component },
    ],
  })
  await router.push(address)
  // Folder, conversation and entries start out empty, so that a test decides when each arrives.
  const workspace = shallowRef<typeof folder>()
  const conversation = shallowRef<ConversationSnapshot>()
  const entries = shallowRef<readonly ConversationEntry[]>([])
  const errorMessage = ref('')
  // Empty or missing parameters give an empty string, as at the address of a new conversation.
  const conversationId = computed(() => String(router.currentRoute.value.params['conversationId'] ?? ''))
  // Holds the watchers of both composables, so that `end` can stop them together.
  const scope = effectScope()
  const app = createApp(component).use(router)
  // The app context lets the composables inject the router although no component is mounted.
  const [surfaces, content] = app.runWithContext(() =>
    scope.run(() => {
      const built = useConversationSurfaces({
        conversationId,
        workspace,
        errorMessage,
        controller: shallowRef(),
        participant: shallowRef({ executionScopeKey: 'e', capabilities: ['computer.control'] }),
        isPreview: shallowRef(false),
        canShow: () => true,
      })
      const inputs = {
        surfaces: built,
        conversationId,
        conversation,
        entries,
        activityId: ref(''),
        previewGraph: ref(),
      }
      return [built, useSurfaceContent(inputs)] as const
    }),
  )!
  const query = () => router.currentRoute.value.query
  return { router, query, surfaces, content, workspace, conversation, entries, errorMessage, end: () => scope.stop() }
}

/**
 * One tick is not enough where a watcher changes what another one watches. Twenty leave room for
 * such chains, but not for timers, which is why some checks use waitFor.
 */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await nextTick()
}

test('a change that was open comes back after a reload, with its content', async () => {
  const before = await openScreen('/workbench/conversations/c?other=1')
  before.entries.value = [edit]
  await before.content.openDiff(edit)
  // The panel adds its own parameters and leaves the foreign `other` in place.
  expect(before.query()).toEqual({ other: '1', surface: 'diff', resource_id: 'edit' })
  expect(before.surfaces.active.value?.input.payload).toEqual({ diff: change })
  // The first screen has to stop before the second starts, or both would react side by side.
  before.end()

  const after = await openScreen(before.router.currentRoute.value.fullPath)
  expect(after.surfaces.active.value).toMatchObject({ kind: 'diff', lifecycle: 'active' })
  // The panel is back at once, but its content is not: that has to be found again in the entries.
  expect(after.surfaces.active.value?.input.payload).toBeUndefined()
  // The edit now lies among the blocks of another entry, so the search must look inside entries
  // too.
  after.entries.value = [anEntry('row', { blocks: [edit] })]
  await settle()
  expect(after.surfaces.active.value?.input.payload).toEqual({ diff: change })

  after.surfaces.runtime.collapse()
  await vi.waitFor(() => expect(after.query()).toEqual({ other: '1' }))
  after.end()
})

test('files wait for the folder, and what the agent can do alone is refused', async () => {
  const screen = await openScreen('/workbench/conversations/c?surface=files&resource_id=docs/a.md')
  // The address already asks for files, but without a folder there is nothing to open them in.
  expect(screen.surfaces.active.value).toBeUndefined()
  screen.workspace.value = folder
  await settle()
  expect(screen.surfaces.active.value?.input).toMatchObject({ requestedPath: 'docs/a.md', workspacePath: '/w' })
  // The user goes on to another one, which the address doesn't name, and the conversation tells its folder once more.
  screen.surfaces.runtime.open({ ...screen.surfaces.active.value!.input, requestedPath: 'b.md' })
  // A new object with the same values sets off the watchers. The address must not be applied a
  // second time, which would bring back docs/a.md.
  screen.workspace.value = { ...folder }
  await settle()
  expect(screen.surfaces.active.value?.input.requestedPath).toBe('b.md')
  // A refusal is told in the error message when the panel is asked for directly, while
  // revealSurface just answers false.
  await screen.surfaces.openSurface('computer')
  expect(screen.errorMessage.value).toContain('computer.control')
  expect(await screen.surfaces.revealSurface('computer', undefined, { intentId: 'i', scopeId: 's' })).toBe(false)
  screen.end()
})

test('the browser beside a new conversation stays when that gets its id, and no other panel does', async () => {
  const screen = await openScreen('/workbench/new')
  const { surfaces, router } = screen
  // With no panel open there is nothing to hand over.
  expect(surfaces.bindConversation('c')).toBe(false)
  await surfaces.openSurface('browser')
  // Binding comes before the address changes, so that the panel already belongs to c when the
  // route names it.
  expect(surfaces.bindConversation('c')).toBe(true)
  await router.replace('/workbench/conversations/c')
  expect(surfaces.active.value).toMatchObject({ kind: 'browser', conversationId: 'c' })
  await vi.waitFor(() => expect(screen.query()).toEqual({ surface: 'browser' }))
  await router.push('/workbench/new')
  // Back at a new conversation, the browser must be neither active nor waiting among the
  // suspended, since it went over to c.
  expect(surfaces.runtime.snapshot).toMatchObject({ conversationId: 'new', suspended: [] })
  expect(surfaces.active.value).toBeUndefined()
  screen.end()
})

test('a panel goes with its activity, and leaves its address', async () => {
  const screen = await openScreen('/workbench/conversations/c/activities/a')
  // Builds a snapshot that holds just the activities named, each under its own id.
  const withActivities = (...ids: string[]) => ({
    ...createEmptyConversationSnapshot('c' as never),
    activities: new Map(ids.map((id) => [anActivity(id).id, anActivity(id)])),
  })
  // The activity is missing at first, yet the panel stays: it counts as gone only after it has
  // been there. Then it arrives, and its later absence closes the panel.
  screen.conversation.value = withActivities()
  await settle()
  expect(screen.surfaces.active.value?.kind).toBe('activity')
  screen.conversation.value = withActivities('a')
  await settle()
  expect(screen.content.activity.value?.id).toBe('a')
  screen.conversation.value = withActivities()
  await settle()
  expect(screen.surfaces.active.value).toBeUndefined()
  // The address loses its activity part as well, which would otherwise ask for the closed panel
  // again.
  await vi.waitFor(() => expect(screen.router.currentRoute.value.path).toBe('/workbench/conversations/c'))
  screen.end()
})

test('the panel of images follows those of the conversation', async () => {
  const screen = await openScreen('/workbench/conversations/c')
  const image = (id: string, src = id) => ({ id, src }) as ConversationPreviewImage
  const shown = () => screen.surfaces.active.value
  // Following the images never opens a panel by itself.
  screen.content.syncImageSurfaceImages([image('a')])
  expect(shown()).toBeUndefined()
  await screen.content.openImageSurface([image('a'), image('b')], 'b')
  expect(shown()?.input).toMatchObject({ resourceId: 'b', imageIds: ['a', 'b'] })
  // The same list again must not count as a change, so the revision stays as it was.
  const { revision } = screen.surfaces.runtime.snapshot
  screen.content.syncImageSurfaceImages([image('a'), image('b')])
  expect(screen.surfaces.runtime.snapshot.revision).toBe(revision)
  // The selected b has disappeared, so the selection falls back to a, the first one left.
  screen.content.syncImageSurfaceImages([image('a'), image('c')])
  expect(shown()).toMatchObject({ input: { imageIds: ['a', 'c'] }, viewState: { selectedId: 'a' } })
  screen.end()
})

test('a preview shows how a panel fails', async () => {
  // The query alone brings about the failed panel, without any content.
  const screen = await openScreen('/workbench/conversations/c?surface_preview=diff&surface_error=1')
  expect(screen.surfaces.active.value).toMatchObject({ kind: 'diff', lifecycle: 'error' })
  screen.end()
})

test('an activity is missed once, and only when it was there', () => {
  const gone: string[] = []
  const observer = createSurfaceResourceObserver(({ id }) => gone.push(id))
  const panel = { id: 'p', kind: 'subagent', input: { resourceId: 'a' } } as unknown as SurfaceInstance
  // Never seen so far, so its absence is no loss.
  observer.observe(panel, undefined, true)
  observer.observe(panel, 'a', true)
  // With false as the last argument, absence doesn't count, even though the activity was there
  // before.
  observer.observe(panel, undefined, false)
  expect(gone).toEqual([])
  // Now the loss is reported, and the repeated call adds nothing to the list.
  observer.observe(panel, undefined, true)
  observer.observe(panel, undefined, true)
  expect(gone).toEqual(['p'])
})
