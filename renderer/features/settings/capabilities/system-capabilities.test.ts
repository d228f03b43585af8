/*
 * Covers system capabilities from the single request up to the settings section. Calls are built
 * and refused without any sending; the client is run against a scripted execute function, which
 * shows the revisions it names and the answers it rejects; the token retry is run against a mocked
 * HTTP client. The last tests mount the section over a fake desktop bridge that answers by command
 * name, and read both the page and the recorded commands. A fresh store before each test means
 * that nobody is signed in until a test says so.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSystemCapabilityRequests } from '../../../shell/account/system-capability-requests.ts'
import { installDesktopBridge } from '../../../shell/bridge/desktop-bridge.fixture.ts'
import { ApiError } from '../../../shell/http/api-error.ts'
import { configureDesktopHttpAuth } from '../../../shell/http/auth-config.ts'
import { httpClient } from '../../../shell/http/http-client.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { isDeviceCapabilityEnabled } from '../../plugins/index.ts'
import SettingsSystemCapabilitiesSection from './SettingsSystemCapabilitiesSection.vue'
import { createSystemCapabilityClient } from './system-capability-client.ts'
import { buildSystemCapabilityCall, type SystemCapabilityPreference } from './system-capability-records.ts'

beforeEach(() => setActivePinia(createPinia()))
afterEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
})

const AGENT = '11111111-2222-4333-8444-555555555555'
const id = 'computer-use' as const
/**
 * Revision 4 follows the 3 of the preference below, as the answer to a change made from it.
 */
const account = { product: 'kibu', capability_id: id, enabled: true, revision: 4, disabled_operations: [] }
/**
 * The same state as seen for one agent, with the account's own switch and the list of tools beside
 * it.
 */
const agent = {
  ...account,
  subject_type: 'agent',
  subject_id: AGENT,
  agent_id: AGENT,
  account_enabled: true,
  effective_enabled: true,
  operations: [{ key: 'computer.act@1', title: 'Act' }],
}
const preference: SystemCapabilityPreference = { capabilityId: id, enabled: false, revision: 3, disabledOperations: [] }

// Besides missing, extra and unknown parts, the rows try 'constructor', a name that plain objects
// inherit, so a careless lookup by kind would find something. They also try revisions outside the
// range, 0 and 2 ** 31, an agent id that would climb out of its path, and an array around a good
// request.
test.each([
  [{ kind: 'read', capabilityId: id, agentId: AGENT }, 'kibu'],
  [{ kind: 'read' }, 'kibu'],
  [{ kind: 'constructor', capabilityId: id }, 'kibu'],
  [{ kind: 'read', capabilityId: 'teleport' }, 'kibu'],
  [{ kind: 'read', capabilityId: id }, 'another'],
  [{ kind: 'update', capabilityId: id, enabled: true, expectedRevision: 0 }, 'kibu'],
  [{ kind: 'update', capabilityId: id, enabled: true, expectedRevision: 2 ** 31 }, 'kibu'],
  [{ kind: 'agentRead', capabilityId: id, agentId: AGENT }, 'quillstead'],
  [{ kind: 'agentRead', capabilityId: id, agentId: '../me' }, 'kibu'],
  [[{ kind: 'read', capabilityId: id }], 'kibu'],
])('the request %j of %s is never sent', (request, product) => {
  expect(() => buildSystemCapabilityCall(request, { product })).toThrow('invalid')
})

test('a change names the state that it has seen, and an agent keeps the tools that it may not use', async () => {
  // Used up in order by the three calls: the account's change, the agent's read, the change of its
  // tools.
  const answers = [account, agent, { ...agent, disabled_operations: ['computer.act@1'] }]
  const execute = vi.fn(async () => ({ status: 200, data: answers.shift() }))
  const client = createSystemCapabilityClient(execute)
  await client.update(preference, true)
  const own = client.forAgent!(AGENT)
  // One client is kept for an agent id, so asking again yields the very same object.
  expect(client.forAgent!(AGENT)).toBe(own)
  const read = await own.read(id)
  expect(read.agent).toMatchObject({ id: AGENT, effectiveEnabled: true, operations: agent.operations })
  // The switched-off tool is still listed among the operations, and the request repeats enabled as
  // it was read, with revision 4 from that read.
  await own.updateTools(read, ['computer.act@1'])
  expect(execute.mock.calls.map(([request]: unknown[]) => request)).toEqual([
    { kind: 'update', capabilityId: id, enabled: true, expectedRevision: 3 },
    { kind: 'agentRead', agentId: AGENT, capabilityId: id },
    {
      kind: 'agentUpdate',
      agentId: AGENT,
      capabilityId: id,
      enabled: true,
      disabledOperations: ['computer.act@1'],
      expectedRevision: 4,
    },
  ])
  // A record that was read for an agent is refused by the account's client.
  await expect(client.update(read, true)).rejects.toMatchObject({ code: 'invalid' })
  // For this product there is no client for agents at all.
  expect(createSystemCapabilityClient(execute, 'quillstead').forAgent).toBeUndefined()
})

// The change starts from revision 3 and asks for enabled. So an answer is invalid with another
// status than 200, with a revision that went back to 2, with enabled still false, or with an
// agent's record in place of the account's. Errors are sorted by status or code: 409 and
// 'personalConflict' mean a conflict, 500 means unavailable.
test.each([
  [{ status: 201, data: account }, 'invalid'],
  [{ status: 200, data: { ...account, revision: 2 } }, 'invalid'],
  [{ status: 200, data: { ...account, enabled: false } }, 'invalid'],
  [{ status: 200, data: agent }, 'invalid'],
  [new ApiError('changed', 409), 'conflict'],
  [Object.assign(new Error('changed'), { code: 'personalConflict' }), 'conflict'],
  [new ApiError('broken', 500), 'unavailable'],
])('%j to a change is %s', async (answer, code) => {
  const client = createSystemCapabilityClient(async () => {
    // Rows that hold an Error stand for a failed request, so they are thrown; the others are
    // returned as answers.
    if (answer instanceof Error) throw answer
    return answer
  })
  await expect(client.update(preference, true)).rejects.toMatchObject({ code })
})

test('a request whose token is too old is sent once more with a new one, but never for another account', async () => {
  const auth = useAuthStore()
  auth.setAuth('old', { id: 'ann' }, 'refresh')
  configureDesktopHttpAuth({ tokenProvider: { getToken: () => auth.token } })
  vi.spyOn(auth, 'refreshAccessToken').mockImplementation(async () => {
    auth.token = 'new'
    return true
  })
  // Refuses the old token alone, so the answer can come only from a second attempt made after the
  // refresh.
  const get = vi.spyOn(httpClient, 'get').mockImplementation(async (_path, options) => {
    if (options?.headers?.Authorization === 'Bearer old') throw new ApiError('expired', 401)
    return 'answer'
  })
  const call = { method: 'GET', path: '/here' } as const
  expect(await createSystemCapabilityRequests(() => {})(call)).toBe('answer')

  // The old token is put back to provoke the 401 again. This time the guard lets the first attempt
  // through and then throws, as if the account had changed meanwhile.
  auth.token = 'old'
  const guard = vi
    .fn()
    .mockReturnValueOnce(undefined)
    .mockImplementation(() => {
      throw new Error('CHANGED')
    })
  await expect(createSystemCapabilityRequests(guard)(call)).rejects.toThrow('CHANGED')
  // Two attempts from the first call and one from the second: the guard stopped the repetition.
  expect(get).toHaveBeenCalledTimes(3)
})

/**
 * Mounts the section over a bridge that looks up each command in the answers, throwing those that
 * are errors; a command without an entry gets undefined. A signed-in user is taken straight to the
 * detail of the capability, while for a signed-out one there is no button to press.
 */
async function openDetail(answers: Partial<Record<string, unknown>>, capability = 'Computer use') {
  await setInterfaceLocale('en-US')
  const { calls } = installDesktopBridge(({ command }) => {
    const answer = answers[command]
    if (answer instanceof Error) throw answer
    return answer
  })
  const section = mount(SettingsSystemCapabilitiesSection)
  const press = async (text: string) => {
    await section
      .findAll('button')
      .find((button) => button.text().startsWith(text))!
      .trigger('click')
    await flushPromises()
  }
  if (useAuthStore().user) await press(capability)
  return { section, calls, press }
}

const permissions = (platform: string) => ({
  platform,
  screenRecording: { state: 'granted' },
  accessibility: { state: 'denied' },
})

test('what is switched on is offered at once; an allowed permission is taken back elsewhere, another is asked for', async () => {
  useAuthStore().setAuth('a', { id: 'ann' }, 'r', AGENT)
  const status = { installed: true, enabled: false, configuration_revision: '3' }
  const { section, calls, press } = await openDetail({
    device_tool_provider_status: status,
    computer_use_get_permissions_status: permissions('darwin'),
    computer_use_request_permissions: { status: permissions('linux') },
  })
  // The bridge hands out this same object, so whatever reads the status from now on finds the tool
  // enabled, as after a real change.
  status.enabled = true
  await section.get('[role="switch"]').trigger('click')
  await flushPromises()
  expect(isDeviceCapabilityEnabled('computer')).toBe(true)
  // The revision goes back as the string it came as, '3'.
  const change = { tool: 'computer_use', operation: 'enable', expectedRevision: '3' }
  expect(calls).toContainEqual({ command: 'device_tool_provider_set_state', payload: change })
  // Forgets the commands so far, so that the list below shows just what the two buttons cause: the
  // granted permission opens the system settings, the denied one is requested.
  calls.length = 0
  await press('Open settings')
  await press('Authorize')
  expect(calls.map(({ command }) => command)).toEqual([
    'computer_use_open_permission_settings',
    'computer_use_request_permissions',
  ])
  // Only macOS has such pages.
  expect(section.findAll('.device-panel__permission button')).toHaveLength(0)
  // The answer to the request names another platform, which takes the buttons away but leaves both
  // permissions on show.
  expect(section.findAll('.device-panel__permission')).toHaveLength(2)
})

test('a version that lacks the ability says so, and only a real failure raises an alarm', async () => {
  useAuthStore().setAuth('a', { id: 'ann' }, 'r', AGENT)
  // Told apart by its code: this error means that the ability is absent, and the page explains
  // that without an alert.
  const missing = Object.assign(new Error('none'), { code: 'CAPABILITY_UNAVAILABLE' })
  const unsupported = await openDetail({
    device_tool_provider_status: missing,
    computer_use_get_permissions_status: missing,
  })
  expect(unsupported.section.text()).toContain('not supported on the current device')
  expect(unsupported.section.find('[role="alert"]').exists()).toBe(false)

  const failed = await openDetail({ device_tool_provider_status: new Error('busy') }, 'Browser automation')
  expect(failed.section.find('[role="alert"]').exists()).toBe(true)
  // Browser automation reads its status and asks for no permissions, unlike computer use.
  expect(failed.calls.map(({ command }) => command)).toEqual(['device_tool_provider_status'])
})

test('nobody who is signed out sees anything of it', async () => {
  const { section } = await openDetail({})
  expect(section.text()).toBe('Sign in to manage system capabilities.')
})
