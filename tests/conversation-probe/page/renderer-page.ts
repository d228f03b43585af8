import { createPinia } from 'pinia'
import { createApp, h, nextTick, type ShallowRef, shallowRef } from 'vue'
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { installConversationUiServices } from '../../../renderer/shell/frame/conversation-services.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { collectConversationBenchmark, startPerformanceHarness } from './conversation-benchmark.ts'
import { buildPerformanceConversation } from './fixtures.ts'
import { nextFrame, percentile95, reportProgress, runProbe, showsAtEnd, soakAsTold } from './probe-run.ts'
import RendererTimeline from './RendererTimeline.vue'
import { distanceToTail, measureScrollAnchoring, type ScrollAnchoring } from './scroll-anchoring.ts'

type Rows = ShallowRef<readonly ConversationEntry[]>

const STREAM_FRAMES = 120
const STREAM_TOTAL = 500

await runProbe(async () => {
  const start = performance.now()
  const tell = (stage: string, updateCount: number) =>
    reportProgress({ stage, updateCount, elapsedMs: performance.now() - start })

  const benchmark = await collectConversationBenchmark()
  tell('renderer-benchmark', 1)

  const { rows, viewport } = await mountTimeline()
  tell('renderer-mounted', rows.value.length)
  const longTasks = createLongTaskCounter()
  const frameTimes = await streamPackagedFrames(rows)
  const longTaskCount = longTasks.value()
  longTasks.disconnect()
  tell('renderer-stream', frameTimes.length)

  const grow = (text: string) => replaceLast(rows, { text: `${rows.value.at(-1)!.text}\n\n${text}` })
  const following = await anchoringAfter(viewport, () => grow('The view follows the end.'))
  viewport.scrollTop /= 2
  await nextFrame()
  await nextFrame()
  const reading = await anchoringAfter(viewport, () => grow('Whoever reads elsewhere stays there.'))
  viewport.scrollTop = viewport.scrollHeight
  await nextFrame()
  await nextFrame()

  const soak = await soakAsTold(async (count) => {
    replaceLast(rows, { text: `Soak frame ${count}` })
    await nextTick()
    await nextFrame()
  })

  const visualEvidenceMarker = `Packaged stream frame ${STREAM_TOTAL}, at the end`
  replaceLast(rows, { text: visualEvidenceMarker, status: 'completed' })
  const finalFrameVisible = await showsAtEnd(viewport, visualEvidenceMarker)
  return {
    sample: {
      schema: 'quillstead.desktop.conversation-packaged-renderer.sample.v1',
      visualEvidenceMarker,
      benchmark,
      streamFrames: { count: frameTimes.length, p95Ms: percentile95(frameTimes), longTaskCount },
      scrollAnchoring: { following, reading },
      ...(soak && { soak }),
    },
    mountedRows: document.querySelectorAll('[data-timeline-entry-id]').length,
    finalFrameVisible,
  }
})

/** Shows the conversation of the benchmark. */
async function mountTimeline(): Promise<{ rows: Rows; viewport: Element }> {
  useThemeMode({ preference: 'paper' })
  await setInterfaceLocale('zh-CN')
  installKitTexts()
  const { session } = await startPerformanceHarness(buildPerformanceConversation())
  const rows: Rows = shallowRef(session.snapshot.chatEntries)
  const app = createApp({
    setup() {
      installConversationUiServices()
      return () => h(RendererTimeline, { conversationId: session.id, entries: rows.value })
    },
  })
  app.use(createPinia()).mount('#app')
  await nextTick()
  await nextFrame()
  return { rows, viewport: document.querySelector('.conversation-timeline__viewport')! }
}

/** Lets the last message of the timeline grow frame by frame. Answers how long the page worked on each. */
async function streamPackagedFrames(rows: Rows): Promise<number[]> {
  const step = Math.ceil(STREAM_TOTAL / STREAM_FRAMES)
  const durations: number[] = []
  for (let frame = 0; frame < STREAM_FRAMES; frame++) {
    const amount = Math.min(STREAM_TOTAL, (frame + 1) * step)
    const start = performance.now()
    replaceLast(rows, { status: 'streaming', text: `Packaged stream frame ${amount}` })
    await nextTick()
    durations.push(performance.now() - start)
    await nextFrame()
  }
  return durations
}

function replaceLast(rows: Rows, change: Partial<ConversationEntry>): void {
  const last = rows.value.at(-1)
  if (!last) throw new Error('Packaged renderer probe timeline is empty')
  rows.value = rows.value.with(-1, { ...last, ...change, updatedAt: Date.now() })
}

async function anchoringAfter(viewport: Element, change: () => void): Promise<ScrollAnchoring> {
  const before = { distanceToTailBefore: distanceToTail(viewport), scrollTopBefore: viewport.scrollTop }
  change()
  await nextTick()
  return measureScrollAnchoring(viewport, before)
}

/** Counts what kept the page busy for longer than 50 ms, where the engine tells of it. */
function createLongTaskCounter() {
  let count = 0
  let observer: PerformanceObserver | undefined
  try {
    observer = new PerformanceObserver((list) => void (count += list.getEntries().length))
    observer.observe({ type: 'longtask' })
  } catch {
    observer = undefined
  }
  return {
    disconnect: () => observer?.disconnect(),
    reset: () => void (count = 0),
    value: () => count,
  }
}
