/*
 * Measures a cold start and ends the application afterwards. Readiness is found by polling the
 * page with a small script until it shows content, the window is gone or the deadline passes. When
 * the probe completes, its callback takes a screenshot if a path is given, and then quits whether
 * or not that worked. The conversation probe uses the same writer for its own screenshot.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { HostWindow } from '../host/desktop-host.ts'
import type { QuillsteadWindowManager } from '../windows/window-manager.ts'
import { createQuillsteadVNextBaselineProbe, type BaselineProbe } from './neighbours.ts'
import type { ShellStart } from './shell-start.ts'

export interface BaselineMode {
  probe: BaselineProbe
  /** Returns at once when the probe is off. */
  waitForVNextRendererReady(window?: HostWindow | null): Promise<void>
  captureVNextBaselineScreenshot(): Promise<void>
}

const READINESS_DEADLINE_MS = 30_000

/** A run that measures the cold start and then ends by itself. */
export function createBaselineMode(
  { host, process: shellProcess, logger, processStartedAtMs }: ShellStart,
  windowManager: Pick<QuillsteadWindowManager, 'getPrimary'>,
): BaselineMode {
  const { env } = shellProcess
  const probe = createQuillsteadVNextBaselineProbe({
    env,
    startedAtMs: processStartedAtMs,
    hostVersion: host.version,
    // Nobody awaits this chain, so it handles its own failure: exit code 1 is set and the quit
    // still follows. `setImmediate` lets the current turn end first.
    onComplete() {
      captureVNextBaselineScreenshot()
        .catch((error) => {
          logger.error('[quillstead-vnext-baseline] screenshot failed', error)
          shellProcess.exitCode = 1
        })
        .finally(() => setImmediate(host.app.quit))
    },
  })

  async function captureVNextBaselineScreenshot(): Promise<void> {
    // A path of blanks counts as none. Without a path or a window the run ends without a picture,
    // and that isn't a failure.
    const outputPath = env.QUILLSTEAD_VNEXT_BASELINE_SCREENSHOT_PATH?.trim()
    const window = windowManager.getPrimary()
    if (!outputPath || !window) return
    // The window may close during this pause, hence the second check after it.
    await sleep(250)
    if (window.isDestroyed()) return
    await writeScreenshot(window, outputPath)
    logger.info('[quillstead-vnext-baseline] screenshot', { outputPath })
  }

  return {
    probe,
    captureVNextBaselineScreenshot,
    // The default replaces `undefined` but not `null`. With the probe on, an explicit null is
    // therefore reported as a closed window.
    async waitForVNextRendererReady(window = windowManager.getPrimary()) {
      if (!probe.enabled) return
      // `performance.now()` doesn't jump when the system clock is set, so such a change can't
      // shorten or stretch the wait.
      const deadline = performance.now() + READINESS_DEADLINE_MS
      while (performance.now() < deadline) {
        // Must come before the measurement, which turns every error into "not yet". Without this
        // check a closed window would be polled until the deadline.
        if (!window || window.isDestroyed()) throw new Error('Main window closed before renderer readiness')
        if (await showsSomething(window)) return
        await sleep(100)
      }
      throw new Error(`Renderer did not produce meaningful content within ${READINESS_DEADLINE_MS}ms`)
    },
  }
}

/** For the conversation probe, whose page has settled already. */
export async function captureProbeScreenshot(window: HostWindow, outputPath: string): Promise<void> {
  await sleep(100)
  await writeScreenshot(window, outputPath)
}

async function writeScreenshot({ page }: HostWindow, outputPath: string): Promise<void> {
  const image = await page.capturePng()
  // The picture is taken before the disk is touched, so a failed capture leaves no empty folder.
  await mkdir(path.dirname(outputPath), { recursive: true })
  await writeFile(outputPath, image)
}

/**
 * Runs as text inside the page and can't use anything from this module. A missing element or body
 * counts as 0.
 */
const MEASURE_CONTENT = `[
  document.getElementById('app')?.childElementCount ?? 0,
  document.body?.innerText.trim().length ?? 0,
  document.images.length,
]`

async function showsSomething({ page }: HostWindow): Promise<boolean> {
  try {
    const [elements, textLength, images] = await page.evaluate<[number, number, number]>(MEASURE_CONTENT)
    // An `app` element with children alone isn't enough: `[3, 0, 0]` is still an empty frame,
    // while `[1, 0, 1]` and `[1, 5, 0]` are ready.
    return elements > 0 && (textLength > 0 || images > 0)
  } catch {
    // The document is being replaced, or the window has just closed.
    return false
  }
}
