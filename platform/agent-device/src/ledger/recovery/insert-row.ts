import type { SQLInputValue } from 'node:sqlite'
import type { Store } from '../../storage/store.ts'

export function insertRow(store: Store, table: string, row: object): void {
  const columns = Object.entries(row) as [name: string, value: SQLInputValue][]
  store.run(
    `INSERT INTO ${table} (${columns.map(([name]) => name).join()}) VALUES (${columns.map(() => '?').join()})`,
    ...columns.map(([, value]) => value),
  )
}
