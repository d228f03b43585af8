export interface GenerationReconcilerOptions {
  runtimeStatus: () => { ready: boolean }
  /** Answers whether the running device now has what was ready when the reload began. */
  reload: () => Promise<boolean>
  logger: Pick<Console, 'info' | 'warn'>
  logLabel: string
}

const ACTIVE_RUN_CONFLICT = 'DEVICE_PROCESS_ACTIVE_RUN_CONFLICT'
const DEFAULT_RETRY_MS = 1000

/**
 * Notices when a capability became ready only after the running device generation had taken its bootstrap, and has
 * the device reloaded. While tasks run the reload is refused; it is then tried again until it succeeds.
 */
export class DeviceCapabilityGenerationReconciler {
  readonly #options: GenerationReconcilerOptions
  /** Counts the changes of the capability. The other two tell how many of them a bootstrap or generation has. */
  #readyRevision = 0
  #capturedRevision = 0
  #runningRevision = 0
  #isReloading = false
  #lastReload = Promise.resolve()
  #restartedMeanwhile = false
  #retryTimer: NodeJS.Timeout | null = null
  #waitsForRuns = false
  #closed = false

  constructor(options: GenerationReconcilerOptions) {
    this.#options = options
  }

  /** The bootstrap that is being built carries what is ready now. */
  captureBootstrapRevision(): void {
    this.#capturedRevision = this.#readyRevision
  }

  /** A device generation runs on the captured bootstrap, unless it couldn't apply it. */
  markRuntimeReady({ bootstrapApplied = true }: { bootstrapApplied?: boolean } = {}): void {
    this.#runningRevision = bootstrapApplied ? this.#capturedRevision : 0
    this.#restartedMeanwhile = bootstrapApplied
    this.#reconcile()
  }

  markCapabilityReady(): void {
    this.#readyRevision += 1
    this.#reconcile()
  }

  /** No reload begins any more. Resolves when a running one has ended. */
  async close(): Promise<void> {
    this.#closed = true
    if (this.#retryTimer) clearTimeout(this.#retryTimer)
    await this.#lastReload
  }

  #reconcile(): void {
    if (this.#isReloading || !this.#isBehind() || !this.#options.runtimeStatus().ready) return
    if (this.#retryTimer) clearTimeout(this.#retryTimer)
    this.#lastReload = this.#reload()
  }

  #isBehind(): boolean {
    return !this.#closed && this.#readyRevision > this.#runningRevision
  }

  async #reload(): Promise<void> {
    this.#isReloading = true
    try {
      do {
        this.#restartedMeanwhile = false
        const revision = this.#readyRevision
        const reloaded = await this.#options.reload()
        if (reloaded) this.#runningRevision = Math.max(this.#runningRevision, revision)
        else if (!this.#restartedMeanwhile) return
        this.#waitsForRuns = false
      } while (this.#isBehind())
    } catch (error) {
      this.#afterFailure(error)
    } finally {
      this.#isReloading = false
    }
  }

  #afterFailure(error: unknown): void {
    if (this.#closed) return
    const { logger, logLabel } = this.#options
    const { code, message, retryAfterMs } = (error ?? {}) as Partial<Record<string, unknown>>
    if (code !== ACTIVE_RUN_CONFLICT) {
      logger.warn(`[device] ${logLabel} reload failed`, { code, message })
      return
    }
    if (!this.#waitsForRuns) logger.info(`[device] ${logLabel} reload waits for running tasks`)
    this.#waitsForRuns = true
    const delay = typeof retryAfterMs === 'number' && retryAfterMs > 0 ? retryAfterMs : DEFAULT_RETRY_MS
    this.#retryTimer = setTimeout(() => this.#reconcile(), delay).unref()
  }
}
