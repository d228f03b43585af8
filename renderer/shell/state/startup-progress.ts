import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { askDesktop, isDesktopClient, listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'

/** What the shell tells about its start. */
export interface StartupProgress {
  stage: string
  message?: string
  /** 0 to 100. */
  progress: number
  ok: boolean
  error?: unknown
}

export interface StartupStep {
  stage: string
  status: 'pending' | 'running' | 'success' | 'error'
  message: string
  error?: unknown
}

/** In the order in which they pass. The shell names the first two, the page ends its start with the last. */
const STAGES = ['sandbox_init', 'agent-runtime-device', 'done'] as const
const WAITING = '等待开始'
const COMPLETED = '已完成'

/** Follows the start of the application for the overlay that covers the page meanwhile. */
export const useStartupProgressStore = defineStore('startup-progress', () => {
  const steps = ref(createSteps())
  const progress = ref(0)
  const currentMessage = ref('准备初始化本地环境...')
  const currentStage = ref<string>(STAGES[0])
  const isTracking = ref(false)
  const isVisible = ref(false)

  function beginColdBootProgress() {
    if (isTracking.value) return
    steps.value = createSteps()
    progress.value = 0
    currentMessage.value = '准备初始化本地环境...'
    currentStage.value = STAGES[0]
    isTracking.value = true
    isVisible.value = true
  }

  function applyColdBootProgress(event: StartupProgress) {
    const position = STAGES.findIndex((stage) => stage === event.stage)
    const step = steps.value[position]
    if (!isTracking.value || !step) return
    isVisible.value = true
    progress.value = Math.min(Math.max(Number(event.progress) || 0, 0), 100)
    currentStage.value = event.stage
    if (event.message) currentMessage.value = step.message = event.message
    for (const earlier of steps.value.slice(0, position)) finish(earlier)

    step.error = event.ok === false ? event.error : undefined
    step.status = event.ok === false ? 'error' : completesStage(event) ? 'success' : 'running'
    if (event.stage === 'done') markCompletedForCurrentInstall()
  }

  function markShellInteractive() {
    applyColdBootProgress({ stage: 'done', message: 'Quillstead 已就绪', progress: 100, ok: true })
  }

  function markCompletedForCurrentInstall() {
    isTracking.value = false
    isVisible.value = false
  }

  return {
    steps,
    progress,
    currentMessage,
    currentStage,
    shouldShow: computed(() => isVisible.value && isTracking.value && isDesktopClient()),
    hasError: computed(() => steps.value.some(({ status }) => status === 'error')),
    coldBootInProgress: computed(() => isTracking.value && currentStage.value !== 'done'),
    beginColdBootProgress,
    applyColdBootProgress,
    markShellInteractive,
    markCompletedForCurrentInstall,
  }
})

/** Attaches the store to the shell for as long as the page lives. Never rejects. */
export async function listenStartupProgress(store: ReturnType<typeof useStartupProgressStore>): Promise<void> {
  const apply = (event: StartupProgress) => {
    if (store.coldBootInProgress) store.applyColdBootProgress(event)
  }
  try {
    await listenDesktopEvent('startup-progress', ({ payload }) => apply(payload as StartupProgress))
    const { ready, message } = await askDesktop('node_sandbox_get_init_state')
    if (ready) apply({ stage: 'sandbox_init', message, progress: 35, ok: true })
  } catch (error) {
    store.markCompletedForCurrentInstall()
    getLogger('StartupProgress').warn('监听 startup-progress 失败', error)
  }
}

function createSteps(): StartupStep[] {
  return STAGES.map((stage) => ({ stage, status: 'pending', message: WAITING }))
}

/** A stage is over as soon as a later one has begun, whatever it told last. */
function finish(step: StartupStep): void {
  if (step.status !== 'pending' && step.status !== 'running') return
  step.status = 'success'
  step.message = step.message && step.message !== WAITING ? step.message : COMPLETED
  step.error = undefined
}

function completesStage({ stage, message }: StartupProgress): boolean {
  return stage === 'done' || message?.endsWith(` ${COMPLETED}`) === true
}
