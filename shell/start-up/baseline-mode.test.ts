/*
 * Tests the baseline run through a whole shell room, once to a measured start with exit code 0 and
 * once to a window that closes too early, with exit code 1. The last test takes the probe alone
 * and gives it a clock of its own.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, it, vi } from 'vitest'
import { createQuillsteadVNextBaselineProbe } from '../probes/baseline-probe.ts'
import * as neighbours from './neighbours.ts'
import { createShellRoom, eventually } from './shell-room.fixture.ts'

vi.mock('./neighbours.ts', { spy: true })

/**
 * Standard output is where the measurement is printed. The spy lets writes through until the first
 * test silences them.
 */
const write = vi.spyOn(process.stdout, 'write')

/**
 * The blank text trims to length 0, so the page measures as `[1, 0, 1]`: one element, no text, one
 * image. That is just enough to count as showing something.
 */
const contentful = { getElementById: () => ({ childElementCount: 1 }), body: { innerText: ' ' }, images: [{}] }

it('measures one cold start, leaves the key store alone and quits', async () => {
  const room = await createShellRoom({ env: { QUILLSTEAD_VNEXT_BASELINE: '1' } })
  const image = path.join(room.folder, 'shots/start.png')
  // Set after the room is made, because the path lies in its folder. The surrounding spaces check
  // that the path is trimmed.
  room.process.env.QUILLSTEAD_VNEXT_BASELINE_SCREENSHOT_PATH = ` ${image} `
  write.mockImplementation(() => true)
  // Gives the page of the first window the document that the readiness script measures.
  room.host.answers.load = () => room.host.windows.all()[0]?.page.messages.expose('document', contentful)
  await room.start()
  await eventually(() => expect(room.exitCodes).toEqual([0]))
  // Other code may write to standard output too, so the lines of the probe are picked out. They
  // must be collected before the reset, which clears the recorded calls.
  const printed = write.mock.calls.map(([line]) => String(line)).filter((line) => line.includes('vnext-baseline'))
  write.mockReset()

  expect(printed).toHaveLength(1)
  expect(JSON.parse(printed[0]?.replace('[quillstead-vnext-baseline] ', '') ?? '')).toMatchObject({
    metric: 'cold_start_renderer_ready',
    electron: '1.0.0',
    channel: 'development',
    window: { width: 1440, height: 960 },
  })
  // A PNG file starts with one byte that isn't a letter, followed by the letters `PNG` in bytes 1
  // to 3.
  expect((await readFile(image)).subarray(1, 4).toString()).toBe('PNG')
  expect(neighbours.createModelCredentialStore).toHaveBeenCalledWith(
    expect.objectContaining({ mode: 'diagnostic-disabled' }),
  )
})

it('fails when the window closes before it shows anything', async () => {
  const room = await createShellRoom({ env: { QUILLSTEAD_VNEXT_BASELINE: '1' } })
  await room.start()
  // The page has loaded but shows nothing, so the wait for readiness is still going on when the
  // window closes.
  await eventually(() => expect(room.host.windows.all()[0]?.page.isLoading()).toBe(false))
  // Another window keeps the application from ending for that reason.
  await room.bridge().invokeResult('desktop_open_new_window')
  room.host.windows.all()[0]?.close()
  await eventually(() => expect(room.exitCodes).toEqual([1]))
  expect(room.logged('[quillstead-vnext-baseline] renderer readiness failed')).toMatchObject([
    [{ message: 'Main window closed before renderer readiness' }],
  ])
})

it('reports once, whatever the clock says', () => {
  const lines: string[] = []
  const options = { env: { QUILLSTEAD_VNEXT_BASELINE: '1' }, write: (line: string) => void lines.push(line) }
  // The clock stands 500 ms before the start. The duration is reported as 0 and not as -500.
  const probe = createQuillsteadVNextBaselineProbe({ ...options, startedAtMs: 2000, now: () => 1500 })
  const event = { duration_ms: 0, completed_at_ms: 1500, channel: 'unknown', window: { width: 0, height: 0 } }
  expect(probe.rendererReady()).toMatchObject(event)
  expect(probe.rendererReady()).toBeNull()
  expect(lines).toHaveLength(1)

  // A start that isn't a number is replaced by the present time, here 700.
  const unclear = createQuillsteadVNextBaselineProbe({ ...options, startedAtMs: NaN, now: () => 700 })
  expect(unclear.rendererReady()).toMatchObject({ started_at_ms: 700 })
  // `1` switches the probe on; `true` doesn't.
  expect(createQuillsteadVNextBaselineProbe({ env: { QUILLSTEAD_VNEXT_BASELINE: 'true' } }).enabled).toBe(false)
})
