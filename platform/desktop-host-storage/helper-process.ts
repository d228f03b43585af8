import { Worker } from 'node:worker_threads'

export interface ProcessWatch {
  /** The process may take so many milliseconds from now on. */
  allow(ms: number): void
}

/**
 * Node's arguments for a program's sub-command that watches over itself. It is told who starts it: were it to look for
 * itself, that one might be gone already.
 */
export function helperArguments(program: string, command: string, heapMb: number): string[] {
  return [`--max-old-space-size=${heapMb}`, program, command, String(process.pid)]
}

/**
 * Ends this process when it takes too long or too much memory, or when the one that has started it is gone. It watches
 * from a thread of its own, since a file may keep this one busy for ever. Limits of the heap don't count buffers.
 */
export function watchOverProcess({ ms, bytes }: { ms: number; bytes: number }): ProcessWatch {
  const starter = Number(process.argv[3])
  const watch = `
    const end = () => process.kill(process.pid, 'SIGKILL')
    let last = setTimeout(end, ${ms})
    require('node:worker_threads').parentPort.on('message', (ms) => {
      clearTimeout(last)
      last = setTimeout(end, ms)
    })
    setInterval(() => (process.memoryUsage.rss() > ${bytes} || process.ppid !== ${starter}) && end(), 50)`
  const thread = new Worker(watch, { eval: true, execArgv: [] })
  thread.unref()
  return { allow: (more) => thread.postMessage(more) }
}
