import { expect, onTestFinished, test, vi } from 'vitest'
import { connectDisplay } from '../../platform/x11/connection.ts'
import { pictureOfScreen } from '../../platform/x11/pictures.ts'
import { readPng } from '../../platform/x11/read-png.ts'
import { startApplication } from '../shell/application-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { startWindowManager } from './window-manager.ts'

const FIELD = `document.querySelector('input[type=email], input')`
/** Within the ring that runs along the edge of the screen. */
const EDGE = { x: 1, y: 450 }
const TEXT = 'ünï@你好.example'

test('the agent’s actions are marked on the screen, in no picture, and in nobody’s way', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (!display) return skip('Xvfb is missing')
  // For the shell and for all that it starts.
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  if (!(await startWindowManager(process.env, onTestFinished))) return skip('openbox is missing')
  const { page, call, quit } = await startApplication(await temporaryFolder(), undefined, { headless: false })
  const x = await connectDisplay(display, (error) => expect.fail(error.message))
  onTestFinished(x.close)
  const edge = async () => [...(await pictureOfScreen(x, { ...EDGE, width: 1, height: 1 })).samples]

  await vi.waitFor(async () => expect(await page.evaluate(`Boolean(${FIELD})`)).toBe(true))
  expect(await call('device_tool_provider_status', { tool: 'computer_use' })).toMatchObject({
    supported: true,
    installed: true,
    error: null,
  })
  expect(await call('computer_use_get_permissions_status', {})).toMatchObject({ controlAllowed: true })
  const windows = await call<Record<'x' | 'y' | 'width' | 'height', number>[]>('computer_use_list_windows', {})
  expect(windows).toHaveLength(1)
  const field = await page.evaluate<{ x: number; y: number }>(`(() => {
    const { left, top, width, height } = ${FIELD}.getBoundingClientRect()
    return { x: left + width / 2 - innerWidth / 2, y: top + height / 2 - innerHeight }
  })()`)
  const [window] = windows
  const point = { x: window!.x + window!.width / 2 + field.x, y: window!.y + window!.height + field.y }
  const before = await edge()

  const act = (request: object) => call('computer_use_perform_action', { request: { ...request, hideAfterMs: 0 } })
  expect(await act({ action: 'click', point })).toMatchObject({ status: 'ok' })
  const accent = await page.evaluate<string>(
    `getComputedStyle(document.documentElement).getPropertyValue('--ds-accent')`,
  )
  await vi.waitFor(async () => expect(`#${Buffer.from(await edge()).toString('hex')}`).toBe(accent))
  await vi.waitFor(async () => expect(await page.evaluate(`document.activeElement === ${FIELD}`)).toBe(true))
  await act({ action: 'type', text: TEXT })
  await vi.waitFor(async () => expect(await page.evaluate(`${FIELD}.value`)).toBe(TEXT))
  expect(await call('computer_use_list_windows', {})).toHaveLength(1)

  const { base64Png } = await call<{ base64Png: string }>('computer_use_capture_frame', { request: { preview: true } })
  const picture = readPng(Buffer.from(base64Png, 'base64'))
  const start = (EDGE.y * picture.width + EDGE.x) * picture.channels
  expect([...picture.samples.subarray(start, start + 3)]).toEqual(before)
  expect(await edge()).toEqual(before)
  // The next mark comes up again.
  await act({ action: 'click', point })
  await vi.waitFor(async () => expect(`#${Buffer.from(await edge()).toString('hex')}`).toBe(accent))
  await quit()
})
