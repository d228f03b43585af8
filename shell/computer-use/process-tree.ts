/*
 * Lists the running processes, finds all that descend from one of them, and ends a set of them.
 * The descendants have to be collected before anything is ended: a process whose parent is gone
 * gets another parent and can't be traced to the root any more.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { ChildProcesses } from '../host/desktop-host.ts'

export interface ProcessEntry {
  pid: number
  ppid: number
  pgid: number
  command: string
}

const MAX_LIST_MS = 2000
const MAX_LIST_BYTES = 2 * 1024 * 1024
const GRACE_MS = 500

export async function listProcesses(run: ChildProcesses['run'], platform = process.platform) {
  const processes = new Map<number, ProcessEntry>()
  // Without a list no descendants are found on Windows.
  if (platform === 'win32') return processes
  const limits = { timeoutMs: MAX_LIST_MS, maxBytes: MAX_LIST_BYTES }
  const { stdout } = await run('ps', ['-axo', 'pid=,ppid=,pgid=,command='], limits)
  for (const line of stdout.split(/\r?\n/)) {
    // The command is the whole rest of the line, spaces included. Lines of another form are
    // skipped.
    const [, pid, ppid, pgid, command] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.+)$/.exec(line) ?? []
    if (command) processes.set(Number(pid), { pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), command })
  }
  return processes
}

/** In the order found, without the root. */
export function collectDescendantPids(rootPid: number, processes: ReadonlyMap<number, ProcessEntry>): number[] {
  const found = new Set<number>()
  const open = [rootPid]
  for (let parent = open.pop(); parent !== undefined; parent = open.pop()) {
    for (const { pid, ppid } of processes.values()) {
      // Skipping the root and what is already found keeps the walk finite even if the parent
      // entries form a circle.
      if (ppid !== parent || pid === rootPid || found.has(pid)) continue
      found.add(pid)
      open.push(pid)
    }
  }
  return [...found]
}

/** Asks them to end, and soon ends those that haven't. Never this process. */
export async function terminateProcessSet(pids: Iterable<number>): Promise<void> {
  // For `process.kill`, 0 and negative numbers address whole groups instead of one process.
  const others = [...new Set(pids)].filter((pid) => Number.isInteger(pid) && pid > 0 && pid !== process.pid)
  others.sort((a, b) => b - a)
  for (const pid of others) signal(pid, 'SIGTERM')
  await delay(GRACE_MS)
  // Signal 0 asks who is still there after the grace time.
  for (const pid of others) if (signal(pid, 0)) signal(pid, 'SIGKILL')
}

/** Answers whether it was there to hear it. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch {
    // A process that is gone and one that may not be signalled both count as not there.
    return false
  }
}
