/*
 * Loads a measuring page in place of the application, waits for its result and prints it as
 * evidence. `rendererUrl` picks the page, `observeResult` stores what pages send under their id,
 * and `rendererLoaded` polls that store until the window's page has sent a fitting sample, then
 * logs it, takes a screenshot if asked and quits. The two sides meet only in the store, so a
 * result may come before the wait starts. While the probe is off, the address stays as it was and
 * the other calls do nothing.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { HostApp, HostPage, HostWindow } from '../host/desktop-host.ts'

export const QUILLSTEAD_CONVERSATION_RENDERER_PROBE_SCHEMA =
  'quillstead.desktop.conversation-packaged-renderer.sample.v1'
export const QUILLSTEAD_CONVERSATION_WORKBENCH_PROBE_SCHEMA =
  'quillstead.desktop.conversation-packaged-workbench.sample.v1'
export const QUILLSTEAD_CONVERSATION_RENDERER_PROBE_PREFIX = '[quillstead-conversation-renderer-performance]'
export const QUILLSTEAD_CONVERSATION_RENDERER_PROGRESS_PREFIX = '[quillstead-conversation-renderer-progress]'

/** What a probe page reports at its end: a sample, or why there is none. */
export interface ConversationProbeResultEnvelope {
  /**
   * Messages are stored with no check beyond being an object, so the fields are tested where they
   * are used.
   */
  sample?: { schema: string; visualEvidenceMarker?: string } & Readonly<Record<string, unknown>>
  /** Rows of the timeline in the page's document. */
  mountedRows?: number
  finalFrameVisible?: boolean
  error?: string
}

export interface ConversationRendererProbeOptions {
  app: Pick<HostApp, 'gpuFeatures' | 'quit'>
  captureScreenshot?: (window: HostWindow, path: string) => Promise<void>
  env?: NodeJS.ProcessEnv
  /** Of the console only `log` always reaches the terminal. */
  logger?: Pick<Console, 'log'>
  pollIntervalMs?: number
  timeoutMs?: number
}

export interface ConversationRendererProbe {
  readonly enabled: boolean
  readonly mode: 'renderer' | 'workbench'
  /** What the main window loads: the base itself while the probe is off. */
  rendererUrl(baseUrl: string): string
  /** Keeps the newest result of each page. Answers whether it is one. */
  observeResult(sender: Pick<HostPage, 'id'>, envelope: unknown): boolean
  observeProgress(sender: Pick<HostPage, 'id'>, progress: unknown): boolean
  /** Waits for the result of the window's page, logs it and quits. Undefined while the probe is off. */
  rendererLoaded(window: HostWindow): Promise<Readonly<Record<string, unknown>> | undefined>
}

/** More would mean that the timeline draws rows which nobody sees. */
const MAX_MOUNTED_ROWS = 40
const MIN_SOAK_GRACE_MS = 10_000
const CLOSED = 'Conversation renderer probe window closed before completion'

/** Has the main window show a page that measures long conversations, in place of the application. */
export function createQuillsteadConversationRendererProbe({
  app,
  captureScreenshot,
  env = process.env,
  logger = console,
  pollIntervalMs = 50,
  timeoutMs = 60_000,
}: ConversationRendererProbeOptions): ConversationRendererProbe {
  const { enabled, mode, screenshotPath, soak } = readSettings(env)
  // A soak stretches the limit and never shortens it: 3000 ms with the default grace of 120000
  // makes 123000, above the usual 60000.
  const budgetMs = soak.durationMs > 0 ? Math.max(timeoutMs, soak.durationMs + soak.graceMs) : timeoutMs
  // Newest envelope by page id. The wait removes an entry once it has used it up, by success or by
  // a reported error.
  const envelopes = new Map<number, ConversationProbeResultEnvelope>()

  async function waitForSample(window: HostWindow) {
    // A monotonic clock, so a change of the system time doesn't move the deadline.
    const deadline = performance.now() + budgetMs
    const { id } = window.page
    let unsettled: object | undefined
    while (performance.now() < deadline) {
      // Checked in each round, since a closed window would otherwise run into the time limit and
      // report the wrong cause.
      if (window.isDestroyed()) throw new Error(CLOSED)
      const envelope = envelopes.get(id)
      if (typeof envelope?.error === 'string' && envelope.error.trim() !== '') {
        envelopes.delete(id)
        throw new Error(`Conversation renderer probe failed: ${envelope.error}`)
      }
      if (envelope?.sample) {
        // A foreign schema fails at once, while a sample that doesn't show the timeline yet may be
        // replaced by a later one.
        requireSchema(envelope.sample.schema, mode)
        if (showsTimeline(envelope)) {
          envelopes.delete(id)
          return envelope.sample
        }
        // Kept for the message at the deadline, which then tells a page that never settled from
        // one that never reported.
        unsettled = visualState(envelope)
      }
      await sleep(pollIntervalMs)
    }
    throw new Error(
      unsettled
        ? `Conversation renderer visual evidence did not converge: ${JSON.stringify(unsettled)}`
        : `Conversation renderer probe exceeded ${budgetMs}ms without a renderer result`,
    )
  }

  return {
    enabled,
    mode,

    rendererUrl(baseUrl) {
      if (!enabled) return baseUrl
      const url = new URL(baseUrl)
      // Another base, such as one on localhost, keeps its own path but still gets the soak
      // parameters.
      if (url.protocol === 'quillstead:') url.pathname = PAGES[mode]
      if (soak.durationMs > 0) {
        url.searchParams.set('soakDurationMs', String(soak.durationMs))
        if (soak.updateIntervalMs > 0) url.searchParams.set('soakUpdateIntervalMs', String(soak.updateIntervalMs))
      }
      return url.href
    },

    observeResult({ id }, envelope) {
      if (!enabled || !Number.isInteger(id) || !isRecord(envelope)) return false
      envelopes.set(id, envelope)
      return true
    },

    observeProgress({ id }, progress) {
      if (!enabled || !Number.isInteger(id) || !isRecord(progress)) return false
      const { elapsedMs, stage, updateCount } = progress
      if (typeof stage !== 'string' || stage.trim() === '' || !isAmount(updateCount) || !isAmount(elapsedMs)) {
        return false
      }
      // Rebuilt from the three checked fields, so nothing else that a page sends gets into the
      // log.
      const line = JSON.stringify({ elapsedMs, stage, updateCount })
      logger.log(`${QUILLSTEAD_CONVERSATION_RENDERER_PROGRESS_PREFIX} ${line}`)
      return true
    },

    async rendererLoaded(window) {
      if (!enabled) return undefined
      const sample = await waitForSample(window)
      const evidence = { ...sample, gpuFeatureStatus: await app.gpuFeatures() }
      logger.log(`${QUILLSTEAD_CONVERSATION_RENDERER_PROBE_PREFIX} ${JSON.stringify(evidence)}`)
      if (screenshotPath && captureScreenshot) {
        // Asked again because the window may have closed during the wait for the GPU features.
        if (window.isDestroyed()) throw new Error(CLOSED)
        await captureScreenshot(window, screenshotPath)
      }
      // Last, so that the log and the screenshot are done. A failure above rejects without
      // quitting.
      app.quit()
      return evidence
    },
  }
}

const PAGES = {
  renderer: '/conversation-probe/conversation-performance-probe.html',
  workbench: '/conversation-probe/conversation-workbench-performance-probe.html',
}

const SCHEMAS = {
  renderer: QUILLSTEAD_CONVERSATION_RENDERER_PROBE_SCHEMA,
  workbench: QUILLSTEAD_CONVERSATION_WORKBENCH_PROBE_SCHEMA,
}

/**
 * The grace is 120000 when unset, zero or unreadable, and at least 10000 otherwise: a setting of
 * 5000 becomes 10000. Switches are matched exactly, so `Workbench` means the renderer mode.
 */
function readSettings(env: NodeJS.ProcessEnv) {
  return {
    enabled: env.QUILLSTEAD_CONVERSATION_PERFORMANCE_PROBE === '1',
    mode: env.QUILLSTEAD_CONVERSATION_PROBE_MODE === 'workbench' ? 'workbench' : 'renderer',
    screenshotPath: env.QUILLSTEAD_CONVERSATION_PERFORMANCE_SCREENSHOT_PATH?.trim(),
    soak: {
      durationMs: amountOf(env.QUILLSTEAD_CONVERSATION_SOAK_DURATION_MS),
      updateIntervalMs: amountOf(env.QUILLSTEAD_CONVERSATION_SOAK_UPDATE_INTERVAL_MS),
      graceMs: Math.max(MIN_SOAK_GRACE_MS, Number(env.QUILLSTEAD_CONVERSATION_SOAK_TIMEOUT_GRACE_MS) || 120_000),
    },
  } as const
}

/** Zero for whatever is no amount. */
function amountOf(text: string | undefined): number {
  const value = Number(text)
  return Number.isFinite(value) ? Math.max(0, value) : 0
}

function requireSchema(schema: string, mode: keyof typeof SCHEMAS): void {
  if (schema !== SCHEMAS[mode]) throw new Error(`Unexpected conversation renderer probe schema: ${schema}`)
}

function showsTimeline({ mountedRows, finalFrameVisible }: ConversationProbeResultEnvelope): boolean {
  // 1 to 40 rows pass. Zero fails although it is an amount, since an empty timeline shows nothing
  // to measure.
  return isAmount(mountedRows) && mountedRows > 0 && mountedRows <= MAX_MOUNTED_ROWS && finalFrameVisible === true
}

function visualState({ sample, mountedRows, finalFrameVisible }: ConversationProbeResultEnvelope): object {
  return {
    maximumMountedRows: MAX_MOUNTED_ROWS,
    finalFrameVisible,
    mountedRows,
    visualEvidenceMarker: sample?.visualEvidenceMarker ?? '',
  }
}

/**
 * NaN and infinity have the type number too, hence the second test.
 */
function isAmount(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}

function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null
}
