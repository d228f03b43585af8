import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createStore } from '../storage/store.ts'
import { createLedger } from './ledger.ts'
import { createRunSchedule } from './run-schedule.ts'
import { migrate } from './tables/migrate.ts'

test('a schedule that can’t write for a while goes on afterwards', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const database = new DatabaseSync(':memory:')
  database.exec('PRAGMA foreign_keys = OFF')
  migrate(database)
  const store = createStore(database, { onEffectFailed: () => {} })
  store.run("INSERT INTO interaction VALUES ('question', 'run', '', 1, 1, 1, 1, 0, NULL)")

  const onUnobserved = vi.fn()
  const expire = vi
    .fn(() => store.run('UPDATE interaction SET settled_seq = 2'))
    .mockImplementationOnce(() => {
      throw new Error('database or disk is full')
    })
  const schedule = createRunSchedule(createLedger(store, Date.now), expire, onUnobserved)
  schedule.assign({ work() {}, cancel() {} })
  expect(onUnobserved).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(10_000)
  expect(expire).toHaveBeenCalledTimes(2)
  schedule.close()
})
