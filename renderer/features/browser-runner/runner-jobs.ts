/*
 * Carries jobs to one runner and settles each job's promise once. A job enters the pending map in
 * `execute`, waits for the connection, a feature check and its request hash, and is then posted
 * under deadlines. Incoming messages find their job by id: progress goes to the listeners, and a
 * result is verified before it resolves the promise. Failures, timeouts and cancellations all go
 * through one private method, which clears the timers and rejects. Since most steps wait for
 * something, each asks again whether its job is still pending before it acts.
 */
import { sha256Hex } from '@quillstead/types/digests'
import { packJob } from './handed-over-files.ts'
import { readPythonScriptMetadata } from './python-script-metadata.ts'
import type { RunnerConnection } from './runner-connection.ts'
import { BrowserRunnerExecutionError } from './runner-execution-error.ts'
import type { BrowserRunnerJob } from './runner-job.ts'
import { validateBrowserRunnerJob } from './runner-job-validation.ts'
import { MAX_ANSWER_MILLIS, type RunnerCapabilityProbe, type RunnerMessage } from './runner-messages.ts'
import {
  parseExecutionProgress,
  parsePresentationProgress,
  type ExecutionProgress,
  type PresentationProgress,
} from './runner-progress.ts'
import { verifyBrowserRunnerResult, type BrowserRunnerResult } from './runner-result.ts'

export interface BrowserRunnerExecution {
  /** Whatever its status, it is what the runner really made of the job. */
  result: Promise<BrowserRunnerResult>
  /**
   * Doesn't settle the result by itself once the job is dispatched: the promise then waits for the
   * runner's own result, or for the deadline. A second call does nothing.
   */
  cancel(): void
}

export interface ProgressListeners {
  onProgress?: (progress: PresentationProgress) => void
  onExecutionProgress?: (progress: ExecutionProgress) => void
}

/** Timers count in 32 bits, and fire at once for more. */
const MAX_TIMER_MILLIS = 2 ** 31 - 1

/**
 * Lives in the map from `execute` until it is settled, and is itself the mark of being pending: a
 * later job with the same id is another object.
 */
interface PendingJob extends ProgressListeners {
  readonly job: BrowserRunnerJob
  readonly resolve: (result: BrowserRunnerResult) => void
  readonly reject: (reason: unknown) => void
  readonly timers: ReturnType<typeof setTimeout>[]
  /** Of the last progress. */
  sequence: number
  isCancelled: boolean
  /**
   * Set at the first result that arrives, so a second one for the same job is ignored while the
   * first is being checked.
   */
  isVerifying: boolean
  /** Once the runner may have it. */
  dispatch?: { generation: string; requestHash: string }
}

/** The jobs of one runner, from their dispatch to their result. */
export class RunnerJobs {
  readonly #connection: RunnerConnection
  readonly #pending = new Map<string, PendingJob>()

  constructor(connection: RunnerConnection) {
    this.#connection = connection
  }

  /**
   * Throws at once for an unsound job, an ended connection or an id still in use. Whatever goes
   * wrong later rejects `result` instead.
   */
  execute(job: BrowserRunnerJob, listeners: ProgressListeners): BrowserRunnerExecution {
    validateBrowserRunnerJob(job)
    if (this.#connection.isEnded) throw new Error('Browser Runner client is disposed')
    if (this.#pending.has(job.jobId)) throw new Error('Browser Runner job is already pending')
    const { promise, resolve, reject } = Promise.withResolvers<BrowserRunnerResult>()
    const pending: PendingJob = {
      ...listeners,
      job,
      resolve,
      reject,
      timers: [],
      sequence: 0,
      isCancelled: false,
      isVerifying: false,
    }
    this.#pending.set(job.jobId, pending)
    // Not awaited, so the caller gets its handle, and can cancel, while the connection is still
    // being made.
    this.#dispatch(pending).catch((error: unknown) => {
      this.#fail(pending, error instanceof Error ? error : new Error(String(error)))
    })
    return { result: promise, cancel: () => this.#cancel(pending) }
  }

  receive(message: RunnerMessage): void {
    if (message.type === 'execution-progress') this.#reportExecution(message)
    if (message.type === 'presentation-progress') this.#reportPresentation(message)
    // The message schema has only checked that `jobId` is a string. The cast holds nothing more,
    // and the verification in `#take` has to do the rest.
    if (message.type === 'result') void this.#take(message.result as unknown as BrowserRunnerResult)
  }

  /**
   * The reason depends on whether the job was dispatched, for only then may the runner have begun
   * it. Each failure deletes its entry during the loop, which a Map allows.
   */
  failAll(reasonOf: (isDispatched: boolean) => Error): void {
    for (const pending of this.#pending.values()) this.#fail(pending, reasonOf(pending.dispatch !== undefined))
  }

  async #dispatch(pending: PendingJob): Promise<void> {
    const { job } = pending
    await this.#connection.connect()
    const { probe } = this.#connection
    if (!probe || !this.#isPending(pending)) return
    requireFeatures(job, probe)
    const requestHash = await hashJob(job)
    // Hashing takes time too, and a job cancelled meanwhile has been rejected already. Posting it
    // now would run work that nobody awaits.
    if (!this.#isPending(pending)) return

    const { generation } = this.#connection
    // Has to be set before the post: answers are matched against it, and from here on a
    // cancellation must reach the runner.
    pending.dispatch = { generation, requestHash }
    if (probe.executionLifecycle) this.#expectAcknowledgement(pending)
    // A job that lives by its runtime's activity has no time of its own to run out, so no deadline
    // is set for its result.
    if (job.executionLifetime !== 'runtime-activity') this.#expectResult(pending)
    const { job: packed, buffers } = packJob(job)
    this.#connection.post({ type: 'job', job: packed, requestHash, generation }, buffers)
  }

  #expectAcknowledgement(pending: PendingJob): void {
    const message = 'Runner did not acknowledge this job; execution is unconfirmed. Do not replay it automatically.'
    // Any accepted execution progress raises `sequence` above 0 and counts as the acknowledgement.
    // The timer isn't cleared by it, but finds the raised number and does nothing.
    this.#after(MAX_ANSWER_MILLIS, pending, () => {
      if (pending.sequence > 0) return
      this.#fail(pending, new BrowserRunnerExecutionError('job_ack_timeout', true, message))
    })
  }

  #expectResult(pending: PendingJob): void {
    const message = 'Runner did not return a terminal receipt within the operation budget.'
    // The runner gets its whole wall time plus the time for an answer: a limit of 60,000 ms gives
    // a deadline of 70,000 ms, counted from the dispatch.
    this.#after(pending.job.limits.wallTimeMillis + MAX_ANSWER_MILLIS, pending, () => {
      this.#fail(pending, new BrowserRunnerExecutionError('terminal_receipt_unconfirmed', true, message))
    })
  }

  #cancel(pending: PendingJob): void {
    if (!this.#isPending(pending) || pending.isCancelled) return
    pending.isCancelled = true
    // Nothing has been sent yet, so the job can end here. `#dispatch` finds it gone at its next
    // check and stops.
    if (!pending.dispatch) {
      this.#fail(pending, new DOMException('Browser Runner job was cancelled before dispatch', 'AbortError'))
      return
    }
    this.#connection.post({ type: 'cancel', jobId: pending.job.jobId })
    const message = 'Runner cancellation was not acknowledged.'
    // A result that comes within this time still settles the job with whatever status it has. Only
    // silence makes it fail.
    this.#after(MAX_ANSWER_MILLIS, pending, () => {
      this.#fail(pending, new BrowserRunnerExecutionError('cancel_ack_timeout', true, message))
    })
  }

  async #take(result: BrowserRunnerResult): Promise<void> {
    const pending = this.#pending.get(result.jobId)
    if (!pending?.dispatch || pending.isVerifying) return
    pending.isVerifying = true
    try {
      await verifyBrowserRunnerResult(pending.job, result)
      // A deadline may have rejected the job during the verification. Its promise is settled then,
      // and the id may already belong to another job.
      if (!this.#isPending(pending)) return
      this.#forget(pending)
      pending.resolve(result)
    } catch (error) {
      this.#fail(pending, error)
    }
  }

  #reportExecution(message: Extract<RunnerMessage, { type: 'execution-progress' }>): void {
    const pending = this.#pending.get(message.jobId)
    // Both must match, so a late report about an earlier job with the same id isn't taken for this
    // one.
    const isOfDispatch =
      pending?.dispatch?.generation === message.generation && pending.dispatch.requestHash === message.requestHash
    const progress = parseExecutionProgress(message.progress)
    // Numbers must rise but may skip: after 3, another 3 or a 2 is dropped and a 5 is taken. The
    // first must be at least 1. A report that can't be parsed leaves the number alone, so it
    // acknowledges nothing.
    if (!isOfDispatch || !progress || message.sequence <= pending.sequence) return
    pending.sequence = message.sequence
    tell(pending.onExecutionProgress, progress)
  }

  #reportPresentation({ jobId, progress: value }: Extract<RunnerMessage, { type: 'presentation-progress' }>): void {
    const pending = this.#pending.get(jobId)
    const progress = parsePresentationProgress(value)
    const isAwaited = pending?.dispatch && !pending.isCancelled && pending.job.engine === 'presentation'
    if (isAwaited && progress) tell(pending.onProgress, progress)
  }

  #fail(pending: PendingJob, reason: unknown): void {
    if (!this.#isPending(pending)) return
    this.#forget(pending)
    // False for a job that was never dispatched, or that went out under another generation: the
    // present runner has nothing to stop then.
    const isRunning = pending.dispatch?.generation === this.#connection.generation
    if (isRunning) this.#connection.post({ type: 'cancel', jobId: pending.job.jobId })
    pending.reject(reason)
  }

  #forget({ job, timers }: PendingJob): void {
    this.#pending.delete(job.jobId)
    for (const timer of timers) clearTimeout(timer)
  }

  #isPending(pending: PendingJob): boolean {
    return this.#pending.get(pending.job.jobId) === pending
  }

  #after(millis: number, { timers }: PendingJob, act: () => void): void {
    timers.push(setTimeout(act, Math.min(millis, MAX_TIMER_MILLIS)))
  }
}

function requireFeatures({ engine, program, executionLifetime }: BrowserRunnerJob, probe: RunnerCapabilityProbe): void {
  if (!probe.engines.includes(engine)) throw new Error('Browser Runner engine is not installed')
  if (program.kind === 'python') {
    // Bytes that aren't UTF-8 throw here, which rejects the job before anything is posted.
    const source = new TextDecoder('utf-8', { fatal: true }).decode(program.source.bytes)
    if (readPythonScriptMetadata(source) && !probe.pythonEnvironments) {
      throw new Error(
        'Python dependency environments require an updated Browser Runner. Refresh the application before retrying.',
      )
    }
  }
  const wantsOwnEnvironment =
    program.kind === 'python-environment' || (program.kind === 'python' && program.requirePreparedEnvironment)
  if (wantsOwnEnvironment && !probe.independentPythonEnvironments) {
    throw new Error('Independent Python environments require an updated Browser Runner.')
  }
  if (executionLifetime === 'runtime-activity' && !probe.runtimeOwnedLiveness) {
    throw new Error(
      'Long-running execution requires an updated Browser Runner. Refresh the application before retrying.',
    )
  }
}

/** The digests of the files stand for their bytes. */
function hashJob(job: BrowserRunnerJob): Promise<string> {
  // Drops members named `bytes` at any depth. The text follows the order of the members, so the
  // same values in another order give another hash.
  const text = JSON.stringify(job, (member, value: unknown) => (member === 'bytes' ? undefined : value))
  return sha256Hex(new TextEncoder().encode(text))
}

/** Whoever listens can't hold up a job. */
function tell<Progress>(listener: ((progress: Progress) => void) | undefined, progress: Progress): void {
  try {
    listener?.(progress)
  } catch {
    // A listener that fails ends no job.
  }
}
