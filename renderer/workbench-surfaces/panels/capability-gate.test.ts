/*
 * Mounts the gate over a faked device bridge and a spied HTTP client, and works it as a user
 * would, by the words on its buttons. The fakes read and write the same two objects, so what a
 * press changes is what the next check finds. Neither fake raises a revision, which is why the
 * expected ones stay at 4 and 2 throughout.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { configureDesktopHttpAuth } from '../../shell/http/auth-config.ts'
import { httpClient } from '../../shell/http/http-client.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import SystemDeviceCapabilityGate from './SystemDeviceCapabilityGate.vue'

const SESSION = '11111111-2222-4333-8444-555555555555'

// Every test starts signed in as the same user, in English, since buttons are found by their
// English words.
beforeEach(async () => {
  setActivePinia(createPinia())
  await setInterfaceLocale('en-US')
  const auth = useAuthStore()
  auth.setAuth('token', { id: 'ann' }, 'refresh', SESSION)
  configureDesktopHttpAuth({ tokenProvider: { getToken: () => auth.token } })
})
afterEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
})

/** A device and a service that keep what they are told. */
async function openGate(given: { provider?: object; preference?: object; afterUpdate?: object } = {}) {
  // By default all is ready, so a test names only what differs.
  const provider = {
    installed: true,
    provisioned: true,
    enabled: true,
    configuration_revision: '4',
    ...given.provider,
  }
  const preference = {
    capability_id: 'browser-automation',
    product: 'quillstead',
    revision: 2,
    enabled: true,
    ...given.preference,
  }
  // Each command is answered with a copy. Otherwise a later change would reach into a state that
  // the gate already holds, without any new read.
  const { calls } = installDesktopBridge(({ command, payload }) => {
    if (command === 'device_tool_provider_update') Object.assign(provider, given.afterUpdate)
    if (command === 'device_tool_provider_set_state') {
      provider.enabled = (payload as { operation: string }).operation === 'enable'
    }
    return { ...provider }
  })
  const get = vi.spyOn(httpClient, 'get').mockImplementation(async () => ({ data: { ...preference } }))
  const put = vi.spyOn(httpClient, 'put').mockImplementation(async (_path, body) => {
    preference.enabled = (body as { enabled: boolean }).enabled
  })
  const gate = mount(SystemDeviceCapabilityGate, { props: { capability: 'browser' }, slots: { default: 'the panel' } })
  // A gate that stayed mounted could answer the focus events of a later test.
  onTestFinished(() => gate.unmount())
  await flushPromises()
  const press = async (name: string) => {
    await gate
      .findAll('button')
      .find((button) => button.text() === name)!
      .trigger('click')
    await flushPromises()
  }
  const focus = async () => {
    // Coming back to the window makes the gate check again.
    window.dispatchEvent(new Event('focus'))
    await flushPromises()
  }
  // Status reads are left out, because how often the gate looks is not what these tests are about.
  const changes = () => calls.filter(({ command }) => command !== 'device_tool_provider_status')
  return { gate, press, focus, changes, get, put }
}

test('the panel can be switched off for this device alone, and on again', async () => {
  const { gate, press, changes, put } = await openGate()
  expect(gate.text()).toContain('the panel')
  await press('Disable on this device')
  expect(gate.text()).not.toContain('the panel')
  await gate.get('button[aria-label="Close"]').trigger('click')
  expect(gate.emitted('leave')).toHaveLength(1)
  await press('Prepare and enable')
  expect(gate.text()).toContain('the panel')
  // The account wanted the capability all along, so only the device was told anything.
  expect(put).not.toHaveBeenCalled()
  expect(changes().map(({ payload }) => payload)).toEqual([
    { tool: 'browser_use', operation: 'disable', expectedRevision: '4' },
    { tool: 'browser_use', operation: 'enable', expectedRevision: '4' },
  ])
})

test('what is missing is installed first, and may have to wait', async () => {
  const { gate, press, changes, put } = await openGate({
    provider: { provisioned: false, enabled: false },
    preference: { enabled: false },
    afterUpdate: { provisioned: true, activation_pending: true },
  })
  // The update makes the component provisioned but leaves its activation pending, so enabling ends
  // there: no preference is written and no switch is turned.
  await press('Prepare and enable')
  expect(gate.text()).toContain('The component is being prepared')
  expect(gate.findAll('button').map((button) => button.text())).toEqual(['', 'Check again'])
  expect(changes().map(({ command }) => command)).toEqual(['device_tool_provider_update'])
  expect(put).not.toHaveBeenCalled()
})

test('an account that did not want it is asked by the revision that was seen', async () => {
  const { gate, press, put } = await openGate({ preference: { enabled: false } })
  await press('Prepare and enable')
  // Only the path and the body are compared; further arguments of the request are left open. The 2
  // is the revision from the defaults above.
  expect(put.mock.calls[0]!.slice(0, 2)).toEqual([
    '/v1/product-system-capabilities/browser-automation/preference',
    { product: 'quillstead', enabled: true, expected_revision: 2 },
  ])
  expect(gate.text()).toContain('the panel')
})

// Each row breaks one condition of the check in the client: a leading zero, a revision below 1,
// and the preference of another capability.
test.each([
  [{ provider: { configuration_revision: '007' } }],
  [{ preference: { revision: 0 } }],
  [{ preference: { capability_id: 'computer-use' } }],
])('%j is no answer', async (given) => {
  const { gate } = await openGate(given)
  expect(gate.text()).toContain('SYSTEM_CAPABILITY_PREFERENCE_INVALID')
})

test('a check that fails takes the panel away until another succeeds, and another account never gets it', async () => {
  const { gate, press, focus, get } = await openGate()
  // Only the next request fails. After it the spy answers as before, so the second check succeeds.
  get.mockRejectedValueOnce(new Error('No network'))
  await focus()
  expect(gate.text()).toContain('No network')
  await press('Check again')
  expect(gate.text()).toContain('the panel')
  // The session stays the same and only the user changes, which is enough to refuse the panel.
  useAuthStore().setAuth('other', { id: 'bea' }, 'refresh', SESSION)
  await focus()
  expect(gate.text()).toContain('SYSTEM_CAPABILITY_ACCOUNT_CHANGED')
})
