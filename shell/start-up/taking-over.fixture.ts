/** The phases of a start that take over what earlier releases have left. */
import path from 'node:path'
import {
  createQuillsteadRuntimeEnvironment,
  prepareQuillsteadRuntimeEnvironmentStorage,
} from '../environment/runtime-environment.ts'
// Not through the door of all neighbours: loading them would be most of the work.
import { createPreparedDesktopLocalState } from '../state/desktop-local-state.ts'
import { migrateLegacyTavelNamespace } from '../state/quillstead-namespace-migration.ts'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { migrateDefaultWorkspaceForStartup } from '../workspaces/default-workspace-migration.ts'
import { createQuillsteadWorkspaceDomain } from '../workspaces/quillstead-workspace-domain.ts'

const [folder = ''] = process.argv.slice(2)
const logger = { info() {}, warn() {} }
console.info = () => {}
console.log('begun')

const app = { getPath: (kind: string) => path.join(folder, kind) }
const runtimeEnv = createQuillsteadRuntimeEnvironment({ app, isPackaged: true, env: {} })
await prepareQuillsteadRuntimeEnvironmentStorage(runtimeEnv, {
  logger,
  migrateLegacyNamespace: migrateLegacyTavelNamespace,
})
const { localState } = await createPreparedDesktopLocalState({ logger, runtimeEnv })
const quillsteadWorkspaceDomain = createQuillsteadWorkspaceDomain({
  defaultWorkspaceDir: () => runtimeEnv.workspaceRoot,
  readLegacyWorkspaceStore: (fallback) => localState.readLegacyDocument('tavel-workspaces', fallback),
  stateDbPath: () => runtimeEnv.stateDbPath,
  legacyUserDataRoots: runtimeEnv.legacyUserDataRoots,
})
await quillsteadWorkspaceDomain.listWorkspaces()
await migrateDefaultWorkspaceForStartup({ quillsteadWorkspaceDomain, logger, runtimeEnv })
await closeAllStateDbs()
