/** The catalog of the folders in which the agent may work. */
import path from 'node:path'
import type { SqlRow, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { createKeptWorkspaceIds } from '@quillstead/native-device-host/workspaces/kept-workspace-ids'
import {
  type WorkspaceDirectoryEntry,
  createWorkspaceDirectoryCatalog,
  upsertWorkspaceDirectory,
} from '@quillstead/native-device-host/workspaces/workspace-directory'
import type { AnswerOf, ReceivedPayload } from '@quillstead/types/desktop-commands'
import type { WorkspaceCommands } from '@quillstead/types/desktop-commands/workspaces'
import { ownMember } from '@quillstead/types/json-object'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { QUILLSTEAD_STATE_DB_FILE } from '../environment/product-storage-layout.ts'
import { nowIso, text } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import type { HandledEnvelope } from '../registry/command-results.ts'
import { createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'
import { hasUserContent } from './default-folder-move.ts'
import { type DefaultWorkspaceMove, moveDefaultWorkspace } from './default-workspace-move.ts'
import { followMovedUserData } from './moved-user-data.ts'
import {
  QUILLSTEAD_WORKSPACE_STATE_RETIRED_TABLES,
  QUILLSTEAD_WORKSPACE_STATE_TABLES,
  importLegacyWorkspaceStores,
  initializeQuillsteadWorkspaceStateDb,
} from './quillstead-workspace-state-schema.ts'
import { rebaseStoredPaths } from './stored-paths.ts'
import { stableLegacyRuntimeScopeId, stablePathId, stableRuntimeScopeId } from './workspace-identifiers.ts'

export interface QuillsteadWorkspaceDomain {
  ensureDefaultWorkspace(): Promise<WorkspaceRecord>
  /** Registers the default workspace first, unless told not to. */
  listWorkspaces(options?: { ensureDefault?: boolean }): Promise<WorkspaceRecord[]>
  registerWorkspace(payload: CommandPayload): Promise<WorkspaceRecord>
  /** Has a workspace lie at another place from now on. All that belongs to it stays with it. */
  relocateWorkspace(payload: CommandPayload): Promise<WorkspaceRecord>
  /** By id, else by path, which registers an unknown folder. Otherwise the default workspace. */
  resolveWorkspace(payload: CommandPayload): Promise<WorkspaceRecord>
  /**
   * The first call that gets through sets a marker, and later ones answer `already-migrated`.
   * Without named roots a default is moved from wherever it lies.
   */
  migrateDefaultWorkspaceIfNeeded(options?: { legacyWorkspaceRoots?: readonly string[] }): Promise<DefaultWorkspaceMove>
  /**
   * Has the default workspace lie in the folder that the user has named for this start, its conversations along with it.
   * Without one it goes back from there to where it lay before, if files are still there.
   */
  placeDefaultWorkspace(chosen: string | null): Promise<void>
  /**
   * A name that is no workspace command gives `{ handled: false }` and no error. A command that
   * fails rejects.
   */
  handleCommand(command: string, payload?: CommandPayload): Promise<HandledEnvelope>
}

/**
 * Takes its names from the command types, so a new `quillstead_workspace_` command there doesn't
 * compile until `answers` has an entry for it.
 */
type WorkspaceAnswers = {
  [Name in Extract<keyof WorkspaceCommands, `quillstead_workspace_${string}`>]: (
    payload: ReceivedPayload<Name>,
  ) => Promise<AnswerOf<Name>>
}

export interface WorkspaceDomainOptions {
  /**
   * Asked anew at each use, not once when the domain is made.
   */
  defaultWorkspaceDir(): string
  /** The list of workspaces that earlier releases kept. */
  readLegacyWorkspaceStore?(fallback: unknown): Promise<unknown>
  /**
   * Without it the database lies beside the default folder: `/data/workspace` puts it into
   * `/data`.
   */
  stateDbPath?(): string
  /** Where earlier releases kept the user's data, workspaces among it. It lies beside the state database now. */
  legacyUserDataRoots?: readonly string[]
}

/** Where the default workspace lay before a start that has named another place for it. */
const LEFT_PLACE_KEY = 'workspace_default_left_place'

/**
 * The closure holds what the methods share: the database access, the catalog and the promise of
 * the start-up migration. The catalog does the work on single workspaces, and this function adds
 * the steps that concern earlier releases and the place of the default.
 */
export function createQuillsteadWorkspaceDomain({
  defaultWorkspaceDir,
  readLegacyWorkspaceStore = async (fallback) => fallback,
  stateDbPath = () => path.join(path.dirname(path.resolve(defaultWorkspaceDir())), QUILLSTEAD_STATE_DB_FILE),
  legacyUserDataRoots = [],
}: WorkspaceDomainOptions): QuillsteadWorkspaceDomain {
  const database = createQuillsteadStateDbAccess({
    stateDbPath,
    initializeKey: 'workspace-domain',
    ownedTables: [...QUILLSTEAD_WORKSPACE_STATE_TABLES, ...QUILLSTEAD_WORKSPACE_STATE_RETIRED_TABLES],
    initialize: (state) => initializeQuillsteadWorkspaceStateDb(state, { nowIso }),
  })
  // The folder of the state database counts as the user data root. The kept ids lie there, and
  // workspaces from older roots are followed to it.
  const userDataRoot = () => path.dirname(path.resolve(stateDbPath()))
  // Ids are kept in a file as well, so that a relocated folder gets its own back even after its
  // row is lost. The second function tells which ids a path gives by itself.
  const keptIds = createKeptWorkspaceIds(
    () => path.join(userDataRoot(), 'workspace-ids.json'),
    (directory) => ({
      id: stablePathId('workspace', directory),
      runtimeScopeId: stableRuntimeScopeId(directory),
    }),
  )
  // The catalog gets the `openStateDb` from below and not the one of `database`, so its calls wait
  // for the migration too.
  const catalog = createWorkspaceDirectoryCatalog({
    openStateDb,
    defaultDirectory: defaultWorkspaceDir,
    newWorkspaceId: stableRuntimeScopeId,
    localId: (directory) => stablePathId('workspace', directory),
    nowIso,
    decodeRow,
    userDataRoot,
    keptIds,
  })
  // One promise for all callers, so that overlapping first calls don't run the migration twice.
  let namespaceMigration: Promise<void> | undefined

  const answers: WorkspaceAnswers = {
    // This and the next entry drop the payload. Otherwise a command could pass members such as
    // `ensureDefault` on to the catalog as options.
    quillstead_workspace_default: () => catalog.ensureDefault(),
    quillstead_workspace_list: () => catalog.list(),
    quillstead_workspace_register: (payload) => catalog.registerSelectedDirectory(payload),
    quillstead_workspace_relocate: relocateWorkspace,
    quillstead_workspace_resolve: resolveWorkspace,
  }

  return {
    ensureDefaultWorkspace: catalog.ensureDefault,
    listWorkspaces: catalog.list,
    registerWorkspace: catalog.registerSelectedDirectory,
    relocateWorkspace,
    resolveWorkspace,
    async migrateDefaultWorkspaceIfNeeded({ legacyWorkspaceRoots = [] } = {}) {
      // Opening comes first because it imports the older lists, and the default that has to move
      // may come from one of them.
      const state = await openStateDb()
      // The move compares this path as text with the one from `decodeRow`, which is resolved too.
      const newPath = path.resolve(defaultWorkspaceDir())
      return moveDefaultWorkspace({ state, newPath, legacyWorkspaceRoots, decodeRow, upsertWorkspaceRow })
    },
    // Remembers the place that the default left until a start without a chosen folder. With a
    // default in `/a`, a start with `/b` notes `/a`, and one with `/c` after it leaves that note
    // alone. A start with `null` then leads back to `/a` if files are there, and otherwise the
    // default stays in `/c`.
    async placeDefaultWorkspace(chosen) {
      const state = await openStateDb()
      const left = text((await state.get('SELECT value FROM schema_meta WHERE key = ?', [LEFT_PLACE_KEY]))?.value)
      if (chosen) {
        await catalog.moveDefault(path.resolve(chosen), async (inner, oldPath, newPath) => {
          await rebaseStoredPaths(inner, oldPath, newPath)
          // `IGNORE` keeps the first place. Replacing it would note a folder that was itself
          // chosen for one start.
          await inner.run('INSERT OR IGNORE INTO schema_meta (key, value) VALUES (?, ?)', [LEFT_PLACE_KEY, oldPath])
        })
      } else if (left) {
        if (await hasUserContent(left)) await catalog.moveDefault(left, rebaseStoredPaths)
        // Deleted whether or not the default went back, since its present place is now the lasting
        // one. It comes after the move, so that a move that throws leaves the note for the next
        // start.
        await state.run('DELETE FROM schema_meta WHERE key = ?', [LEFT_PLACE_KEY])
      }
    },
    async handleCommand(command, payload = {}) {
      // The prefix `tavel_` stands for the same commands: `tavel_workspace_list` is answered by
      // `quillstead_workspace_list`.
      const answer = ownMember<(payload: CommandPayload) => Promise<unknown>>(
        answers,
        command.replace(/^tavel_/, 'quillstead_'),
      )
      return answer ? { handled: true, value: await answer(payload) } : { handled: false }
    },
  }

  function relocateWorkspace({ workspaceId, path: directory }: CommandPayload): Promise<WorkspaceRecord> {
    // The rebase goes along so that stored paths of files follow the workspace to its new folder.
    return catalog.relocate({ id: text(workspaceId), directory: text(directory) }, rebaseStoredPaths)
  }

  // The id is tried before the path, and an unknown id is no error. `{ workspaceId: 'gone', path:
  // '/ws/a' }` finds or registers `/ws/a`, while `{ workspaceId: 'gone' }` alone ends at the
  // default workspace.
  async function resolveWorkspace(payload: CommandPayload): Promise<WorkspaceRecord> {
    const id = text(payload.workspaceId) || text(payload.workspace_id)
    const wantedPath = text(payload.workspacePath) || text(payload.workspace_path) || text(payload.path)
    // Stored paths are resolved, so `/ws/./a` must become `/ws/a` to be found. An empty text is
    // left as it is, because resolving it would name the current folder of the process.
    const directory = wantedPath && path.resolve(wantedPath)
    const workspaces = await catalog.list()
    const known =
      (id && workspaces.find((workspace) => workspace.id === id)) ||
      (directory && workspaces.find((workspace) => workspace.path === directory))
    if (known) return known
    return directory ? catalog.registerSelectedDirectory({ path: directory }) : catalog.ensureDefault()
  }

  /** Everything that reads workspaces comes through here, so earlier releases' ones are always there. */
  async function openStateDb(): Promise<SqlState> {
    const state = await database.openStateDb()
    // There is no `await` between the test and the assignment, so callers that arrive together get
    // the same promise. After a failure it is cleared before the error goes on, and the next call
    // tries again.
    namespaceMigration ??= migrateWorkspaceNamespace(state).catch((error: unknown) => {
      namespaceMigration = undefined
      throw error
    })
    await namespaceMigration
    return state
  }

  // The order matters. Rows without a scope get one from their present path before
  // `followMovedUserData` may change that path. The ids are kept last, when imported and moved
  // workspaces have their final paths.
  async function migrateWorkspaceNamespace(state: SqlState): Promise<void> {
    // Null and the empty text both count as no scope. Rows that have one are passed over, so a
    // repeated run changes nothing here.
    const rows = await state.all("SELECT id, path FROM workspaces WHERE coalesce(runtime_scope_id, '') = ''")
    for (const row of rows) {
      await state.run('UPDATE workspaces SET runtime_scope_id = ? WHERE id = ?', [
        stableLegacyRuntimeScopeId(String(row.path)),
        row.id,
      ])
    }
    await importLegacyWorkspaceStores(state, { nowIso, readLegacyWorkspaceStore, upsertWorkspaceRow })
    await followMovedUserData(state, { userDataRoot: userDataRoot(), legacyUserDataRoots })
    await keptIds.keep((await state.all('SELECT * FROM workspaces')).map(decodeRow))
  }

  // Fills the gaps of old rows without writing to the database: an empty path means the default
  // folder, an unknown kind counts as `local`, and a missing time becomes the present one. A
  // missing `lastOpenedAt` is left out and not set to an empty text.
  function decodeRow(row: SqlRow): WorkspaceRecord {
    const directory = path.resolve(text(row.path) ? String(row.path) : defaultWorkspaceDir())
    const lastOpenedAt = text(row.last_opened_at)
    return {
      id: String(row.id ?? ''),
      name: text(row.name) || 'workspace',
      path: directory,
      runtimeScopeId: text(row.runtime_scope_id) || stableLegacyRuntimeScopeId(directory),
      kind: row.kind === 'default' ? 'default' : 'local',
      createdAt: text(row.created_at) || nowIso(),
      updatedAt: text(row.updated_at) || nowIso(),
      ...(lastOpenedAt && { lastOpenedAt }),
    }
  }
}

/**
 * A scope that the record brings is kept, so a workspace that gets another path stays in its old
 * scope. Without one it is derived from the path.
 */
async function upsertWorkspaceRow(state: SqlState, record: WorkspaceDirectoryEntry): Promise<void> {
  await upsertWorkspaceDirectory(state, {
    ...record,
    runtimeScopeId: record.runtimeScopeId || stableRuntimeScopeId(record.path),
  })
}
