import { expect, onTestFinished, test, vi } from 'vitest'
import { computed, createApp, defineComponent, h, ref, shallowRef } from 'vue'
import { createMemoryHistory, createRouter, useRoute } from 'vue-router'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import { scriptedCatalog } from '../../../model-connections/scripted-models.fixture.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { provideConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { useConversationControllerBinding } from '../state/use-controller-binding.ts'
import { useConversationWorkbenchRouteLoader } from './use-route-loader.ts'

const controllerOf = (id: string) =>
  ({
    id,
    close: vi.fn(),
    start: vi.fn(() => Promise.resolve()),
    subscribe(listener: (snapshot: object) => void) {
      listener({ entries: [] })
      return () => {}
    },
  }) as unknown as ConversationController

/** Shows that address, and answers what came of it. */
async function visit(address: string, latest?: string) {
  const runtime = {
    open: vi.fn(async (id: string) => controllerOf(id)),
    creationOptions: vi.fn(async () => ({ workspaces: [] }) as unknown as ConversationCreationOptions),
    latestConversationId: vi.fn(async () => latest),
  }
  const fatalRouteError = ref('')
  const creation = shallowRef<ConversationCreationOptions>()
  const offerDraft = vi.fn()
  let binding!: ReturnType<typeof useConversationControllerBinding>
  const Screen = defineComponent(() => {
    const route = useRoute()
    binding = useConversationControllerBinding()
    useConversationWorkbenchRouteLoader({
      runtime,
      binding,
      creation,
      fatalRouteError,
      offerDraft,
      conversationId: computed(() => String(route.params['conversationId'] ?? '')),
      query: computed(() => route.query),
      scene: shallowRef(undefined),
    })
    return () => null
  })
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/workbench/new', component: {} },
      { path: '/workbench/conversations/:conversationId', component: {} },
    ],
  })
  await router.push(address)
  const modelCatalog = scriptedCatalog({ cloud: [], rows: [] })
  const Application = defineComponent(() => {
    provideConversationUiContext({ modelCatalog })
    return () => h(Screen)
  })
  const app = createApp(Application)
  app.use(router).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const place = () => router.currentRoute.value.fullPath
  return { runtime, fatalRouteError, creation, offerDraft, binding, router, place }
}

test('a new conversation begins in the folder and with the text that its address names', async () => {
  const { runtime, creation, offerDraft, router } = await visit('/workbench/new?workspace_id=w&draft=%20Hello%20')
  await vi.waitFor(() => expect(offerDraft).toHaveBeenCalledExactlyOnceWith('Hello'))
  expect(creation.value).toBeDefined()
  expect(runtime.creationOptions).toHaveBeenCalledExactlyOnceWith({ workspaceId: 'w' })
  await router.replace('/workbench/new?workspace_id=w&draft=%20Hello%20&surface=files')
  await router.replace('/workbench/new?prompt=Again')
  await vi.waitFor(() => expect(offerDraft).toHaveBeenLastCalledWith('Again'))
  expect(runtime.creationOptions).toHaveBeenCalledTimes(2)
})

test('a folder that is gone keeps nobody from beginning something new', async () => {
  const told = vi.spyOn(clientFeedback, 'info').mockReturnValue(undefined)
  onTestFinished(() => told.mockRestore())
  const { runtime, creation, fatalRouteError, router } = await visit('/workbench/new')
  await vi.waitFor(() => expect(creation.value).toBeDefined())
  const gone = Object.assign(new Error('Choose another one'), { code: 'WORKSPACE_NOT_OFFERED' })
  runtime.creationOptions.mockRejectedValueOnce(gone)
  const options = { workspaces: [], workspaceId: 'default' } as unknown as ConversationCreationOptions
  runtime.creationOptions.mockResolvedValueOnce(options)
  await router.replace('/workbench/new?workspace_id=gone')
  await vi.waitFor(() => expect(creation.value).toBe(options))
  expect(fatalRouteError.value).toBe('')
  expect(told.mock.calls.map(([text]) => text)).toEqual(['Choose another one'])
})

test('people can write at once where a new conversation has begun before', async () => {
  const { runtime, creation, fatalRouteError, router } = await visit('/workbench/new')
  const options = (workspaceId: string) =>
    ({ workspaceId, workspaces: [{ id: 'a' }, { id: 'b' }] }) as unknown as ConversationCreationOptions
  runtime.creationOptions.mockResolvedValueOnce(options('a'))
  await router.push('/workbench/new?workspace_id=a')
  await vi.waitFor(() => expect(creation.value?.workspaceId).toBe('a'))
  await router.push('/workbench/conversations/c')
  const asked = Promise.withResolvers<ConversationCreationOptions>()
  runtime.creationOptions.mockReturnValueOnce(asked.promise)
  await router.push('/workbench/new?workspace_id=b')
  expect(creation.value?.workspaceId).toBe('b')
  asked.reject(new Error('Broken'))
  await vi.waitFor(() => expect(fatalRouteError.value).not.toBe(''))
  expect(creation.value).toBeUndefined()
})

test('whoever comes back finds the latest conversation', async () => {
  const { binding, place } = await visit('/workbench/new?restore_recent=1', 'late')
  await vi.waitFor(() => expect(binding.controller.value?.id).toBe('late'))
  expect(place()).toBe('/workbench/conversations/late')
})

test.each([
  ['latest', '/workbench/conversations/latest'],
  ['gone', '/workbench/new'],
  [undefined, '/workbench/new'],
])('a conversation that isn’t there any more gives way: the latest is %s', async (latest, expected) => {
  const { runtime, fatalRouteError, place, router } = await visit('/workbench/new', latest)
  const tell = vi.spyOn(clientFeedback, 'info').mockReturnValue(undefined)
  onTestFinished(() => tell.mockRestore())
  runtime.open.mockRejectedValueOnce(
    Object.assign(new Error('Gone'), { code: 'RUNTIME_CONVERSATION_ROUTE_UNAVAILABLE' }),
  )
  await router.push('/workbench/conversations/gone')
  await vi.waitFor(() => expect(place()).toBe(expected))
  expect(fatalRouteError.value).toBe('')
  expect(tell).toHaveBeenCalledTimes(latest === 'latest' ? 1 : 0)
})

test('only the conversation that the user went to last is shown', async () => {
  const { runtime, binding, fatalRouteError, router } = await visit('/workbench/new')
  const slow = Promise.withResolvers<ConversationController>()
  runtime.open.mockReturnValueOnce(slow.promise)
  await router.push('/workbench/conversations/a')
  await router.push('/workbench/conversations/b')
  await vi.waitFor(() => expect(binding.controller.value?.id).toBe('b'))
  const late = controllerOf('a')
  slow.resolve(late)
  await vi.waitFor(() => expect(late.close).toHaveBeenCalledOnce())
  expect(binding.controller.value?.id).toBe('b')

  runtime.open.mockRejectedValueOnce(new Error('Broken'))
  await router.push('/workbench/conversations/c')
  await vi.waitFor(() => expect(fatalRouteError.value).not.toBe(''))
})

test('a conversation opens by itself once what was in the way has passed', async () => {
  const { runtime, binding, fatalRouteError, router } = await visit('/workbench/new')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const away = Object.assign(new Error('Away'), { code: 'RUNTIME_NOT_READY', retryable: true })
  runtime.open.mockRejectedValueOnce(away).mockRejectedValueOnce(away)
  await router.push('/workbench/conversations/a')
  await vi.advanceTimersByTimeAsync(3000)
  expect(runtime.open).toHaveBeenCalledTimes(2)
  expect(fatalRouteError.value).not.toBe('')
  await vi.advanceTimersByTimeAsync(4000)
  expect(binding.controller.value?.id).toBe('a')
  expect(fatalRouteError.value).toBe('')

  // Nobody waits for one that they have left.
  runtime.open.mockRejectedValueOnce(away)
  await router.push('/workbench/conversations/b')
  await router.push('/workbench/new')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(runtime.open).toHaveBeenCalledTimes(4)
})
