/** Moves the data of earlier releases, which had another name, to where this one keeps it. */
import { mkdir, realpath, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import {
  QUILLSTEAD_NAMESPACE_MIGRATION_RECEIPT,
  legacyTavelStateDbPath,
  quillsteadStateDbPath,
  sqliteDatabaseFamily,
} from '../environment/product-storage-layout.ts'
import { isChildPathInside, nowIso } from '../environment/shared-helpers.ts'
import { type LegacyFolderMove, kindOf, moveLegacyFolder } from '../disk/legacy-folder-merge.ts'
import { moveFamilies } from '../disk/move-files.ts'

export interface NamespaceMigrationOptions {
  runtimeEnv: { readonly userDataRoot: string; readonly legacyUserDataRoots: readonly string[] }
  logger: Pick<Console, 'info' | 'warn'>
  now?(): string
}

export type NamespaceMigrationResult =
  | { readonly migrated: false; readonly reason: 'receipt-exists'; readonly receiptPath: string }
  | ({ readonly migrated: boolean; readonly receiptPath: string } & NamespaceMigrationReceipt)

export interface NamespaceMigrationReceipt {
  readonly schema: 'quillstead.desktop.namespace-migration.v1'
  readonly completedAt: string
  readonly canonicalRoot: string
  /** The legacy roots that were there. */
  readonly sources: readonly string[]
  readonly moved: readonly string[]
  readonly conflicts: readonly NamespaceConflict[]
  readonly status: 'completed' | 'completed_with_conflicts'
}

/** Something that stays where it is, so that nothing else is replaced. */
export interface NamespaceConflict {
  path: string
  reason: LegacyFolderMove['conflicts'][number]['reason'] | 'canonical-database-file-exists'
  legacyRoot?: string
}

/**
 * Runs to its end once for each user data root, before anything opens the state database. After a failure the next
 * start goes on with what is left.
 */
export async function migrateLegacyTavelNamespace({
  runtimeEnv,
  logger,
  now = nowIso,
}: NamespaceMigrationOptions): Promise<NamespaceMigrationResult> {
  if (!runtimeEnv?.userDataRoot) throw new Error('Quillstead namespace migration requires runtimeEnv.userDataRoot')
  const canonicalRoot = path.resolve(runtimeEnv.userDataRoot)
  const receiptPath = path.join(canonicalRoot, QUILLSTEAD_NAMESPACE_MIGRATION_RECEIPT)
  if ((await kindOf(receiptPath)) === 'file') {
    return Object.freeze({ migrated: false, reason: 'receipt-exists', receiptPath })
  }

  const sources: string[] = []
  let moved: string[] = []
  let conflicts: NamespaceConflict[] = []
  for (const legacyRoot of new Set(runtimeEnv.legacyUserDataRoots.map((root) => path.resolve(root)))) {
    if ((await kindOf(legacyRoot)) !== 'directory' || (await leadsInto(canonicalRoot, legacyRoot))) continue
    const move = await takeOver(legacyRoot, canonicalRoot)
    sources.push(legacyRoot)
    moved = moved.concat(move.moved)
    conflicts = conflicts.concat(move.conflicts.map((conflict) => ({ ...conflict, legacyRoot })))
  }
  await mkdir(canonicalRoot, { recursive: true, mode: 0o700 })
  const database = await renameStateDatabase(canonicalRoot)
  moved = moved.concat(database.moved)
  conflicts = conflicts.concat(database.conflicts)

  const sorted = moved.toSorted(byCodeUnits)
  const receipt: NamespaceMigrationReceipt = {
    schema: 'quillstead.desktop.namespace-migration.v1',
    completedAt: now(),
    canonicalRoot,
    sources: Object.freeze(sources),
    moved: Object.freeze(sorted.filter((name, index) => name !== sorted[index - 1])),
    conflicts: Object.freeze(conflicts),
    status: conflicts.length > 0 ? 'completed_with_conflicts' : 'completed',
  }
  // With a hundred thousand names, sorting them and writing them out each take a while.
  await nextTurn()
  await replaceFile(receiptPath, `${JSON.stringify(receipt, null, 2)}\n`, { mode: 0o600 })
  const migrated = sources.length > 0 || database.moved.length > 0
  if (conflicts.length > 0) {
    logger.warn('[startup] Quillstead namespace migration preserved legacy conflicts', receipt)
  } else if (migrated) {
    logger.info('[startup] Quillstead namespace migration completed', receipt)
  }
  return Object.freeze({ migrated, receiptPath, ...receipt })
}

async function takeOver(legacyRoot: string, canonicalRoot: string): Promise<LegacyFolderMove> {
  await mkdir(path.dirname(canonicalRoot), { recursive: true })
  const kind = await kindOf(canonicalRoot)
  if (kind !== 'missing' && kind !== 'directory') {
    throw Object.assign(new Error(`Quillstead userData root is not a directory: ${canonicalRoot}`), {
      code: 'QUILLSTEAD_USER_DATA_ROOT_INVALID',
    })
  }
  // Fails while it holds anything, and then it is merged into.
  await rmdir(canonicalRoot).catch(() => {})
  return moveLegacyFolder(legacyRoot, canonicalRoot)
}

/** The database and its logs get their new names together, or keep the old ones. */
async function renameStateDatabase(
  canonicalRoot: string,
): Promise<{ moved: string[]; conflicts: NamespaceConflict[] }> {
  const targets = sqliteDatabaseFamily(quillsteadStateDbPath(canonicalRoot))
  const family = await Promise.all(
    sqliteDatabaseFamily(legacyTavelStateDbPath(canonicalRoot)).map(async (source, position) => {
      const target = targets[position] ?? source
      const hasSource = (await kindOf(source)) !== 'missing'
      return { source, target, hasSource, hasTarget: (await kindOf(target)) !== 'missing' }
    }),
  )
  const present = family.filter((file) => file.hasSource)
  if (present.length === 0) return { moved: [], conflicts: [] }
  const [hasMoved] = await moveFamilies(canonicalRoot, canonicalRoot, [family])
  if (hasMoved) return { moved: present.map(({ target }) => path.basename(target)), conflicts: [] }
  const reason = 'canonical-database-file-exists'
  return { moved: [], conflicts: present.map(({ source }) => ({ path: path.basename(source), reason })) }
}

function byCodeUnits(one: string, other: string): number {
  if (one === other) return 0
  return one < other ? -1 : 1
}

/** Whether the path lies in the folder, also by way of links. A folder can't move into itself. */
async function leadsInto(target: string, folder: string): Promise<boolean> {
  return isChildPathInside(await nearestRealPath(target), await realpath(folder))
}

async function nearestRealPath(target: string): Promise<string> {
  try {
    return await realpath(target)
  } catch (error) {
    const parent = path.dirname(target)
    if (parent === target) throw error
    return nearestRealPath(parent)
  }
}
