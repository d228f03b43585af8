import type { BeginRasterReply, RasterBackend, SteppedRaster } from '../contracts/components.ts'
import { PlaybackComputationError, type PlaybackKind, PlaybackStateError } from '../contracts/errors.ts'
import { failuresOf, joinFailures } from '../contracts/failures.ts'
import type {
  CompletedPlaybackRaster,
  PlaybackRasterValidation,
  PlaybackSession,
  PreparedPlaybackRaster,
} from '../contracts/kernel.ts'
import { MAX_WORK_UNITS } from '../contracts/limits.ts'
import { decode, readOrFree, requireResponse } from './codec.ts'
import { isCleanRejection, type Lease, type Owner } from './owner.ts'

/** Empties a drawn frame. The second value says whether it has cost the component that drew. */
export type FrameReader<Frame> = (completed: CompletedPlaybackRaster, invalidatesBackend: boolean) => Frame

/**
 * Draws one frame in steps, so that the host can do something else in between, or stop. First the component draws, then the
 * kernel looks through what was drawn. Meanwhile the playback does nothing else.
 */
export class PlaybackExecution<Frame> {
  readonly #kind: PlaybackKind
  readonly #lease: Lease<PlaybackSession>
  readonly #raster: RasterBackend
  readonly #read: FrameReader<Frame>
  #prepared: PreparedPlaybackRaster | null = null
  #task: SteppedRaster | null = null
  #validation: PlaybackRasterValidation | null = null
  #isClosed = false
  #isComplete = false

  private constructor(
    kind: PlaybackKind,
    lease: Lease<PlaybackSession>,
    raster: RasterBackend,
    read: FrameReader<Frame>,
  ) {
    this.#kind = kind
    this.#lease = lease
    this.#raster = raster
    this.#read = read
  }

  /** The request is to render, and encoded. */
  static start<Frame>(
    owner: Owner<PlaybackSession>,
    request: string,
    kind: PlaybackKind,
    raster: RasterBackend,
    read: FrameReader<Frame>,
  ): PlaybackExecution<Frame> {
    const execution = new PlaybackExecution(kind, owner.acquire(), raster, read)
    execution.#guard((session) => execution.#begin(session, request))
    return execution
  }

  get closed(): boolean {
    return this.#isClosed
  }

  /** The frame can be taken. */
  get complete(): boolean {
    return this.#isComplete
  }

  /** Answers whether the frame can be taken. The step that ends the drawing never does. */
  step(workUnits = 1): boolean {
    if (!Number.isInteger(workUnits) || workUnits < 1 || workUnits > MAX_WORK_UNITS) {
      throw new RangeError('Invalid work units')
    }
    return this.#guard((session) => {
      if (!this.#validation) {
        this.#draw(session, workUnits)
        return false
      }
      const isComplete: unknown = this.#validation.step(workUnits)
      requireResponse(typeof isComplete === 'boolean')
      this.#requireSound(session, this.#validation)
      this.#isComplete = isComplete
      return isComplete
    })
  }

  take(): Frame {
    if (this.#isClosed) throw new PlaybackStateError('CLOSED')
    if (!this.#isComplete) throw new Error('Playback execution incomplete')
    return this.#guard((session) => {
      const frame = this.#finishValidation(session)
      this.#release()
      return frame
    })
  }

  close(): void {
    if (!this.#isClosed) this.#guard(() => this.#release())
  }

  #begin(session: PlaybackSession, request: string): void {
    this.#prepared = session.prepare_render(request)
    const failure: unknown = this.#prepared.failure
    requireResponse(typeof failure === 'string')
    if (failure !== '') {
      const { status, error } = decode(failure)
      requireResponse(status === 'error')
      throw new PlaybackComputationError(this.#kind, error)
    }
    const reply = this.#prepared.begin(this.#raster) as BeginRasterReply
    if (reply.status !== 0) this.#finishFailed(session, reply)
    const task = 'execution' in reply ? reply.execution : undefined
    requireResponse(hasFunctions(task, 'step', 'take', 'close'))
    this.#task = task
  }

  #draw(session: PlaybackSession, workUnits: number): void {
    const task = this.#task!
    const reply = task.step(workUnits)
    if (reply.status !== 0) this.#finishFailed(session, reply)
    requireResponse(typeof reply.complete === 'boolean')
    if (!reply.complete) return
    const drawn = task.take()
    const validation = this.#takePrepared().begin_validation(drawn)
    const isValidation = hasFunctions(validation, 'step', 'free')
    if (isValidation) this.#validation = validation
    this.#task = null
    task.close()
    requireResponse(isValidation)
    this.#requireSound(session, validation)
  }

  /** A failed validation is finished before anybody can stop it, so the kernel gets to know of it. */
  #requireSound(session: PlaybackSession, validation: PlaybackRasterValidation): void {
    const failed: unknown = validation.failed
    requireResponse(typeof failed === 'boolean')
    if (!failed) return
    this.#finishValidation(session)
    throw new PlaybackStateError('INVALID_RESPONSE')
  }

  /** Reading what the kernel makes of a component's failure throws the reason. */
  #finishFailed(session: PlaybackSession, reply: unknown): never {
    this.#readCompleted(session.complete_render(this.#takePrepared(), reply))
    throw new PlaybackStateError('INVALID_RESPONSE')
  }

  #finishValidation(session: PlaybackSession): Frame {
    const validation = this.#validation!
    this.#validation = null
    return this.#readCompleted(session.complete_validation(validation))
  }

  #readCompleted(completed: CompletedPlaybackRaster): Frame {
    const readFlag = (): boolean => {
      const flag: unknown = completed.invalidates_backend
      requireResponse(typeof flag === 'boolean')
      return flag
    }
    return this.#read(completed, readOrFree(completed, readFlag, 'Completion read and release failed'))
  }

  /** Who consumes the object frees it, so it is forgotten before. */
  #takePrepared(): PreparedPlaybackRaster {
    const prepared = this.#prepared!
    this.#prepared = null
    return prepared
  }

  /** Every failure ends the execution, and all but a refusal of the kernel the component that draws. */
  #guard<Result>(body: (session: PlaybackSession) => Result): Result {
    if (this.#isClosed) throw new PlaybackStateError('CLOSED')
    return this.#lease.run((session) => {
      try {
        return body(session)
      } catch (error) {
        const failures = [error, ...failuresOf(() => this.#release())]
        if (failures.length > 1 || !isCleanRejection(error))
          failures.push(...failuresOf(() => this.#raster.invalidate()))
        throw joinFailures('Playback execution and release failed', failures)
      }
    })
  }

  #release(): void {
    const [task, prepared, validation] = [this.#task, this.#prepared, this.#validation]
    this.#task = this.#prepared = this.#validation = null
    this.#isClosed = true
    const failures = failuresOf(
      () => task?.close(),
      () => prepared?.free(),
      () => validation?.free(),
    )
    this.#lease.release()
    if (failures.length > 0) throw new AggregateError(failures, 'Playback execution release failed')
  }
}

function hasFunctions<Name extends string>(value: unknown, ...names: Name[]): value is Record<Name, () => unknown> {
  return names.every((name) => typeof (value as Partial<Record<Name, unknown>> | undefined)?.[name] === 'function')
}
