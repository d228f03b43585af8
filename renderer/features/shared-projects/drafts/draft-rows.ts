/*
 * Turns a flat list of workspace entries into the visible lines of a folder tree. Entries and the
 * deleted files of the changes are grouped once by parent path, then a walk from the root goes
 * down only into folders whose path is in the expanded set. Rows come out in display order, each
 * with its depth and the kind of its change.
 */
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import type { FileDraftChange } from '../hosted/drafts/draft-tree.ts'

/** A line of the draft's tree. */
export interface DraftRow {
  readonly entry: WorkspaceTreeEntry
  readonly name: string
  readonly depth: number
  readonly isFolder: boolean
  readonly isExpanded: boolean
  readonly change?: FileDraftChange['kind']
}

/** The files of the open folders, with those that the draft deletes: folders first, then by their names. */
export function draftRows(
  entries: readonly WorkspaceTreeEntry[],
  expanded: ReadonlySet<string>,
  changes: readonly FileDraftChange[],
): DraftRow[] {
  const kinds = new Map(changes.map(({ path, kind }) => [path, kind]))
  // A deleted file is shown from its state before the change; a deletion without one gets no row.
  const deleted = changes.flatMap(({ kind, before }) => (kind === 'deleted' && before ? [before] : []))
  const children = Map.groupBy([...entries, ...deleted], ({ relativePath }) => parentOf(relativePath))
  const rows: DraftRow[] = []

  function add(folder: string, depth: number): void {
    const inside = (children.get(folder) ?? []).toSorted(
      (one, other) => Number(isFolder(other)) - Number(isFolder(one)) || byName(one.relativePath, other.relativePath),
    )
    for (const entry of inside) {
      const path = entry.relativePath
      const isExpanded = expanded.has(path)
      const name = path.slice(path.lastIndexOf('/') + 1)
      rows.push({ entry, name, depth, isFolder: isFolder(entry), isExpanded, change: kinds.get(path) })
      // Children are pushed right after their folder, so the flat array reads from top to bottom.
      if (isFolder(entry) && isExpanded) add(path, depth + 1)
    }
  }
  add('', 0)
  return rows
}

export function parentOf(path: string): string {
  // 'a/b/c' gives 'a/b'. For 'a' the index is -1, raised to 0, which gives '', the root's key.
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

const { compare: byName } = new Intl.Collator(undefined, { numeric: true })

function isFolder({ node }: WorkspaceTreeEntry): boolean {
  return node.case === 'directory'
}
