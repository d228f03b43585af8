/*
 * Mounts a small panel inside KeepAlive and counts the service's requests to see when a window
 * focus reads the list again.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, KeepAlive, ref } from 'vue'
import { sampleEntry, scriptExtensionService } from '../service/extension-service.fixture.ts'
import { useExtensionMarket } from './use-extension-market.ts'

test('the list is read anew when the user comes back to the window, unless another page is shown', async () => {
  const service = scriptExtensionService([sampleEntry(1)])
  const Panel = defineComponent({
    setup() {
      const { items } = useExtensionMarket(service.client, ref(''), async () => {}, ref())
      return () => h('p', items.value.map(({ name }) => name).join())
    },
  })
  const isShown = ref(true)
  // KeepAlive only deactivates the panel when isShown turns false, so its state and listeners
  // aren't cleaned up by unmounting.
  const page = mount({ render: () => h(KeepAlive, () => (isShown.value ? h(Panel) : h('div'))) })
  const focus = async () => {
    window.dispatchEvent(new Event('focus'))
    await flushPromises()
    return service.requests.length
  }
  await flushPromises()
  expect(page.text()).toBe('Application 1')
  expect(await focus()).toBe(2)
  isShown.value = false
  await flushPromises()
  // Still 2: a focus while the other page is shown asks for nothing.
  expect(await focus()).toBe(2)
  isShown.value = true
  await flushPromises()
  expect(await focus()).toBe(3)
  page.unmount()
  // The count stays at 3 after unmounting, so no focus listener outlives the page.
  expect(await focus()).toBe(3)
})
