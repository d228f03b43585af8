import type { SharedProjectRow, SharedVersionRow } from '../../ledger/tables/shared-projects.ts'

/** A version as members and home name it. */
export function versionSnapshot(
  { workspace }: Pick<SharedProjectRow, 'workspace'>,
  { revision, tree }: Pick<SharedVersionRow, 'revision' | 'tree'>,
) {
  return { workspaceId: { value: workspace }, headRevision: BigInt(revision), treeDigest: { value: tree } }
}
