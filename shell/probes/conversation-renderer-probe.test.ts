/*
 * Tests the conversation probe in two settings: inside a whole shell, from the loaded address to
 * the saved screenshot and the exit, and alone with a fake application and log. The lone probes
 * poll every millisecond, so a few milliseconds of waiting leave time for further rounds. Results
 * count by page id, and the tests send them both before and during the wait.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, it, vi } from 'vitest'
import type { HostWindow } from '../host/desktop-host.ts'
import { createShellRoom, eventually } from '../start-up/shell-room.fixture.ts'
import {
  createQuillsteadConversationRendererProbe,
  QUILLSTEAD_CONVERSATION_RENDERER_PROBE_SCHEMA,
  QUILLSTEAD_CONVERSATION_WORKBENCH_PROBE_SCHEMA,
} from './conversation-renderer-probe.ts'

const ON = { QUILLSTEAD_CONVERSATION_PERFORMANCE_PROBE: '1' }
/**
 * Valid sample and row count, but not yet the last frame; `settled` adds that and so can end the
 * wait.
 */
const result = { sample: { schema: QUILLSTEAD_CONVERSATION_RENDERER_PROBE_SCHEMA }, mountedRows: 12 }
const settled = { ...result, finalFrameVisible: true }

function createProbe(env: NodeJS.ProcessEnv = {}, timeoutMs = 60_000) {
  const log = vi.fn<(line: string) => void>()
  const app = { gpuFeatures: async () => ({ rasterization: 'enabled' }), quit: vi.fn<() => void>() }
  const probe = createQuillsteadConversationRendererProbe({
    app,
    env: { ...ON, ...env },
    logger: { log },
    pollIntervalMs: 1,
    timeoutMs,
  })
  return { probe, log, app }
}

const page = { id: 7 }
/**
 * A cast: the lone probe reads nothing of the window but its page id and whether it is destroyed.
 */
const openWindow = { page, isDestroyed: () => false } as HostWindow

it('measures in place of the application, keeps the evidence and quits', async () => {
  const room = await createShellRoom({ env: { ...ON, QUILLSTEAD_CONVERSATION_PROBE_MODE: 'workbench' } })
  const image = path.join(room.folder, 'shots/end.png')
  // The folder is known only once the room exists, so the path is added afterwards, before the
  // start. The spaces around it have to be trimmed.
  room.process.env.QUILLSTEAD_CONVERSATION_PERFORMANCE_SCREENSHOT_PATH = ` ${image} `
  await room.start()
  const { url } = await eventually(() => room.host.windows.all()[0]!.page)
  expect(url).toBe('quillstead://app/conversation-probe/conversation-workbench-performance-probe.html')
  const sample = { schema: QUILLSTEAD_CONVERSATION_WORKBENCH_PROBE_SCHEMA, inputs: [8] }
  await eventually(() => room.bridge()).then((bridge) => {
    bridge.reportConversationPerformanceProbeProgress({ stage: 'typed', updateCount: 1, elapsedMs: 2 })
    // `sample` replaces the renderer's one, whose schema would be refused in workbench mode.
    bridge.reportConversationPerformanceProbe({ ...settled, sample })
  })
  await eventually(() => expect(room.exitCodes).toEqual([0]))
  const printed = room.lines.map(([line]) => line)
  expect(printed).toContain(
    '[quillstead-conversation-renderer-progress] {"elapsedMs":2,"stage":"typed","updateCount":1}',
  )
  expect(printed).toContain(
    `[quillstead-conversation-renderer-performance] ${JSON.stringify({ ...sample, gpuFeatureStatus: {} })}`,
  )
  // Bytes 1 to 3 of a PNG file spell its name; byte 0 isn't a letter.
  expect((await readFile(image)).subarray(1, 4).toString()).toBe('PNG')
})

it('waits until the page shows its last frame', async () => {
  const { probe, app } = createProbe()
  // Left unawaited so that the wait is already running while the results come in.
  const loaded = probe.rendererLoaded(openWindow)
  // Each fails one condition: the last frame, a row count within 40, and any rows at all.
  for (const early of [result, { ...settled, mountedRows: 41 }, { ...settled, mountedRows: 0 }]) {
    probe.observeResult(page, early)
    await new Promise((resolve) => setTimeout(resolve, 5))
    expect(app.quit).not.toHaveBeenCalled()
  }
  // An error from page 8 mustn't end the wait for page 7.
  probe.observeResult({ id: 8 }, { error: 'Another page' })
  probe.observeResult(page, settled)
  expect(await loaded).toEqual({ ...result.sample, gpuFeatureStatus: { rasterization: 'enabled' } })
  expect(app.quit).toHaveBeenCalledOnce()
})

it.each([
  [{ ...settled, error: 'No rows' }, 'Conversation renderer probe failed: No rows'],
  [{ sample: { schema: 'other' } }, 'Unexpected conversation renderer probe schema: other'],
  [
    result,
    'Conversation renderer visual evidence did not converge: ' +
      '{"maximumMountedRows":40,"mountedRows":12,"visualEvidenceMarker":""}',
  ],
  [undefined, 'Conversation renderer probe exceeded 30ms without a renderer result'],
])('fails with %j', async (envelope, message) => {
  const { probe, app } = createProbe({}, 30)
  // The result is stored before the wait begins, which shows that an early report isn't lost;
  // `undefined` is no object and is turned away.
  expect(probe.observeResult(page, envelope)).toBe(envelope !== undefined)
  await expect(probe.rendererLoaded(openWindow)).rejects.toThrow(message)
  expect(app.quit).not.toHaveBeenCalled()
})

it('reads its settings strictly', async () => {
  const urlWith = (env: NodeJS.ProcessEnv, base = 'quillstead://app/') => createProbe(env).probe.rendererUrl(base)
  const renderer = 'quillstead://app/conversation-probe/conversation-performance-probe.html'
  const soak = {
    QUILLSTEAD_CONVERSATION_SOAK_DURATION_MS: '3000',
    QUILLSTEAD_CONVERSATION_SOAK_UPDATE_INTERVAL_MS: '5',
  }
  expect(urlWith({ QUILLSTEAD_CONVERSATION_PROBE_MODE: 'Workbench' })).toBe(renderer)
  expect(urlWith(soak)).toBe(`${renderer}?soakDurationMs=3000&soakUpdateIntervalMs=5`)
  // An unreadable duration counts as 0, and without a duration the update interval is left out
  // too.
  expect(urlWith({ ...soak, QUILLSTEAD_CONVERSATION_SOAK_DURATION_MS: 'long' })).toBe(renderer)
  // Only the `quillstead:` scheme has its path replaced.
  expect(urlWith({}, 'http://localhost:5173/')).toBe('http://localhost:5173/')

  const { probe: off } = createProbe({ QUILLSTEAD_CONVERSATION_PERFORMANCE_PROBE: 'true' })
  expect([off.enabled, off.rendererUrl('quillstead://app/')]).toEqual([false, 'quillstead://app/'])
  expect([off.observeResult(page, settled), await off.rendererLoaded(openWindow)]).toEqual([false, undefined])

  const { probe, log } = createProbe()
  const progress = { stage: 'typed', updateCount: 1, elapsedMs: 2 }
  for (const fault of [{ stage: '  ' }, { updateCount: -1 }, { elapsedMs: Number.NaN }]) {
    expect(probe.observeProgress(page, { ...progress, ...fault })).toBe(false)
  }
  expect(log).not.toHaveBeenCalled()
})
