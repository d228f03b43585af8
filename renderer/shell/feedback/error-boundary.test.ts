/*
 * Leads one mounted boundary through a failing click, a new reset key, a failing render, a retry
 * and an error passed as a prop. The steps depend on their order, as each starts from what the
 * last one left.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { setInterfaceLocale } from '../text/i18n.ts'
import ErrorBoundary from './ErrorBoundary.vue'

test('only what can’t be drawn is replaced, and comes back for another try', async () => {
  await setInterfaceLocale('en-US')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const isBroken = ref(false)
  // Counts how often the child is created, which tells a kept child from a remounted one.
  const setups = vi.fn()
  const Screen = defineComponent(() => {
    setups()
    return () => {
      if (isBroken.value) throw new Error('secret words')
      return h(
        'button',
        {
          onClick: () => {
            throw new Error('slip')
          },
        },
        'typed words',
      )
    }
  })
  const errorHandler = vi.fn()
  const boundary = mount(ErrorBoundary, {
    props: { scope: 'route', resetKey: '/a' },
    slots: { default: () => h(Screen) },
    global: { config: { errorHandler } },
  })
  // An error in an event handler goes to the app's `errorHandler` and leaves the drawn child
  // alone.
  await boundary.get('button').trigger('click')
  await boundary.setProps({ resetKey: '/b' })
  // Still one setup: a new key doesn't recreate a healthy child, which would lose its state.
  expect([boundary.text(), setups.mock.calls.length, errorHandler.mock.calls.length]).toEqual(['typed words', 1, 1])

  isBroken.value = true
  await vi.waitFor(() => expect(boundary.text()).toContain('Page failed to load'))
  expect(boundary.get('[data-error-scope=route]').text()).not.toContain('secret')
  const written = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await boundary.findAll('button')[1]?.trigger('click')
  expect(written.mock.lastCall?.[0]).toContain('"scope":"route","code":"RENDERER_FAILURE"')

  // Has to come before the retry, or the child would throw again when drawn.
  isBroken.value = false
  await boundary.get('button').trigger('click')
  expect([boundary.text(), boundary.emitted('retry')?.length]).toEqual(['typed words', 1])
  await boundary.setProps({ error: new Error('chunk lost') })
  expect(boundary.text()).toContain('Page failed to load')
})
