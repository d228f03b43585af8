/*
 * Runs the popover against a catalog whose sources can be made to fail, and counts how often it
 * loads. Time is faked, so the waits between attempts pass at once and can be checked exactly. The
 * steps build on each other: failure, recovery, then a second failure that must leave the
 * recovered model on show.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { provideConversationUiContext } from '../shell/state/conversation-ui-context.ts'
import ModelSettingsPopover from './ModelSettingsPopover.vue'
import { providerRow, scriptedCatalog, type ScriptedModels } from './scripted-models.fixture.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a catalog that fails is asked three times more, and again after it has answered', async () => {
  const script: ScriptedModels = { cloud: [], rows: new Error('starting') }
  const catalog = scriptedCatalog(script)
  const load = vi.spyOn(catalog, 'load')
  const reasoningDisplay = { showReasoning: ref(true), loading: ref(false), load: vi.fn(), setShowReasoning: vi.fn() }
  // Vue hands provided values only to descendants, so a parent provides the context in its setup
  // and renders the popover beneath it.
  const popover = mount(
    defineComponent(() => {
      provideConversationUiContext({ modelCatalog: catalog, reasoningDisplay })
      return () => h(ModelSettingsPopover, { model: 'h' })
    }),
  )
  const label = () => popover.get('.model-settings-trigger__label').text()
  const asked: number[] = []
  // Each delay is counted from the step before it, so the attempts fall at 0, 500, 2000 and 6000
  // ms. The last minute shows that no fifth follows.
  for (const delay of [0, 500, 1500, 4000, 60_000]) {
    await vi.advanceTimersByTimeAsync(delay)
    asked.push(load.mock.calls.length)
  }
  expect(asked).toEqual([1, 2, 3, 4, 4])
  expect(label()).toBe('desktop.chat.model.settings.unavailable')

  script.rows = [providerRow('halden', [{ id: 'h' }])]
  await catalog.refresh()
  expect(label()).toBe('halden · h')
  script.rows = new Error('gone')
  script.cloud = new Error('gone')
  await expect(catalog.refresh()).rejects.toThrow()
  // Clears the calls counted so far, so that the one call expected after 500 ms is the retry. It
  // comes after the shortest wait again, because the success in between started the series anew.
  load.mockClear()
  await vi.advanceTimersByTimeAsync(500)
  expect(load).toHaveBeenCalledTimes(1)
  expect(label()).toBe('halden · h')

  popover.unmount()
  // A retry still waiting after the unmount would be counted here.
  expect(vi.getTimerCount()).toBe(0)
})
