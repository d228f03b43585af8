/** What the state database knows about files in a workspace, by their absolute paths. */
import type { SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { compactError } from '../environment/shared-helpers.ts'

/** Has every path follow a folder that moved. Answers for each table how many rows did, or why they don't. */
export async function rebaseStoredPaths(
  state: SqlState,
  oldPath: string,
  newPath: string,
): Promise<Record<string, number | string>> {
  const counts: Record<string, number | string> = {}
  for (const [table, column] of REBASED_COLUMNS) {
    try {
      const changes = await state.transaction((inner) => rebaseColumn(inner, table, column, oldPath, newPath))
      const known = counts[table] ?? 0
      counts[table] = typeof known === 'number' ? known + changes : known
    } catch (error) {
      counts[table] = `error: ${compactError(error)}`
    }
  }
  return counts
}

const REBASED_COLUMNS: [table: string, column: string][] = [
  ['message_artifact_links', 'path'],
  ['artifact_observations', 'path'],
  ['artifact_shares', 'path'],
  ['artifact_shares', 'source_path'],
]

/** SQLite measures the old path itself: JavaScript counts some characters twice. */
async function rebaseColumn(
  state: SqlState,
  table: string,
  column: string,
  oldPath: string,
  newPath: string,
): Promise<number> {
  const { changes } = await state.run(
    `UPDATE ${table} SET ${column} = ? || substr(${column}, length(?) + 1)
     WHERE ${column} = ? OR substr(${column}, 1, length(?) + 1) = ? || '/'`,
    [newPath, oldPath, oldPath, oldPath, oldPath],
  )
  return changes
}
