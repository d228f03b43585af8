/*
 * Draws one frame over several calls: begin copies the input in and gets a task handle, step runs
 * until the module reports completion, and take fetches the pixels. These three go through #guard,
 * which refuses overlapping or late calls and ends the component on any throw. Every way out,
 * close included, leads through #release, which cleans up at most once and tells the host that it
 * may work again.
 */
import type { RasterReply, SteppedRaster } from '../contracts/components.ts'
import { MAX_WORK_UNITS } from '../contracts/limits.ts'
import type { ModuleObject } from '../contracts/loaders.ts'
import { clearWords, isInside, LentMemory, readWords } from '../contracts/module-memory.ts'
import { callModule, isFrameStatus, isFatalStatus, isPicture, rejected, takePixels } from './module-answers.ts'

/** The component, as far as a frame that is drawn in steps has to do with it. */
export interface ExecutionHost {
  module: ModuleObject
  /** Whether the component still has this very module. */
  isAlive(): boolean
  /** Ends the component. */
  poison(): void
  /** The component may do something else. */
  finish(): void
}

/** A frame that is drawn in steps. Its component does nothing else until it is taken or closed. */
export class RasterExecution implements SteppedRaster {
  readonly #host: ExecutionHost
  readonly #width: number
  readonly #height: number
  readonly #memory: LentMemory
  /**
   * 0 stands for none yet. Both are set in #begin, and #task goes back to 0 on release so that no
   * handle is dropped twice.
   */
  #slots = 0
  #task = 0
  #isBusy = false
  #isReleased = false
  #isComplete = false

  private constructor(host: ExecutionHost, frame: Uint32Array) {
    this.#host = host
    this.#width = frame[2]!
    this.#height = frame[3]!
    this.#memory = new LentMemory(host.module, host.isAlive, 'Execution allocation failed')
  }

  /** Answers the status when the module doesn't take the frame. */
  static begin(host: ExecutionHost, frame: Uint32Array, images: Uint8Array | undefined): RasterExecution | number {
    // A rejected begin has already released itself, so the caller gets just the number and has
    // nothing to close.
    const execution = new RasterExecution(host, frame)
    const status = execution.#guard(() => execution.#begin(frame, images))
    return status === 0 ? execution : status
  }

  get closed(): boolean {
    return this.#isReleased
  }

  get complete(): boolean {
    return this.#isComplete
  }

  /**
   * A bad count throws before #guard, so it costs neither the execution nor the component. A
   * failing status releases the execution, and later steps throw.
   */
  step(workUnits = 1): ReturnType<SteppedRaster['step']> {
    if (!Number.isInteger(workUnits) || workUnits < 1 || workUnits > MAX_WORK_UNITS) {
      throw new RangeError('Invalid work units')
    }
    return this.#guard(() => {
      const [status, done] = this.#call('_qo_skia_raster_step', [this.#task, workUnits, this.#slots])
      // The slot may say only 0 or 1, and 1 only along with status 0.
      if (done > 1 || (status !== 0 && done !== 0)) throw new Error('Invalid execution completion')
      if (status !== 0) return this.#reject(status)
      this.#isComplete = done === 1
      return { status, complete: this.#isComplete }
    })
  }

  take(): RasterReply {
    if (!this.#isComplete) throw new Error('Execution incomplete')
    return this.#guard(() => {
      const { module } = this.#host
      // #call clears just the first slot. Here both are cleared, so that old words can't pass for
      // a pointer or a length.
      clearWords(module, this.#slots, 2)
      const status = callModule(module, '_qo_skia_raster_take', this.#task, this.#slots, this.#slots + 4)
      const [pointer = 0, byteLength = 0] = readWords(module, this.#slots, 2)
      const [width, height] = [this.#width, this.#height]
      const isSound = status === 0 && isPicture(module, { pointer, byteLength }, width, height)
      if (!isSound) throw new Error('Invalid execution pixel ownership')
      const pixels = takePixels(module, { pointer, byteLength })
      // Still drops the task and frees the input, since taking the pixels does neither. The
      // execution is closed from here on.
      this.#release(true)
      return { status: 0, width, height, pixels }
    })
  }

  /**
   * May be called repeatedly and after take; only a call from within a running step, take or begin
   * throws.
   */
  close(): void {
    if (this.#isBusy) throw new Error('Execution busy')
    if (!this.#isReleased) this.#release(this.#host.isAlive())
  }

  #begin(frame: Uint32Array, images: Uint8Array | undefined): number {
    const { module } = this.#host
    const words = this.#memory.copyIn(frame)
    this.#slots = this.#memory.slots(2)
    const pictures = images?.length ? this.#memory.copyIn(images) : 0
    // The flag before the slot tells absent images from empty ones: undefined gives 0, 0, 0 and an
    // empty array gives 0, 0, 1.
    const given = [words, frame.length, pictures, images?.length ?? 0, images ? 1 : 0, this.#slots]
    const [status, task] = this.#call('_qo_skia_raster_begin', given)
    // A handle has to be a multiple of 4 inside the module's memory: 4096 passes the first test,
    // 4098 doesn't. On a failing status it must be 0.
    const isHandle = task % 4 === 0 && isInside(module, { pointer: task, byteLength: 1 })
    if (status === 0 ? !isHandle : task !== 0) throw new Error('Invalid execution handle ownership')
    if (status === 0) this.#task = task
    else this.#reject(status)
    return status
  }

  /** Answers the status, and what the module says in the first slot. */
  #call(name: string, values: number[]): [status: number, answer: number] {
    const { module } = this.#host
    clearWords(module, this.#slots, 1)
    const status = callModule(module, name, ...values)
    if (!isFrameStatus(status)) throw new Error('Invalid execution status')
    return [status, readWords(module, this.#slots, 1)[0]!]
  }

  #reject(status: number): RasterReply {
    // Poisoning comes first, so isAlive is then false and #release leaves a broken module
    // uncalled. After a milder status the task is dropped and the memory freed.
    if (isFatalStatus(status)) this.#host.poison()
    this.#release(this.#host.isAlive())
    return rejected(status)
  }

  #guard<Result>(body: () => Result): Result {
    if (this.#isBusy) throw new Error('Execution busy')
    if (this.#isReleased) throw new Error('Execution closed')
    if (!this.#host.isAlive()) {
      this.#release(false)
      throw new Error('Component invalid')
    }
    this.#isBusy = true
    try {
      return body()
    } catch (error) {
      this.#host.poison()
      // Does nothing if the body had already released before it threw.
      this.#release(false)
      throw error
    } finally {
      this.#isBusy = false
    }
  }

  #release(cleansUp: boolean): void {
    if (this.#isReleased) return
    // Marked before the module is called, so a failure while cleaning up can't lead to a second
    // attempt. The finally below reports finish even then, or the component would stay busy.
    this.#isReleased = true
    const task = this.#task
    this.#task = 0
    try {
      if (!cleansUp) return
      if (task !== 0) callModule(this.#host.module, '_qo_skia_raster_drop', task)
      this.#memory.free()
    } catch (error) {
      this.#host.poison()
      throw error
    } finally {
      this.#host.finish()
    }
  }
}
