/** A thread's side of `disk-threads.ts`. It becomes part of a script, so Node's modules come from `process`. */

/** The pieces of work that a thread can do, by their names. */
export type DiskWork = Record<string, (...details: never[]) => unknown>

export type DiskAnswer = { value: unknown } | { failure: { message: string; code: string | undefined } }

export function serveDiskWork(work: DiskWork): void {
  const port = process.getBuiltinModule('node:worker_threads').parentPort!
  port.on('message', ([name, ...details]: [string, ...never[]]) => {
    try {
      port.postMessage({ value: work[name]!(...details) } satisfies DiskAnswer)
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException
      port.postMessage({ failure: { message, code } } satisfies DiskAnswer)
    }
  })
}
