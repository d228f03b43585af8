import { randomUUID } from 'node:crypto'
import type { SQLInputValue } from 'node:sqlite'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

/** That an account has kept a task. */
export interface Relation {
  id: string
  taskId: string
  status: RelationStatus
  savedAt: number
}

export type RelationStatus = 'saved' | 'archived'

/** What can be done with a kept task. Done twice, each has the effect of once. */
export type RelationChange = 'archive' | 'restore' | 'remove'

export interface KeptTasks {
  /** The newest first. */
  list(accountId: string, status: RelationStatus): Relation[]
  of(accountId: string, taskIds: string[]): Relation[]
  keep(accountId: string, taskId: string): Relation
  /** Answers nothing for a removed one. */
  change(accountId: string, id: string, change: RelationChange): Relation | undefined
}

export function createKeptTasks(store: Store, now: () => number): KeptTasks {
  const select = (accountId: string, rest: string, ...values: SQLInputValue[]) =>
    store.all<Relation>(
      `SELECT id, task_id AS taskId, status, saved_at AS savedAt FROM kept_tasks WHERE account_id = ? ${rest}`,
      accountId,
      ...values,
    )
  const of = (accountId: string, taskId: string) => select(accountId, 'AND task_id = ?', taskId)

  return {
    list: (accountId, status) => select(accountId, 'AND status = ? ORDER BY saved_at DESC, id', status),
    of: (accountId, taskIds) => [...new Set(taskIds)].flatMap((taskId) => of(accountId, taskId)),

    keep(accountId, taskId) {
      store.run(
        `INSERT INTO kept_tasks VALUES (?, ?, ?, 'saved', ?)
          ON CONFLICT (account_id, task_id) DO UPDATE SET status = 'saved'`,
        randomUUID(),
        accountId,
        taskId,
        now(),
      )
      return of(accountId, taskId)[0]!
    },

    change(accountId, id, change) {
      if (change === 'remove') {
        store.run('DELETE FROM kept_tasks WHERE account_id = ? AND id = ?', accountId, id)
        return undefined
      }
      const status = change === 'archive' ? 'archived' : 'saved'
      store.run('UPDATE kept_tasks SET status = ? WHERE account_id = ? AND id = ?', status, accountId, id)
      const [changed] = select(accountId, 'AND id = ?', id)
      if (!changed) throw new Refusal('not_found')
      return changed
    },
  }
}
