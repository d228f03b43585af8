import type { CanvasWriterInstallation } from '@quillstead/types/desktop-commands/application'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { type MarketScheduler, marketScheduler } from '../base/market-scheduler.ts'
import type { MarketClient } from '../owner/market-runtime.ts'

export type CanvasWriterPhase = 'idle' | 'preparing' | 'waiting' | 'ready' | 'error'

export interface CanvasWriterSetupOptions {
  isOpen(): boolean
  readonly client: Pick<MarketClient, 'getFigmaCanvasWriterStatus' | 'installFigmaCanvasWriter' | 'copyText'>
  /** Once for each preparation. */
  onConnected(): void
  readonly scheduler?: MarketScheduler
}

const POLL_MS = 1500

/** Puts the plug-in for Figma in its place, then looks whether the user has started it there. */
export function useCanvasWriterSetup(options: CanvasWriterSetupOptions) {
  const { isOpen, client, onConnected, scheduler = marketScheduler } = options
  const phase = ref<CanvasWriterPhase>('idle')
  const installation = shallowRef<CanvasWriterInstallation>()
  const pathCopied = ref(false)
  const copying = ref(false)
  const checking = ref(false)
  const restartRequired = ref(false)
  const errorText = ref('')
  let preparation = 0
  let stopPoll = () => {}

  /** Nothing is known when it can't be asked. */
  const readStatus = () => client.getFigmaCanvasWriterStatus().catch(() => null)

  async function prepare(): Promise<void> {
    const own = ++preparation
    const isCurrent = () => own === preparation && isOpen()
    stopPoll()
    phase.value = 'preparing'
    installation.value = undefined
    pathCopied.value = false
    restartRequired.value = false
    errorText.value = ''
    try {
      const status = await readStatus()
      if (!isCurrent()) return
      if (status?.fullDuplexReady) return finish()
      const installed = await client.installFigmaCanvasWriter()
      if (!isCurrent()) return
      installation.value = installed
      pathCopied.value = installed.pathCopied
      phase.value = 'waiting'
      await check()
    } catch (error) {
      if (!isCurrent()) return
      phase.value = 'error'
      errorText.value = messageOf(error) || String(error)
    }
  }

  /** Goes on by itself as long as the user is expected in Figma. */
  async function check(): Promise<void> {
    if (phase.value !== 'waiting') return
    const own = preparation
    const status = await readStatus()
    if (own !== preparation || phase.value !== 'waiting') return
    if (status) restartRequired.value = status.companionConnected && !status.fullDuplexReady
    if (status?.fullDuplexReady) return finish()
    stopPoll()
    stopPoll = scheduler.schedule(POLL_MS, () => void check())
  }

  async function checkNow(): Promise<void> {
    checking.value = true
    await check()
    checking.value = false
  }

  function finish(): void {
    stopPoll()
    phase.value = 'ready'
    restartRequired.value = false
    onConnected()
  }

  async function copyPath(): Promise<void> {
    if (!installation.value || copying.value) return
    copying.value = true
    errorText.value = ''
    try {
      await client.copyText(installation.value.manifestPath)
      pathCopied.value = true
    } catch (error) {
      errorText.value = messageOf(error) || String(error)
    } finally {
      copying.value = false
    }
  }

  function leave(): void {
    preparation++
    stopPoll()
    phase.value = 'idle'
  }
  watch(isOpen, (open) => (open ? void prepare() : leave()), { immediate: true })
  onScopeDispose(leave)

  return {
    phase,
    installation,
    pathCopied,
    copying,
    /** The user has asked for it. */
    checking,
    restartRequired,
    errorText,
    /** Of the four steps, how many are done, and which one it is the turn of. */
    doneSteps: computed(() => (phase.value === 'ready' ? 4 : installation.value ? 1 : 0)),
    activeStep: computed(() => ({ idle: 1, preparing: 1, waiting: 2, ready: 4, error: 1 })[phase.value]),
    pathKeys: computed(() => keysFor(installation.value?.manifestPath ?? '')),
    prepare,
    checkNow,
    copyPath,
  }
}

/** By which the file dialog of the system takes a path: first its field, then the path itself. */
function keysFor(manifestPath: string): { enterPath: readonly string[]; paste: string } {
  const isWindows = /^[a-z]:\\/i.test(manifestPath)
  return isWindows ? { enterPath: ['Ctrl', 'L'], paste: 'Ctrl V' } : { enterPath: ['⌘', '⇧', 'G'], paste: '⌘ V' }
}
