/*
 * Times settings written through the desktop local state against the same number of writes made
 * with `node:sqlite` directly, then measures how long the event loop stands still during such
 * writes. Both work in one temporary folder, which is removed at the end.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { Measure } from '../../scripts/bench/harness.ts'
import { createDesktopLocalState } from './desktop-local-state.ts'
import { closeAllStateDbs } from './quillstead-state-db.ts'

const WRITES = 2000

export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const localState = createDesktopLocalState({ getRootDir: () => folder })
  // Opens the backend beforehand, so the opening isn't part of the measured time.
  await localState.getBackendName()
  const writeSettings = async () => {
    // 50 keys take turns, so each is written 40 times and most writes replace an earlier value.
    for (let key = 0; key < WRITES; key += 1) await localState.writeAppLocalKv(`key-${key % 50}`, { key })
  }
  const driver = new DatabaseSync(path.join(folder, 'driver.db'))
  driver.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL')
  driver.exec('CREATE TABLE kv (key TEXT PRIMARY KEY, value TEXT)')

  await measure({
    name: `${WRITES} settings written`,
    run: writeSettings,
    peer: {
      name: 'the driver alone',
      run() {
        const insert = driver.prepare('INSERT OR REPLACE INTO kv VALUES (?, ?)')
        for (let key = 0; key < WRITES; key += 1) insert.run(`key-${key % 50}`, JSON.stringify({ key }))
      },
    },
    limit: { ratio: 2 },
  })
  await measure({
    name: 'Longest standstill of the shell meanwhile',
    rounds: 5,
    async run() {
      const delay = monitorEventLoopDelay({ resolution: 1 })
      delay.enable()
      await writeSettings()
      delay.disable()
      // The delay is in nanoseconds: 50,000,000 become the 50 milliseconds of the limit.
      return delay.max / 1e6
    },
    limit: { longest: 50 },
  })
  driver.close()
  // Closed before the folder goes, since Windows doesn't normally delete open files.
  await closeAllStateDbs()
  await rm(folder, { recursive: true })
}
