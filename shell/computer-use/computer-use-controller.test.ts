import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getLocalAttachment, storeLocalAttachment } from '../attachments/local-attachment-store.ts'
import { createComputerUseController } from './computer-use-controller.ts'
import { runComputerUseHelper } from './helper-process.ts'

const NOW = '2026-03-01T10:15:30.123Z'
const PICTURE = Buffer.from('a picture')

async function setUp(helper = 'exit 3') {
  const folder = await mkdtemp(join(tmpdir(), 'computer-use-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const path = join(folder, 'helper')
  await writeFile(path, `#!/bin/sh\n${helper}\n`)
  await chmod(path, 0o755)
  const host = createMemoryHost()
  const warn = vi.fn<(line: string) => void>()
  const run = vi.fn<typeof host.processes.run>(async () => ({ stdout: '', stderr: '' }))
  const controller = createComputerUseController({
    screen: host.screen,
    execFileAsync: run,
    computerUseHelperPath: () => path,
    storeLocalAttachment,
    getLocalAttachment,
    getUserDataRoot: () => folder,
    now: () => NOW,
    logger: { warn },
  })
  return { controller, host, folder, path, warn, run }
}

test.each([
  [`cat >/dev/null; echo ' {"ok": true, "result": [1]} '`, [1]],
  ['cat >/dev/null; echo 5', undefined],
  ['cat', undefined],
])('the helper that does %j succeeds', async (script, result) => {
  const { path } = await setUp(script)
  expect(await runComputerUseHelper(path, 'list_windows', {})).toEqual(result)
})

test.each([
  [`cat >/dev/null; echo '{"ok": false, "error": ""}'`, 'COMPUTER_USE_HELPER_FAILED: app_icon'],
  ['cat >/dev/null; exit 3', 'COMPUTER_USE_HELPER_EXIT_3'],
  ['cat >/dev/null; kill -9 $$', 'COMPUTER_USE_HELPER_EXIT_null'],
  ['cat >/dev/null; echo " no display " >&2; exit 1', 'no display'],
  ['cat >/dev/null; echo null', 'COMPUTER_USE_HELPER_BAD_JSON: '],
  ['cat >/dev/null; echo "{} {}"', 'COMPUTER_USE_HELPER_BAD_JSON: '],
])('the helper that does %j gives way to the fallback', async (script, reason) => {
  const { controller, warn } = await setUp(script)
  expect(await controller.runComputerUseHelperOrFallback('app_icon', {}, () => 'fallback')).toBe('fallback')
  expect(warn.mock.lastCall![0]).toContain(`[computer-use-helper] app_icon fallback: ${reason}`)
})

test('a helper that never answers is told to end, and one that never reads harms nobody', async () => {
  const { path, folder } = await setUp(`trap 'echo ended > "$0.ended"; exit' TERM; while :; do sleep 0.01; done`)
  const endless = runComputerUseHelper(path, 'ocr_snapshot', {}, { timeoutMs: 300 })
  await expect(endless).rejects.toThrow('COMPUTER_USE_HELPER_TIMEOUT: ocr_snapshot')
  await vi.waitFor(async () => expect(await readFile(join(folder, 'helper.ended'), 'utf8')).toBe('ended\n'))
  const deaf = await setUp('exec <&-; exit 3')
  await expect(runComputerUseHelper(deaf.path, 'ocr_snapshot', { text: 'x'.repeat(1 << 20) })).rejects.toThrow()
})

test('a captured frame is kept as an attachment, and found again for reading its text', async () => {
  const { controller, host } = await setUp()
  const thumbnail = { width: 1280, height: 900, png: async () => PICTURE }
  host.answers.sources = () => [{ id: 'screen:1', name: 'Screen', displayId: '1', icon: null, thumbnail }]
  const frame = await controller.captureComputerUseFrame({ display_id: 'unknown' })
  expect(frame).toMatchObject({ scope_type: 'desktop', displayId: '1', width: 1280, logicalWidth: 1280 })
  const stored = await controller.persistComputerUseFrame(frame)
  expect(stored).toMatchObject({ frame_id: stored.frameId, mimeType: 'image/png', captured_at: NOW })
  expect(stored).not.toHaveProperty('base64Png')
  expect(stored).not.toHaveProperty('base64_png')

  const picture = { base64Png: PICTURE.toString('base64'), mime_type: 'image/png' }
  for (const request of [
    { frameUrl: stored.frameUrl },
    { frame_id: stored.frameId },
    { localPath: stored.framePath },
  ]) {
    expect(await controller.withComputerUseOcrFramePayload(request)).toMatchObject({ request: picture })
  }
  // It would never end.
  await expect(controller.withComputerUseOcrFramePayload({ framePath: '/dev/zero' })).rejects.toThrow('NOT_READABLE')
  await expect(controller.withComputerUseOcrFramePayload({ frameId: '../x' })).rejects.toThrow()
  expect(await controller.withComputerUseOcrFramePayload({})).toEqual({ request: {} })

  expect(await controller.persistComputerUseFrame({ local_path: ' /a.png ' })).toMatchObject({ framePath: '/a.png' })
  await expect(controller.captureComputerUseFrame({ scopeType: 'window', windowId: '7' })).rejects.toThrow(
    'COMPUTER_USE_CAPTURE_SOURCE_NOT_FOUND',
  )
})

test('scripts get texts literally, never as their source', async () => {
  const { controller, run } = await setUp()
  const text = '-e "x\\y"\n你好'
  expect(await controller.performComputerUseAction({ action: 'type', text })).toMatchObject({
    status: 'ok',
    text_length: text.length,
    input_backend: expect.stringContaining('system_events'),
  })
  const [program, [option, script, given]] = run.mock.lastCall!
  expect([program, option, given]).toEqual(['/usr/bin/osascript', '-e', `=${text}`])
  expect(script).not.toContain('你好')

  await controller.performComputerUseAction({ action: 'hotkey', hotkey: 'hyper+Ctrl + alt+delete' })
  expect(run.mock.lastCall![1][1]).toContain('using {control down, option down}')
  expect(run.mock.lastCall![1][2]).toBe('=delete')
  const calls = run.mock.calls.length
  expect(await controller.performComputerUseAction({ action: 'click' })).toMatchObject({ status: 'unsupported' })
  expect(run).toHaveBeenCalledTimes(calls)
})

test('displays are told in device pixels', async () => {
  const { controller, host } = await setUp()
  const bounds = { x: -1512, y: 0, width: 1512, height: 982 }
  const display = { id: 7, bounds, scaleFactor: 2, rotation: 0, internal: true }
  host.answers.displays = () => [{ ...display, id: 1 }, display]
  const told = { id: '7', name: 'Display 2', x: -1512, width: 3024, height: 1964, isPrimary: false, isBuiltin: true }
  expect(controller.displayToInfo(display, 1)).toMatchObject(told)
})

test('an action that is stopped ends at once, is not tried in another way, and harms no later one', async () => {
  const { controller, folder } = await setUp(`trap 'echo ended > "$0.ended"; exit' TERM; cat > "$0.asked"
    while :; do sleep 0.01; done`)
  const fallback = vi.fn()
  const act = () => controller.runComputerUseHelperOrFallback('perform_action', {}, fallback, controller.actionSignal())
  for (let time = 0; time < 2; time++) {
    const stopped = expect(act()).rejects.toThrow('COMPUTER_USE_ACTION_STOPPED')
    await vi.waitFor(() => readFile(join(folder, 'helper.asked')))
    controller.stopActions()
    await stopped
    await vi.waitFor(() => readFile(join(folder, 'helper.ended')))
    await Promise.all(['asked', 'ended'].map((name) => rm(join(folder, `helper.${name}`))))
  }
  expect(fallback).not.toHaveBeenCalled()
})
