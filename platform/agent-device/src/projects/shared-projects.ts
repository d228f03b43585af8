import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { activeProjectOf, sharingOf } from '../ledger/shared-workspaces.ts'
import type { SharedProjectRow } from '../ledger/tables/shared-projects.ts'
import type { Store } from '../storage/store.ts'
import { removeLeftContents } from './kept-contents.ts'
import { createProjectStore, type ProjectStore } from './project-store.ts'

/** The projects whose home this device is or has been. */
export interface SharedProjects {
  find(projectId: string): SharedProjectRow | undefined
  /** Whatever has become of it. One that was called off counts only if there is no other. */
  latestOf(workspaceId: string): SharedProjectRow | undefined
  /** All but one. */
  othersOf(project: SharedProjectRow): SharedProjectRow[]
  byOperation(operationId: string): SharedProjectRow | undefined
  /** Those that members can reach. */
  activeOf(principalId: string): SharedProjectRow[]
  /** Whose sharing has been stopped, but not to its end. */
  stoppingOf(principalId: string): SharedProjectRow[]
  /** The one that holds a workspace, so that nothing but shared work may happen there. */
  holding(workspaceId: string): SharedProjectRow | undefined
  /** The one whose members see a conversation now. */
  showing(conversationId: string): SharedProjectRow | undefined
  begin(project: NewProject): SharedProjectRow
  change(projectId: string, changes: ProjectChanges): SharedProjectRow
  /** For good. The service has to hear of it, if the project was ever sent there. */
  end(projectId: string, phase: HostedSharingPhase.CLOSED | HostedSharingPhase.CANCELLED): SharedProjectRow
  untoldEnds(): string[]
  endIsTold(projectId: string): void
  storeOf(projectId: string): ProjectStore
  /** With all that is kept of it. Its conversations are the owner's, and stay. */
  remove(projectId: string): Promise<void>
  /** Runs once, before anything is written: removes what a killed process has left. */
  tidy(): Promise<void>
}

export type NewProject = Pick<
  SharedProjectRow,
  'id' | 'operation' | 'workspace' | 'tenant' | 'principal' | 'name' | 'phase' | 'scope'
>
export type ProjectChanges = Partial<
  Pick<SharedProjectRow, 'name' | 'phase' | 'disclosure' | 'review_digest' | 'binding' | 'ended_at'>
>

/** Where things lie: contents in the device's own folder, and folders in which agent and people work beside it. */
export function projectFolders(ownFolder: string): { kept: string; open: string } {
  return { kept: path.join(ownFolder, 'projects'), open: `${path.resolve(ownFolder)}-projects` }
}

/** `folder` is that of kept contents, which projects and replicas share. */
export function createSharedProjects(store: Store, folder: string, now = Date.now): SharedProjects {
  const stores = new Map<string, ProjectStore>()

  function inPhase(principalId: string, phase: HostedSharingPhase): SharedProjectRow[] {
    const found = 'SELECT * FROM shared_project WHERE principal = ? AND phase = ? ORDER BY number'
    return store.all<SharedProjectRow>(found, principalId, phase)
  }

  const projects: SharedProjects = {
    find: (projectId) => store.first<SharedProjectRow>('SELECT * FROM shared_project WHERE id = ?', projectId),

    latestOf(workspaceId) {
      const latest = `SELECT * FROM shared_project WHERE workspace = ?
        ORDER BY phase = ${HostedSharingPhase.CANCELLED}, number DESC LIMIT 1`
      return store.first<SharedProjectRow>(latest, workspaceId)
    },

    othersOf({ workspace, id }) {
      return store.all<SharedProjectRow>('SELECT * FROM shared_project WHERE workspace = ? AND id <> ?', workspace, id)
    },

    byOperation(operationId) {
      return store.first<SharedProjectRow>('SELECT * FROM shared_project WHERE operation = ?', operationId)
    },

    activeOf: (principalId) => inPhase(principalId, HostedSharingPhase.ACTIVE),
    stoppingOf: (principalId) => inPhase(principalId, HostedSharingPhase.STOPPING),

    holding: (workspaceId) => sharingOf(store, workspaceId),

    showing: (conversationId) => activeProjectOf(store, conversationId),

    begin({ id, operation, workspace, tenant, principal, name, phase, scope }) {
      const insertion = `INSERT INTO shared_project
        (id, operation, workspace, tenant, principal, name, phase, scope, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`
      store.run(insertion, id, operation, workspace, tenant, principal, name, phase, scope, now())
      return projects.find(id)!
    },

    change(projectId, changes) {
      const project = { ...projects.find(projectId)!, ...changes }
      const update = `UPDATE shared_project
        SET name = ?, phase = ?, disclosure = ?, review_digest = ?, binding = ?, ended_at = ? WHERE id = ?`
      const { name, phase, disclosure, review_digest, binding, ended_at } = project
      store.run(update, name, phase, disclosure, review_digest, binding, ended_at, projectId)
      return project
    },

    end(projectId, phase) {
      return store.transaction(() => {
        const wasSent = projects.find(projectId)!.binding !== null
        if (wasSent) store.run('INSERT INTO untold_end VALUES (?) ON CONFLICT DO NOTHING', projectId)
        return projects.change(projectId, { phase, ended_at: now() })
      })
    },
    untoldEnds: () => store.all<{ project: string }>('SELECT project FROM untold_end').map(({ project }) => project),
    endIsTold: (projectId) => store.run('DELETE FROM untold_end WHERE project = ?', projectId),

    storeOf(projectId) {
      let found = stores.get(projectId)
      if (!found) stores.set(projectId, (found = createProjectStore(store, folder, projectId, now)))
      return found
    },

    async remove(projectId) {
      const { contents } = projects.storeOf(projectId)
      store.transaction(() => {
        store.run('DELETE FROM shared_version WHERE owner = ?', projectId)
        store.run('DELETE FROM shared_project WHERE id = ?', projectId)
      })
      stores.delete(projectId)
      await contents.remove()
    },

    async tidy() {
      const owned = 'SELECT id FROM shared_project WHERE id = ?1 UNION SELECT id FROM replica WHERE id = ?1'
      for (const owner of existsSync(folder) ? await readdir(folder) : []) {
        const own = path.join(folder, owner)
        if (store.first(owned, owner)) await removeLeftContents(store, own, owner)
        else await rm(own, { recursive: true, force: true })
      }
    },
  }
  return projects
}
