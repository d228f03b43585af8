/*
 * Drives the card through refs that stand in for the agent runtime's getters, so assigning a ref
 * is enough to have the card render another state. The runtime's actions are spied on, which shows
 * what a click on the card's single button leads to in each state. The first test runs on a fake
 * clock because the card counts seconds; the second only waits for Vue to render.
 */
import type { VaultAuthorizationProgress } from '@quillstead/types/agent-runtime-device'
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { setInterfaceLocale } from '../text/i18n.ts'
import { agentRuntime, type AgentRuntimeReadiness } from './neighbours.ts'
import RuntimeStatusCard from './RuntimeStatusCard.vue'

// The getters belong to a shared object and the clock is global; left in place, both would reach
// into the next test.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('the agent’s process is mentioned when it takes long or fails, and can be tried again', async () => {
  await setInterfaceLocale('en-US')
  vi.useFakeTimers()
  const readiness = ref<AgentRuntimeReadiness>({ state: 'ready' })
  // The getter hands out the same ref each time, so the card keeps following it after it has
  // mounted.
  vi.spyOn(agentRuntime, 'readiness', 'get').mockReturnValue(readiness)
  const retry = vi.spyOn(agentRuntime, 'retryReadiness').mockRejectedValue(new Error('still broken'))
  const card = mount(RuntimeStatusCard)
  // Advancing by 0 ms still lets pending promises and Vue's update run, so the text is read after
  // rendering.
  const says = async (state: AgentRuntimeReadiness, ms = 0) => {
    readiness.value = state
    await vi.advanceTimersByTimeAsync(ms)
    return card.find('.runtime-status-card__message').exists() ? card.get('.runtime-status-card__message').text() : ''
  }
  // Read from the fake clock, so the elapsed seconds are exact: 4 s stay below the threshold of 5,
  // and 3 more make the 7 in the message.
  const starting = { state: 'runtime_starting', startedAt: Date.now() } as const
  expect(await says(starting, 4000)).toBe('')
  expect(await says(starting, 3000)).toBe('Preparing in the background · 7s')
  await says({ ...starting, startupStage: 'migrating_persistence' })
  expect(card.text()).toContain('Upgrading local data')
  expect(card.find('button').exists()).toBe(false)
  expect(await says({ state: 'fatal' })).toBe('Startup failed; desktop features remain available')
  await card.get('button').trigger('click')
  expect(retry).toHaveBeenCalledOnce()
  expect(await says({ state: 'ready' })).toBe('')
})

test('the user can let the agent have its keys, follow the request, and withdraw it', async () => {
  await setInterfaceLocale('en-US')
  const reason = 'vault_authorization:DEVICE_IDENTITY_VAULT_AUTHORIZATION_'
  // A fatal state by itself would offer a retry; the need for permission goes before it.
  const readiness = ref<AgentRuntimeReadiness>({ state: 'fatal', reason: `${reason}REQUIRED` })
  const progress = ref<VaultAuthorizationProgress | null>(null)
  vi.spyOn(agentRuntime, 'readiness', 'get').mockReturnValue(readiness)
  vi.spyOn(agentRuntime, 'needsVaultAuthorization', 'get').mockReturnValue(ref(true))
  vi.spyOn(agentRuntime, 'vaultAuthorizationProgress', 'get').mockReturnValue(progress)
  const authorize = vi.spyOn(agentRuntime, 'authorizeVaultAccess').mockRejectedValue(new Error('refused'))
  const cancel = vi.spyOn(agentRuntime, 'cancelVaultAccess').mockResolvedValue()
  const card = mount(RuntimeStatusCard)
  expect(card.text()).toContain('needs your permission')
  await card.get('button').trigger('click')
  expect(authorize).toHaveBeenCalledOnce()

  // One of five is completed throughout, so the entry in hand is the second, hence "2/5".
  const says = async (phase: string, entry: string | null = null) => {
    progress.value = { phase, completed: 1, total: 5, entry }
    await nextTick()
    return card.get('.runtime-status-card__message').text()
  }
  expect(await says('checking')).toBe('Checking existing permissions…')
  expect(await says('requesting', 'bootstrap')).toBe('Authorize 2/5: Startup credential. Choose Always Allow.')
  expect(await says('verifying', 'model_credentials')).toBe('Verifying 2/5: Model credentials')
  // While progress is reported, the same button withdraws the request instead of making it.
  await card.get('button').trigger('click')
  expect(cancel).toHaveBeenCalledOnce()
  expect(await says('cancelling')).toBe('Cancelling this authorization request…')
  expect(card.find('button').exists()).toBe(false)

  // With the progress gone the need for permission shows again, and the ending of the reason picks
  // the other text.
  progress.value = null
  readiness.value = { state: 'fatal', reason: `${reason}NOT_RETAINED` }
  await nextTick()
  expect(card.text()).toContain('Permission was not retained')
})
