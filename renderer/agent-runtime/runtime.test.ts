import { DESKTOP_IPC_FAILURE_VERSION } from '@quillstead/types/desktop-bridge'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { useAuthStore } from '../shell/session/auth-store.ts'
import { configureSessionHooks } from '../shell/session/session-hooks.ts'
import { desktopRuntimeReadiness } from './readiness/published-state.ts'
import { desktopSessionRuntime, invokeAgentCommand, standingGoalList } from './runtime.ts'

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', 'https://api.test')
  setActivePinia(createPinia())
  useAuthStore().setAuth('access', { id: 'ann' }, 'refresh')
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/** A shell whose device starts, and refuses everything else. */
function installRefusingDevice(code: string) {
  return installDesktopBridge(({ command }) =>
    command === 'agent_runtime_device_start'
      ? { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'one' } }
      : { schemaVersion: DESKTOP_IPC_FAILURE_VERSION, ok: false, error: { code } },
  )
}

test('the device works for who is signed in, and starts again for a command that has found none', async () => {
  const { calls } = installRefusingDevice('RUNTIME_NOT_READY')
  await expect(desktopSessionRuntime.assertReadyForSend()).rejects.toMatchObject({ code: 'RUNTIME_NOT_READY' })
  expect(desktopRuntimeReadiness.value).toMatchObject({ state: 'degraded', reason: 'runtime_lost' })
  // Whoever needs the device starts it.
  await expect(standingGoalList('conversation')).rejects.toMatchObject({ code: 'RUNTIME_NOT_READY' })
  const start = {
    command: 'agent_runtime_device_start',
    payload: expect.objectContaining({ accessToken: 'access', refreshToken: 'refresh' }),
  }
  const list = { command: 'agent_runtime_standing_goal_list', payload: { request: { conversationId: 'conversation' } } }
  expect(calls).toEqual([start, { command: 'agent_runtime_product_readiness', payload: {} }, start, list, start, list])
})

test('what a device that ends hasn’t answered is asked of the next one, if that changes nothing', async () => {
  const failure = { code: 'UNAVAILABLE', runtimeCategory: 'TRANSPORT', retryable: true }
  const device = { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'one' } }
  const { calls } = installDesktopBridge(({ command }) => {
    if (command === 'agent_runtime_device_start') return device
    if (command === 'agent_runtime_device_status') return { ...device, ready: false }
    const isNext = calls.filter((call) => call.command === 'agent_runtime_device_start').length > 1
    return isNext ? { goals: [] } : { schemaVersion: DESKTOP_IPC_FAILURE_VERSION, ok: false, error: failure }
  })
  await desktopSessionRuntime.ensureReadyForRouteAccess()
  const request = { goalId: 'goal', expectedRevision: 1n }
  await expect(invokeAgentCommand('agent_runtime_standing_goal_delete', { request })).rejects.toMatchObject(failure)
  await expect(standingGoalList('conversation')).resolves.toEqual([])
  expect(calls.map(({ command }) => command.replace('agent_runtime_', ''))).toEqual([
    'device_start',
    'standing_goal_delete',
    'standing_goal_list',
    'device_status',
    'device_start',
    'standing_goal_list',
  ])
})

test('a command that learns that the sign-in is over leads to another one', async () => {
  const replace = vi.fn(async () => {})
  configureSessionHooks({ navigation: { getCurrentPath: () => '/workbench/new', replace } })
  installRefusingDevice('AUTH_SESSION_EXPIRED')
  await expect(standingGoalList('conversation')).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED' })
  expect(desktopRuntimeReadiness.value).toMatchObject({
    state: 'expired',
    reason: 'agent_runtime_standing_goal_list:AUTH_SESSION_EXPIRED',
  })
  expect(useAuthStore().token).toBe('')
  await vi.waitFor(() => expect(replace).toHaveBeenCalledWith('/auth'))
})

test('a late answer to somebody who has signed out leaves the next sign-in alone', async () => {
  const late = Promise.withResolvers<object>()
  const { calls } = installDesktopBridge(({ command }) =>
    command === 'agent_runtime_device_start'
      ? { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'one' } }
      : late.promise,
  )
  const listing = standingGoalList('conversation')
  await vi.waitFor(() => expect(calls.at(-1)?.command).toBe('agent_runtime_standing_goal_list'))
  desktopSessionRuntime.markSignedOut()
  useAuthStore().setAuth('next', { id: 'ben' }, 'refresh')
  await desktopSessionRuntime.ensureReadyForRouteAccess()
  late.resolve({ schemaVersion: DESKTOP_IPC_FAILURE_VERSION, ok: false, error: { code: 'AUTH_SESSION_EXPIRED' } })
  await expect(listing).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED' })
  expect(desktopRuntimeReadiness.value.state).toBe('ready')
  expect(useAuthStore().token).toBe('next')
})
