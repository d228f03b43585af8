import { Worker } from 'node:worker_threads'

/**
 * Ends this process when it takes too long or too much memory, or when the one that has started it is gone. It watches
 * from a thread of its own, since a file may keep this one busy for ever. Limits of the heap don't count buffers.
 */
export function watchOverProcess({ ms, bytes }: { ms: number; bytes: number }): void {
  const watch = `
    const parent = process.ppid
    const end = () => process.kill(process.pid, 'SIGKILL')
    setTimeout(end, ${ms})
    setInterval(() => (process.memoryUsage.rss() > ${bytes} || process.ppid !== parent) && end(), 50)`
  new Worker(watch, { eval: true, execArgv: [] }).unref()
}
