import { registerDisposable } from './quillstead-disposables.ts'

/** Work that is handed to the answer comes to its end before the process does, as far as the quit's deadline allows. */
export function finishBeforeQuit(name: string): <Result>(work: Promise<Result>) => Promise<Result> {
  const unfinished = new Set<Promise<unknown>>()
  registerDisposable(name, async () => {
    while (unfinished.size > 0) await Promise.allSettled(unfinished)
  })
  return async (work) => {
    unfinished.add(work)
    try {
      return await work
    } finally {
      unfinished.delete(work)
    }
  }
}
