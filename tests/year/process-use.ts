import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

/** What a process and all that descend from it have used. Linux tells it below /proc. */
export interface ProcessUse {
  /** Also of those that have ended. */
  cpuMs: number
  /** What they share counts once. */
  megabytes: number
  processes: number
}

/** The kernel's ticks, which are the same on every machine of today. */
const TICK_MS = 10

export async function useOf(root: number): Promise<ProcessUse> {
  const family = familyOf(root, await allProcesses())
  const memory = await Promise.all(family.map(({ pid }) => kilobytesOf(pid)))
  return {
    cpuMs: family.reduce((sum, { ticks }) => sum + ticks, 0) * TICK_MS,
    megabytes: memory.reduce((sum, kilobytes) => sum + kilobytes, 0) / 1024,
    processes: family.length,
  }
}

/** Waits until all that a start has to do is over. */
export async function rests(root: number): Promise<void> {
  for (let before = await useOf(root); ;) {
    await delay(PAUSE_MS)
    const now = await useOf(root)
    if (now.cpuMs - before.cpuMs < PAUSE_MS / 10) return
    before = now
  }
}

const PAUSE_MS = 2000

interface Process {
  pid: number
  parent: number
  ticks: number
}

async function allProcesses(): Promise<Process[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
  const found = await Promise.all(ids.map((id) => readFile(`/proc/${id}/stat`, 'utf8').catch(() => '')))
  return found.filter(Boolean).map((stat) => {
    // The name before may have spaces and brackets of its own.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const used = fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0)
    return { pid: parseInt(stat, 10), parent: Number(fields[1]), ticks: used }
  })
}

function familyOf(root: number, all: readonly Process[]): Process[] {
  const family = all.filter(({ pid }) => pid === root)
  for (const member of family) family.push(...all.filter(({ parent }) => parent === member.pid))
  return family
}

async function kilobytesOf(pid: number): Promise<number> {
  const rollup = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8').catch(() => '')
  return Number(/^Pss:\s+(\d+)/m.exec(rollup)?.[1] ?? 0)
}
