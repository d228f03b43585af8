import type { DesktopBridge } from '@quillstead/types/desktop-bridge'

/** What both probe pages do alike: they report to the shell, and stream for as long as they are told. */

export interface ProbeProgress {
  stage: string
  updateCount: number
  elapsedMs: number
}

export interface Soak {
  updateCount: number
  longestUpdateMs: number
  heapGrowthBytes: number
}

/** Reports what the page has measured, or why it couldn't. */
export async function runProbe(
  measure: () => Promise<{ sample: object; mountedRows: number; finalFrameVisible: boolean }>,
): Promise<void> {
  const shell = realShell()
  try {
    shell.reportConversationPerformanceProbe(await measure())
  } catch (error) {
    shell.reportConversationPerformanceProbe({ error: error instanceof Error ? error.message : String(error) })
  }
}

export function reportProgress(progress: ProbeProgress): void {
  realShell().reportConversationPerformanceProbeProgress(progress)
}

const PROGRESS_INTERVAL_MS = 60_000

/** Updates the page again and again when its address asks for that. */
export async function soakAsTold(update: (count: number) => Promise<void>): Promise<Soak | undefined> {
  const query = new URLSearchParams(location.search)
  const durationMs = Number(query.get('soakDurationMs'))
  const intervalMs = Number(query.get('soakUpdateIntervalMs'))
  if (!(durationMs > 0)) return undefined
  const start = performance.now()
  const heapBefore = heapBytes()
  let updateCount = 0
  let longestUpdateMs = 0
  let nextProgress = PROGRESS_INTERVAL_MS
  for (let elapsedMs = 0; elapsedMs < durationMs; elapsedMs = performance.now() - start) {
    const updateStart = performance.now()
    await update(updateCount++)
    longestUpdateMs = Math.max(longestUpdateMs, performance.now() - updateStart)
    if (elapsedMs >= nextProgress) {
      reportProgress({ stage: 'soak', updateCount, elapsedMs })
      nextProgress += PROGRESS_INTERVAL_MS
    }
    await new Promise((resolve) => setTimeout(resolve, intervalMs))
  }
  return { updateCount, longestUpdateMs, heapGrowthBytes: Math.max(0, heapBytes() - heapBefore) }
}

/** Whether the text comes to stand in view, in the last row of the timeline. */
export async function showsAtEnd(viewport: Element, text: string): Promise<boolean> {
  const deadline = performance.now() + 1000
  while (performance.now() < deadline) {
    await nextFrame()
    const last = [...viewport.querySelectorAll('[data-timeline-entry-id]')].at(-1)
    const isInView = last && last.getBoundingClientRect().bottom <= viewport.getBoundingClientRect().bottom
    if (isInView && last.textContent.includes(text)) return true
  }
  return false
}

export function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => requestAnimationFrame(resolve))
}

/** The value that all but one in twenty stay within. */
export function percentile95(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.ceil(values.length * 0.95) - 1] ?? 0
}

export const collectGarbage = (globalThis as { gc?: () => void }).gc

/** Of what is left after collecting the garbage, where the engine lets pages do that. */
export function heapBytes(): number {
  collectGarbage?.()
  return (performance as { memory?: { usedJSHeapSize: number } }).memory?.usedJSHeapSize ?? 0
}

/** The build gives all other mentions of it to a shell with samples, see ../build-pages.ts. */
function realShell(): DesktopBridge {
  return self.__QUILLSTEAD_DESKTOP__!
}
