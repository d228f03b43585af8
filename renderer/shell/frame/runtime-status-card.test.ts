import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { setInterfaceLocale } from '../text/i18n.ts'
import { agentRuntime, type AgentRuntimeReadiness } from './neighbours.ts'
import RuntimeStatusCard from './RuntimeStatusCard.vue'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('the agent’s process is mentioned when it takes long or fails, and can be tried again', async () => {
  await setInterfaceLocale('en-US')
  vi.useFakeTimers()
  const readiness = ref<AgentRuntimeReadiness>({ state: 'ready' })
  vi.spyOn(agentRuntime, 'readiness', 'get').mockReturnValue(readiness)
  const retry = vi.spyOn(agentRuntime, 'retryReadiness').mockRejectedValue(new Error('still broken'))
  const card = mount(RuntimeStatusCard)
  const says = async (state: AgentRuntimeReadiness, ms = 0) => {
    readiness.value = state
    await vi.advanceTimersByTimeAsync(ms)
    return card.find('.runtime-status-card__message').exists() ? card.get('.runtime-status-card__message').text() : ''
  }
  const starting = { state: 'runtime_starting', startedAt: Date.now() } as const
  expect(await says(starting, 4000)).toBe('')
  expect(await says(starting, 3000)).toBe('Preparing in the background · 7s')
  expect(card.find('button').exists()).toBe(false)
  expect(await says({ state: 'fatal' })).toBe('Startup failed; desktop features remain available')
  await card.get('button').trigger('click')
  expect(retry).toHaveBeenCalledOnce()
  expect(await says({ state: 'ready' })).toBe('')
})
