/*
 * Runs the panel that watches the agent's work on the screen against a scripted desktop bridge and
 * a faked clock. `open` mounts it and returns the means to steer it: a state from which the bridge
 * answers, the capture requests sent so far, and the actions the panel emitted. The tests change
 * that state while the panel runs, let time pass and look at the text, the picture and the
 * requests. Cleanup is collected in `ends`, so a failed test still unmounts its panel.
 */
import type { ComputerUsePermissionsStatus } from '@quillstead/types/computer-use'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import type { SurfaceInstance } from '../../workbench-surfaces/surfaces/surface-types.ts'
import { computerUseFrameDataUrl, fetchComputerUseFrame } from './computer-use-client.ts'
import WorkbenchComputerSurface from './WorkbenchComputerSurface.vue'

/**
 * The second display is the primary one, so a panel that just took the first would fail the tests.
 */
const DISPLAYS = ['1', '2'].map((displayId) => ({
  kind: 'display',
  targetId: `display:${displayId}`,
  displayId,
  name: `Display ${displayId}`,
  isPrimary: displayId === '2',
}))
/**
 * With an empty title the window is told apart by its id, as 'Labels · 7'.
 */
const WINDOW = { kind: 'window', targetId: 'window:7', windowId: '7', appName: 'Labels', windowTitle: '' }

const ends: (() => void)[] = []
afterEach(() => {
  vi.useRealTimers()
  // `splice` empties the list while handing it over, so no panel is unmounted twice.
  for (const end of ends.splice(0)) end()
})

/**
 * The default resource names no listed target, which makes the panel fall back to the primary
 * display.
 */
async function open({ accessibility = 'granted', displays = DISPLAYS, resourceId = 'display:gone' } = {}) {
  await setInterfaceLocale('en-US')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  // Looked up at each call of the bridge, so a test can replace `capture` or a permission after
  // mounting.
  const state = {
    accessibility: { state: accessibility },
    capture: async (): Promise<object> => ({ base64Png: 'AAAA' }),
  }
  const { calls } = installDesktopBridge(({ command }) => {
    // Without displays the window is left out too, so there is nothing to select.
    if (command === 'computer_use_list_targets') return { displays, windows: displays.length > 0 ? [WINDOW] : [] }
    if (command === 'computer_use_capture_frame') return state.capture()
    return { screenRecording: { state: 'granted' }, ...state } as unknown as ComputerUsePermissionsStatus
  })
  const actions: unknown[] = []
  const instance = { input: { resourceId }, viewState: {} } as SurfaceInstance
  const runtime = { updateViewState: vi.fn<(patch: object) => void>(), collapse() {} }
  const root = document.createElement('div')
  document.body.append(root)
  const onAction = (action: unknown) => actions.push(action)
  const app = createApp(() => h(WorkbenchComputerSurface, { instance, runtime, onAction }))
  app.mount(root)
  ends.push(() => {
    app.unmount()
    root.remove()
  })
  const captured = () =>
    calls.flatMap(({ command, payload }) =>
      command === 'computer_use_capture_frame' ? (payload as { request: object }).request : [],
    )
  // Searches the whole document, not just `root`, and gives undefined for an unknown label, so
  // that a click on it throws.
  const button = (label: string) =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === label)!
  // While timers are faked, `vi.waitFor` moves the clock on between its tries, so waiting here
  // also costs the panel a little time.
  const until = (text: string) => vi.waitFor(() => expect(root.textContent).toContain(text))
  return { state, captured, actions, root, runtime, button, until }
}

test('the primary display is watched until the user looks elsewhere, and again when they say so', async () => {
  const { captured, root, runtime, button, until } = await open()
  await until('Supervising')
  expect(root.textContent).toContain('Display 2')
  expect(captured()).toEqual([expect.objectContaining({ scopeType: 'display', displayId: '2', preview: true })])
  expect(root.querySelector('img')?.src).toBe('data:image/png;base64,AAAA')
  // One picture came at the start and one more within these four seconds.
  await vi.advanceTimersByTimeAsync(4000)
  expect(captured()).toHaveLength(2)

  window.dispatchEvent(new Event('blur'))
  await until('Supervision is paused')
  // Long enough for two more pictures if the pause didn't hold.
  await vi.advanceTimersByTimeAsync(9000)
  expect(captured()).toHaveLength(2)
  button('Resume supervision').click()
  await until('Supervising')
  // Resuming takes a picture at once, without waiting for the next interval.
  expect(captured()).toHaveLength(3)
  expect(runtime.updateViewState).toHaveBeenLastCalledWith({ payload: { observationPaused: false } })
})

test('a picture that arrives late stands under no other name, and undoes no pause', async () => {
  const { state, captured, root, button, until } = await open()
  await until('Supervising')
  // Held open by hand, so the target can be switched while its picture is still on the way.
  const late = Promise.withResolvers<object>()
  state.capture = () => late.promise
  await vi.advanceTimersByTimeAsync(4000)
  await until('Reading frame')
  expect(button('Confirm switch and authorize again').disabled).toBe(true)
  root.querySelector<HTMLButtonElement>('[role=combobox]')!.click()
  // Two displays and then the window, so index 2 below is the window.
  await vi.waitFor(() => expect(document.querySelectorAll('[role=option]')).toHaveLength(3))
  document.querySelectorAll<HTMLButtonElement>('[role=option]')[2]!.click()
  await vi.waitFor(() => expect(button('Confirm switch and authorize again').disabled).toBe(false))
  button('Confirm switch and authorize again').click()
  state.capture = async () => ({ frameUrl: 'quillstead-attachment://b' })
  // The picture of the display arrives after the switch; the image must end up as the window's,
  // not as BBBB.
  late.resolve({ base64Png: 'BBBB' })
  await vi.waitFor(() => expect(root.querySelector('img')?.src).toBe('quillstead-attachment://b'))
  expect(captured().at(-1)).toMatchObject({ scopeType: 'window', windowId: '7' })
  expect(root.textContent).toContain('Labels · 7')

  const failing = Promise.withResolvers<object>()
  state.capture = () => failing.promise
  await vi.advanceTimersByTimeAsync(4000)
  button('Pause frame').click()
  // The request fails after the pause, and the panel must still say that it is paused.
  failing.reject(new Error('gone'))
  await vi.advanceTimersByTimeAsync(10)
  await until('Paused')
})

test('an emergency stop is told once, and again only when it had no effect', async () => {
  const { actions, button, until } = await open({ displays: [] })
  await until('No target selected')
  button('Emergency stop').click()
  // The second click comes before any answer and must add no action.
  button('Emergency stop').click()
  expect(actions).toEqual([{ type: 'computer.stop', reason: 'emergency_stop' }])
  await until('Stopping')
  // After ten seconds without an effect the button works again, so the next click makes the second
  // action.
  await vi.advanceTimersByTimeAsync(10_000)
  await until('Paused')
  button('Emergency stop').click()
  expect(actions).toHaveLength(2)
})

test('a missing permission is named, and looked for again when the user comes back', async () => {
  const { state, captured, until } = await open({ accessibility: 'denied' })
  await until('Missing: Accessibility')
  // Not a single picture is asked for while a permission is missing.
  expect(captured()).toEqual([])
  state.accessibility.state = 'granted'
  window.dispatchEvent(new Event('focus'))
  await until('Supervising')
})

test('outside of the application nothing is asked', async () => {
  // Takes away the stubbed globals, after which the client no longer finds a desktop and rejects
  // before it asks.
  vi.unstubAllGlobals()
  await expect(fetchComputerUseFrame()).rejects.toThrow('当前环境不支持 Computer Use 宿主命令，请在桌面端使用')
  expect(computerUseFrameDataUrl({ frameUrl: 'quillstead-attachment://a' })).toBe('')
})
