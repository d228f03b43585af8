/*
 * Drives the computer-use commands through a real registry and controller on a memory host, with
 * the overlay, the permission lookup and the action itself replaced by stubs. The stubs write into
 * one shared `steps` array, so the tests can check the order of marks, actions and hides and not
 * just the answers. Each test builds its own set through `setUp`, whose platform argument decides
 * whether a failed helper may be replaced by other means.
 */
import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { expect, test, vi } from 'vitest'
import { createComputerUseController } from '../computer-use/computer-use-controller.ts'
import { createComputerUseOverlayPayloadBuilder } from '../computer-use/overlay-payload.ts'
import { QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS } from '../registry/command-families.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { registerComputerUseCommands } from './computer-use.ts'

/** Without a helper program: everything takes its fallback. */
function setUp(platform = 'linux', permissions: object = {}) {
  const host = createMemoryHost()
  const registry = createCommandRegistry()
  const attachment = { id: 'a', localPath: '/a.png', localUri: 'quillstead-attachment://a' }
  const now = () => '2026-03-01T10:15:30.123Z'
  const steps: unknown[] = []
  const computerUse = createComputerUseController({
    screen: host.screen,
    execFileAsync: host.processes.run,
    // The path turns up in the error of the failed helper run, which the Linux test looks for.
    computerUseHelperPath: () => '/nowhere',
    storeLocalAttachment: async () => attachment,
    getLocalAttachment: async () => attachment,
    getUserDataRoot: () => '/data',
    now,
    logger: { warn: () => {} },
  })
  // Replaces only this method of the real controller, so a fallback action is recorded instead of
  // carried out, and a test can make a single call reject.
  const performComputerUseAction = vi.fn<typeof computerUse.performComputerUseAction>(async ({ action }) => {
    steps.push(action)
    return { status: 'ok' }
  })
  const prompted = vi.fn<(prompt: boolean) => boolean>(() => false)
  registerComputerUseCommands(registry, {
    computerUse: { ...computerUse, performComputerUseAction },
    computerUseOverlay: {
      async show(request) {
        const { payload } = request as { payload: { id: string; hideAfterMs: number } }
        // A mark is recorded as its bare `hideAfterMs`, so a number in `steps` is a mark and a
        // string is an action, a hide or a capture.
        steps.push(payload.hideAfterMs)
        return { status: 'shown' }
      },
      async hide() {
        steps.push('hidden')
        return { status: 'hidden' }
      },
    },
    buildComputerUseOverlayPayload: createComputerUseOverlayPayloadBuilder({ screen: host.screen }),
    deviceToolProviderRuntime: { computerPermissions: async () => permissions },
    invokeCommand: registry.dispatch,
    now,
    screen: host.screen,
    shell: host.system,
    systemPreferences: { isAccessibilityTrusted: prompted },
    logger: { info: () => {} },
    platform,
  })
  const run = (name: string, payload: object = {}) => registry.dispatch(`computer_use_${name}`, payload)
  return { host, registry, run, steps, prompted, performComputerUseAction }
}

/**
 * The fixed bytes of the thumbnail let the preview test recognise them again as base64.
 */
const sourceOf = (id: string, name: string) => ({
  id,
  name,
  displayId: '',
  icon: null,
  thumbnail: { width: 1, height: 1, png: async () => Buffer.from('picture') },
})

test('every command of the family is answered', () => {
  const { commands } = QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS.find(({ label }) => label === 'computer-use')!
  // Both lists are sorted, so the order of registration is free, but a missing command fails as
  // surely as an extra one.
  expect(setUp().registry.listCommands().exactCommands.toSorted()).toEqual([...commands].toSorted())
})

test('displays, windows and applications can be chosen', async () => {
  const { host, run } = setUp()
  // Two windows share one name on purpose: `list_apps` has to fold them into a single entry, since
  // an array matches only at equal length.
  const windows = [sourceOf('window:1', 'Notes'), sourceOf('window:2', 'Notes')]
  host.answers.sources = () => [sourceOf('screen:1', 'Screen'), ...windows]
  const bounds = { x: 0, y: 0, width: 1512, height: 982 }
  host.answers.displays = () => [{ id: 1, bounds, scaleFactor: 2, rotation: 0, internal: true }]
  expect(await run('list_apps')).toMatchObject([{ app_name: 'Notes', processId: 0 }])
  // The width is in physical pixels, 1512 × 2 = 3024, while `rect` keeps the unscaled bounds.
  // Target ids put their kind before the source id, so `window:1` becomes `window:window:1`.
  expect(await run('list_targets')).toMatchObject({
    displays: [{ target_id: 'display:1', width: 3024, rect: bounds }],
    windows: [{ targetId: 'window:window:1', window_title: 'Notes' }, { windowId: 'window:2' }],
    apps: [],
    cdp_endpoints: [],
  })
})

test('an action is marked before and after it, and a failed one leaves no mark', async () => {
  const { run, steps, performComputerUseAction } = setUp('darwin')
  await run('perform_action', { request: { action: 'click' } })
  // `splice(0)` empties the record as it reads it, so the next expectation sees only its own
  // steps. The first mark has 0, and the one after the action falls back to 2400 when the request
  // names no time.
  expect(steps.splice(0)).toEqual([0, 'click', 2400])
  // The same request works flat as well as nested under `request`, and an explicit 0 must not be
  // taken for a missing value.
  await run('perform_action', { action: 'click', hide_after_ms: 0 })
  expect(steps.splice(0)).toEqual([0, 'click', 0])
  await run('perform_action', { action: 'wait' })
  expect(steps.splice(0)).toEqual(['wait'])
  // The rejection replaces the stub's body for one call, so `type` is never recorded: only the
  // first mark and the hide remain.
  performComputerUseAction.mockRejectedValueOnce(new Error('no such program'))
  await expect(run('perform_action', { action: 'type' })).rejects.toThrow('no such program')
  expect(steps).toEqual([0, 'hidden'])
})

test('where only the helper can act, it has the last word', async () => {
  const { run, steps } = setUp('linux')
  // Off macOS the helper's own error is passed on, and the missing `launch_app` step shows that
  // the stubbed action was not tried.
  await expect(run('perform_action', { action: 'launch_app', appName: 'Nothing' })).rejects.toThrow('/nowhere')
  expect(steps).toEqual([0, 'hidden'])
})

test('a picture shows no mark', async () => {
  const { host, run, steps } = setUp()
  host.answers.sources = () => {
    steps.push('captured')
    return [sourceOf('screen:1', 'Screen')]
  }
  expect(await run('capture_frame')).toMatchObject({ frameId: 'a', frame_url: 'quillstead-attachment://a' })
  // The hide has to come first, or the overlay could end up in the picture.
  expect(steps).toEqual(['hidden', 'captured'])
  const preview = await run('capture_frame', { request: { preview: true } })
  expect(preview).toMatchObject({ base64Png: Buffer.from('picture').toString('base64') })
  // A preview is not stored, and the frame id comes from the stored attachment.
  expect(preview).not.toHaveProperty('frameId')
})

test('only macOS asks for permissions, and opens its settings for what is missing', async () => {
  // Holds a kind that is not handled here and a duplicate; neither may appear in `requested`.
  const kinds = ['screen_recording', 'camera', 'accessibility', 'screen_recording']
  const mac = setUp('darwin', { screen_recording: true })
  const asked = await mac.run('request_permissions', { kinds, open_settings: true })
  // Screen recording is already granted, so it is requested but its settings stay closed. Only the
  // missing accessibility permission opens a page.
  expect(asked).toMatchObject({
    requested: ['screen_recording', 'accessibility'],
    openedSettings: ['accessibility'],
    status: { observeAllowed: true, controlAllowed: false, accessibility: { state: 'unknown', canPrompt: true } },
  })
  expect(mac.host.record.openedUrls).toEqual([expect.stringContaining('Privacy_Accessibility')])
  // One call with `true` also shows that reading the status does not go through this prompt.
  expect(mac.prompted).toHaveBeenCalledExactlyOnceWith(true)
  // `'yes'` is truthy but not `true`, so no settings are opened.
  expect(await mac.run('request_permissions', { kinds, openSettings: 'yes' })).toMatchObject({ openedSettings: [] })

  const linux = setUp('linux')
  expect(await linux.run('request_permissions', { kinds, openSettings: true })).toMatchObject({ openedSettings: [] })
  expect(linux.prompted).not.toHaveBeenCalled()
})
