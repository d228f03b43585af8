import type { PreviewBundle, ReadPreviewFile } from './preview-bundle.ts'
import { RunnerConnection, type BrowserRunnerClientOptions } from './runner-connection.ts'
import { BrowserRunnerExecutionError } from './runner-execution-error.ts'
import type { BrowserRunnerJob } from './runner-job.ts'
import { RunnerJobs, type BrowserRunnerExecution } from './runner-jobs.ts'
import type { RunnerCapabilityProbe, RunnerMessage } from './runner-messages.ts'
import { RunnerPreviews, type InstalledPreview } from './runner-previews.ts'
import type { ExecutionProgress, PresentationProgress } from './runner-progress.ts'

export type { BrowserRunnerClientOptions }

/**
 * A browser runner of one's own: a hidden frame on another origin, which runs jobs without a network and shows web sites.
 * It ends with the first failure that leaves it in doubt, and then stays ended.
 */
export class BrowserRunnerClient {
  readonly #previewOnly: boolean
  readonly #connection: RunnerConnection
  readonly #jobs: RunnerJobs
  readonly #previews: RunnerPreviews

  /** Nothing is loaded before somebody connects. */
  constructor(options: BrowserRunnerClientOptions) {
    this.#previewOnly = options.previewOnly ?? false
    this.#connection = new RunnerConnection(options, {
      receive: (message) => this.#receive(message),
      lost: (cause) => (cause === 'reload' ? this.#failAfterReload() : this.#failAfterEnd()),
    })
    this.#jobs = new RunnerJobs(this.#connection)
    this.#previews = new RunnerPreviews(this.#connection)
  }

  get connected(): boolean {
    return this.#connection.probe !== undefined
  }

  get supportedEngines(): string[] {
    return (this.#connection.probe?.engines ?? []).toSorted()
  }

  /** Nothing before the runner has answered. */
  get negotiatedFeatureProbe(): RunnerCapabilityProbe | undefined {
    return structuredClone(this.#connection.probe)
  }

  connect(): Promise<void> {
    return this.#connection.connect()
  }

  /** Throws at once for a job that isn't sound. The bytes of its files are handed over to the runner. */
  execute(
    job: BrowserRunnerJob,
    onProgress?: (progress: PresentationProgress) => void,
    onExecutionProgress?: (progress: ExecutionProgress) => void,
  ): BrowserRunnerExecution {
    if (this.#previewOnly) throw new Error('Preview-only connection cannot execute jobs')
    return this.#jobs.execute(job, { onProgress, onExecutionProgress })
  }

  /** The bytes of its files are handed over to the runner. Lazy ones need a reader. */
  installPreview(bundle: PreviewBundle, reader?: ReadPreviewFile): Promise<InstalledPreview> {
    return this.#previews.install(bundle, reader)
  }

  releasePreview(sessionId: string): void {
    this.#previews.release(sessionId)
  }

  /** Resolves once the runner has nothing of the preview any more. */
  releasePreviewAndWait(sessionId: string): Promise<void> {
    return this.#previews.releaseAndWait(sessionId)
  }

  dispose(): void {
    this.#connection.end()
  }

  #receive(message: RunnerMessage): void {
    if (message.type === 'failure') {
      const reason = new Error(`${message.code}: ${message.message}`)
      this.#jobs.failAll(() => reason)
      this.dispose()
      return
    }
    this.#jobs.receive(message)
    this.#previews.receive(message)
  }

  #failAfterReload(): void {
    const reason = new Error('Original Preview owner reloaded')
    this.#previews.failAll(reason, reason)
    const message = 'Runner was reloaded; the previous execution generation is unavailable.'
    this.#jobs.failAll((isDispatched) => new BrowserRunnerExecutionError('runner_reloaded', isDispatched, message))
  }

  #failAfterEnd(): void {
    const reason = new Error('Browser Runner client was disposed')
    this.#previews.failAll(reason, new Error('Original Preview owner was disposed'))
    this.#jobs.failAll(() => reason)
  }
}
