/*
 * Builds a migrated ledger database in a fresh temporary folder and leaves one project there in
 * the active phase. The order counts: the tables are made before the first project is written, and
 * the project is begun as fenced before it is changed to active with a binding. Folder and
 * database last until the running test finishes.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { create, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { onTestFinished } from 'vitest'
import { migrate } from '../ledger/tables/migrate.ts'
import { openDatabase } from '../storage/database.ts'
import { createStore, type Store } from '../storage/store.ts'
import { createSharedProjects, type NewProject, type SharedProjects } from './shared-projects.ts'

export const TEST_PROJECT: NewProject = {
  id: SAMPLE_SCOPE.projectId.value,
  operation: id(20).value,
  workspace: SAMPLE_SCOPE.workspaceId.value,
  tenant: SAMPLE_SCOPE.resourceTenantId.value,
  principal: SAMPLE_SCOPE.ownerPrincipalId.value,
  name: 'Novel',
  phase: HostedSharingPhase.FENCED,
  scope: toBinary(ProjectWorkspaceScopeSchema, create(ProjectWorkspaceScopeSchema, SAMPLE_SCOPE)),
}

/** In a folder of their own, with one project that is shared. */
export function openTestProjects(): { root: string; store: Store; projects: SharedProjects } {
  const root = mkdtempSync(path.join(tmpdir(), 'projects-'))
  const database = openDatabase(path.join(root, 'ledger.db'), { patienceMs: 0 })
  migrate(database)
  const store = createStore(database)
  const projects = createSharedProjects(store, path.join(root, 'projects'))
  // Registered before the project is written, so a failure in the calls below still cleans up. The
  // database is closed first, because some systems don't remove a file that is open.
  onTestFinished(() => {
    database.close()
    rmSync(root, { recursive: true })
  })
  projects.begin(TEST_PROJECT)
  projects.change(TEST_PROJECT.id, { phase: HostedSharingPhase.ACTIVE, binding: sampleBinding() })
  return { root, store, projects }
}
