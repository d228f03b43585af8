/**
 * Threads for thousands of questions to the disk. Node's own threads take one question at a time, and handing each one
 * over holds up the shell for longer than the disk needs to answer it.
 */
import type { Worker } from 'node:worker_threads'
import type { DiskAnswer, DiskWork } from './serve-disk-work.ts'

/** Has a thread do a piece of work, in the order of the calls. Failures keep their code. */
export type OnDiskThread<Work extends DiskWork> = <Name extends keyof Work>(
  name: Name,
  ...details: Parameters<Work[Name]>
) => Promise<ReturnType<Work[Name]>>

export interface DiskThreadOptions {
  /** The `?script` of a module whose `serve` hands its work to `serveDiskWork`. */
  loadScript(): Promise<{ default: string }>
  spawn?(source: string): Worker
  idleMs?: number
}

/** More than this many pieces at once gain nothing. */
export const DISK_THREADS = 4

/** Threads start as they are needed and end when they have long been idle. Idle ones never keep the process alive. */
export function createDiskThreads<Work extends DiskWork>({
  loadScript,
  spawn = spawnThread,
  idleMs = 60_000,
}: DiskThreadOptions): OnDiskThread<Work> {
  const waiting: Job[] = []
  const idle: { worker: Worker; retirement: NodeJS.Timeout }[] = []
  const busy = new Map<Worker, Job>()
  let script: Promise<string> | undefined

  return async (name, ...details) => {
    const source = await (script ??= loadScript().then((module) => `${module.default}\nexported.serve()`))
    const { promise, resolve, reject } = Promise.withResolvers<never>()
    waiting.push({ message: [name, ...details], resolve, reject })
    handOut(source)
    return promise
  }

  function handOut(source: string): void {
    while (waiting.length > 0 && busy.size < DISK_THREADS) {
      // The last one to be used, so that those beyond the need come to their end.
      const rested = idle.pop()
      clearTimeout(rested?.retirement)
      const worker = rested?.worker ?? startIfGranted(source)
      if (!worker) return
      const job = waiting.shift()!
      busy.set(worker, job)
      worker.ref()
      worker.postMessage(job.message)
    }
  }

  /** The system may have no thread to spare. Those at work then take what is waiting; without any, it fails. */
  function startIfGranted(source: string): Worker | null {
    try {
      return start(source)
    } catch (cause) {
      if (busy.size === 0) for (const job of waiting.splice(0)) job.reject(brokeOff(cause))
      return null
    }
  }

  function start(source: string): Worker {
    const worker = spawn(source)
    let cause: unknown
    worker.on('message', (answer: DiskAnswer) => {
      const job = busy.get(worker)!
      busy.delete(worker)
      worker.unref()
      idle.push({ worker, retirement: setTimeout(retire, idleMs, worker).unref() })
      handOut(source)
      if ('value' in answer) job.resolve(answer.value as never)
      else job.reject(Object.assign(new Error(answer.failure.message), { code: answer.failure.code }))
    })
    worker.on('error', (error) => (cause = error))
    worker.on('exit', () => {
      busy.get(worker)?.reject(brokeOff(cause))
      busy.delete(worker)
      forget(worker)
      handOut(source)
    })
    return worker
  }

  function retire(worker: Worker): void {
    forget(worker)
    void worker.terminate()
  }

  function forget(worker: Worker): void {
    const index = idle.findIndex((rested) => rested.worker === worker)
    if (index >= 0) clearTimeout(idle.splice(index, 1)[0]!.retirement)
  }
}

/** The thread has ended in the middle of its work, or none could be started, which says nothing about the folder. */
export const BROKE_OFF = 'DISK_WORK_BROKE_OFF'

interface Job {
  message: unknown[]
  resolve(value: never): void
  reject(error: unknown): void
}

function brokeOff(cause: unknown): Error {
  return Object.assign(new Error('The work on the disk broke off', { cause }), { code: BROKE_OFF })
}

function spawnThread(source: string): Worker {
  // Loaded only here: every start passes the migration, and hardly one needs a thread.
  const threads = process.getBuiltinModule('node:worker_threads')
  return new threads.Worker(source, { eval: true, execArgv: [] })
}
