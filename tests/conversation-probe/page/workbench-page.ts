import { nextTick, type ShallowRef, shallowRef } from 'vue'
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { translate } from '../../../renderer/shell/text/translate.ts'
import { prepareScreen } from '../../conversation/page/sample-screen.ts'
import { buildWorkbenchHistory, STREAM_BEGINNING, STREAM_BLOCK_ID } from './fixtures.ts'
import { nextFrame, percentile95, reportProgress, runProbe, showsAtEnd, soakAsTold } from './probe-run.ts'
import { waitForRendererCommit } from './renderer-commit-wait.ts'
import { distanceToTail } from './scroll-anchoring.ts'

type Rows = ShallowRef<readonly ConversationEntry[]>

const INPUTS = 20
const STAGES = 120
const LAST_LABEL = '最终阶段'
const READY_WITHIN_MS = 20_000
const RESTS_WITHIN_MS = 5000

await runProbe(async () => {
  useThemeMode({ preference: 'paper' })
  const rows: Rows = shallowRef([])
  const screen = await prepareScreen({
    isChinese: true,
    sceneOf: (sample) => ({
      ...sample,
      get entries() {
        return rows.value
      },
      composerOperation: 'streaming',
      draft: '',
      attachments: [],
    }),
  })
  rows.value = buildWorkbenchHistory(translate)
  screen.mount('#app')
  await waitForWorkbench()
  await waitForRest()
  const viewport = document.querySelector('.conversation-timeline__viewport')!
  const textarea = document.querySelector<HTMLTextAreaElement>('.conversation-composer textarea')!

  const composerInputs = await measureComposerInput(textarea)
  const { durations, paintedAfter, tailError } = await streamWorkbenchStages(rows, viewport, () => location.pathname)
  const soak = await soakAsTold(async (count) => {
    replaceLast(rows, stageText(count % STAGES))
    await nextTick()
    await nextFrame()
  })
  if (soak) replaceLast(rows, stageText(STAGES))

  return {
    sample: {
      schema: 'quillstead.desktop.conversation-packaged-workbench.sample.v1',
      visualEvidenceMarker: LAST_LABEL,
      historySize: rows.value.length,
      composerInput: { count: composerInputs.length, p95Ms: percentile95(composerInputs), durations: composerInputs },
      stream: {
        count: durations.length,
        p95Ms: percentile95(durations),
        paintedP95Ms: percentile95(paintedAfter),
        tailErrorPx: tailError,
        durations,
      },
      ...(soak && { soak }),
    },
    mountedRows: document.querySelectorAll('[data-timeline-entry-id]').length,
    finalFrameVisible: await showsAtEnd(viewport, LAST_LABEL),
  }
})

async function waitForWorkbench(): Promise<void> {
  const deadline = performance.now() + READY_WITHIN_MS
  while (performance.now() < deadline) {
    const { app, shell, ...needed } = probeWorkbenchShell()
    if (Object.values(needed).every(Boolean) && streamBlock()) return
    await nextFrame()
  }
  throw new Error(`The workbench isn't there: ${JSON.stringify(probeWorkbenchShell())}`)
}

/** Opening a conversation isn't what is measured: the page has half a second in which every frame comes in time. */
async function waitForRest(): Promise<void> {
  const deadline = performance.now() + RESTS_WITHIN_MS
  for (let frames = 0; frames < 30 && performance.now() < deadline;) {
    const start = performance.now()
    await nextFrame()
    frames = performance.now() - start < 25 ? frames + 1 : 0
  }
}

/** Which parts of the window stand. */
function probeWorkbenchShell() {
  const has = (selector: string) => document.querySelector(selector) !== null
  return {
    app: has('.desktop-app'),
    shell: has('.desktop-shell-layout'),
    navigation: has('.desktop-navigation-host'),
    workbench: has('.workbench-layout'),
    timeline: has('.conversation-timeline__viewport'),
    composer: has('.conversation-composer'),
    textarea: has('.conversation-composer textarea'),
  }
}

/** Types texts, and answers how long each took until it was drawn. */
async function measureComposerInput(textarea: HTMLTextAreaElement): Promise<number[]> {
  const durations: number[] = []
  for (let input = 1; input <= INPUTS; input++) {
    const text = `请继续检查完整对话页面的响应与稳定性 ${input}/${INPUTS}`
    const start = performance.now()
    textarea.value = text
    textarea.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }))
    await nextTick()
    await nextFrame()
    if (textarea.value !== text) throw new Error(`Composer draft did not converge at input ${input}`)
    durations.push(performance.now() - start)
  }
  return durations
}

/** Lets the answer grow line by line. Answers how long each line took until it stood in the document, and was drawn. */
async function streamWorkbenchStages(rows: Rows, viewport: Element, routePath: () => string) {
  const durations: number[] = []
  const paintedAfter: number[] = []
  let committedSequence = 0
  let tailError = 0
  viewport.scrollTo({ top: Math.max(0, viewport.scrollHeight - viewport.clientHeight), behavior: 'instant' })
  await nextFrame()
  for (let stage = 1; stage <= STAGES; stage++) {
    const text = stageText(stage)
    const expectation = { afterSequence: committedSequence, contentLength: text.length, diagnosticId: STREAM_BLOCK_ID }
    const committed = waitForRendererCommit(document.documentElement, expectation)
    // Whatever fails before it is awaited counts.
    committed.catch(() => {})
    const start = performance.now()
    const tellFirst = (step: string) => {
      const elapsedMs = performance.now() - start
      if (stage === 1) reportProgress({ stage: `workbench-stream-update-${step}`, updateCount: 1, elapsedMs })
    }
    tellFirst('observing')
    replaceLast(rows, text)
    tellFirst('assigned')
    await nextTick()
    tellFirst('framework-committed')
    const commit = await committed.catch((error: Error) => {
      throw new Error(`${error.message}; probe_dom=${describeProbeDom(routePath())}`, { cause: error })
    })
    tellFirst('renderer-committed')
    committedSequence = commit.sourceSequence
    durations.push(performance.now() - start)
    await nextFrame()
    tailError = Math.max(tailError, distanceToTail(viewport))
    const elapsedMs = performance.now() - start
    paintedAfter.push(elapsedMs)
    if (stage % 10 === 0 || stage === STAGES) {
      reportProgress({ stage: 'workbench-stream', updateCount: stage, elapsedMs })
    }
  }
  return { durations, paintedAfter, tailError }
}

/** What the answer says at a stage. */
function stageText(stage: number): string {
  const lines = Array.from({ length: stage }, (_, index) => {
    const number = index + 1
    const label = number === STAGES ? LAST_LABEL : `阶段 ${String(number).padStart(3, '0')}/${STAGES}`
    return `${label}：页面结构、消息样式、滚动跟随和输入区保持可交互。`
  })
  return [STREAM_BEGINNING, ...lines].join('\n')
}

function replaceLast(rows: Rows, text: string): void {
  const last = rows.value.at(-1)
  if (!last) throw new Error('Packaged workbench stream entry is unavailable')
  rows.value = rows.value.with(-1, { ...last, text, updatedAt: Date.now() })
}

/** For whoever wonders why nothing was drawn. */
function describeProbeDom(routePath: string): string {
  const count = (selector: string) => document.querySelectorAll(selector).length
  const timeline = document.querySelector<HTMLElement>('.workbench-layout__timeline')
  const block = streamBlock()
  const surface = block?.querySelector('.quillstead-markdown-surface')
  return JSON.stringify({
    location: location.href,
    routePath,
    app: count('.desktop-app') > 0,
    workbench: count('.workbench-layout') > 0,
    timelineComponents: count('.conversation-timeline'),
    timelineLoading: count('.conversation-timeline__loading'),
    errorBoundaries: count('.desktop-error-boundary > .quillstead-error-state'),
    timelineChildren: [...(timeline?.children ?? [])].map(({ className, tagName }) => className || tagName),
    timelineText: timeline?.innerText.slice(0, 240) ?? '',
    viewports: count('.conversation-timeline__viewport'),
    blocks: count(`[data-timeline-block-id="${STREAM_BLOCK_ID}"]`),
    blockConnected: block?.isConnected ?? false,
    surfaceConnected: surface?.isConnected ?? false,
    surfaceTextLength: surface?.textContent.length ?? -1,
  })
}

function streamBlock(): Element | null {
  return document.querySelector(`[data-timeline-block-id="${STREAM_BLOCK_ID}"]`)
}
