import { expect, test } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import screens from '../../conversation/workbench/routes.ts'
import { CancellationToken, NEVER_CANCELLED } from '../../shell/support/cancellation-token.ts'
import { aFactory, aTurn, target } from '../commands/commands.fixture.ts'
import { NavigationCommandExecutor, routeNavigationGateway } from './navigation-commands.ts'

const context = { cancellation: NEVER_CANCELLED }

async function setUp() {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: screens.map(({ path }) => ({ path: `/${path}`, component: { render: () => undefined } })),
  })
  await router.push('/workbench/conversations/conversation?tab=a&surface_preview=diff&resource_id=old')
  return { router, executor: new NavigationCommandExecutor(routeNavigationGateway(router), () => 5) }
}

test('opens a panel in place, and an activity as a place to come back from', async () => {
  const { router, executor } = await setUp()
  const factory = aFactory()
  const shown = () => router.currentRoute.value.fullPath

  const panel = factory.openSurface({ ...target, surface: 'files' })
  expect(await executor.execute(panel, context)).toEqual({
    commandId: panel.commandId,
    status: 'accepted',
    owner: 'desktop-shell',
    ownerCommandId: 'navigation:surface:files:',
    acceptedAt: 5,
  })
  expect(shown()).toBe('/workbench/conversations/conversation?tab=a&surface=files')

  const activity = factory.openActivity({ ...target, activityId: 'a/b' })
  expect((await executor.execute(activity, context)).ownerCommandId).toBe('navigation:activity:a/b')
  expect(shown()).toBe('/workbench/conversations/conversation/activities/a%2Fb')
  expect(router.currentRoute.value.params).toEqual({ conversationId: 'conversation', activityId: 'a/b' })
  router.back()
  await expect.poll(shown).toBe('/workbench/conversations/conversation?tab=a&surface=files')
})

test('moves nothing when it is told to stop, or for other commands', async () => {
  const { router, executor } = await setUp()
  const before = router.currentRoute.value
  const cancellation = new CancellationToken()
  cancellation.cancel()
  const panel = aFactory().openSurface({ ...target, surface: 'files' })
  await expect(executor.execute(panel, { cancellation })).rejects.toMatchObject({ code: 'cancelled' })
  await expect(executor.execute(aFactory().sendMessage(aTurn()), context)).rejects.toMatchObject({
    code: 'owner_rejected',
    message: 'The desktop shell cannot execute message.send',
  })
  expect(router.currentRoute.value).toBe(before)
})

test('names what was done by the command, when nobody else does', async () => {
  const gateway = { openActivity: async () => ({ owner_command_id: ' ' }), openSurface: async () => undefined }
  const executor = new NavigationCommandExecutor(gateway)
  const activity = aFactory().openActivity({ ...target, activityId: 'a' })
  expect((await executor.execute(activity, context)).ownerCommandId).toBe('id-1')
})
