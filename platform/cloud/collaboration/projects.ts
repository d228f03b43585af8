import { randomUUID } from 'node:crypto'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

/** Something that people work on together. Its conversations and files lie on the device that is its home. */
export interface SharedProject {
  id: string
  /** The owner. */
  accountId: string
  deviceId: string
  name: string
  /** The home's own words about itself, for members to check. In base64url. */
  binding: string
  endedAt: number | null
}

/** Whoever is removed keeps theirs, with `revokedAt`. */
export interface Membership extends Rights {
  number: number
  id: string
  projectId: string
  accountId: string
  role: 'owner' | GuestRole
  revision: number
  revokedAt: number | null
}

export type GuestRole = 'collaborator' | 'viewer'

export interface Rights {
  canRead: boolean
  canEditFiles: boolean
  canStartRun: boolean
}

export interface NamedMembership extends Membership {
  name: string
  avatarUrl: string
}

export interface Page {
  limit: number
  /** The number of the last one before. */
  after: number
}

export interface Projects {
  find(projectId: string): SharedProject | undefined
  /** Members reach it by this device from now on. False for a project that has ended, or isn't this account's. */
  register(project: Omit<SharedProject, 'endedAt'> & { workspaceId: string }): boolean
  end(projectId: string, accountId: string): void

  /**
   * Those that the account belongs to, whoever owns them. What has ended is there for a while, so that members learn of
   * it. Its owner has the folder back instead.
   */
  membershipsOf(accountId: string, page: Page): Membership[]
  /** Undefined for whoever doesn't belong to the project any more. */
  membership(projectId: string, accountId: string): Membership | undefined
  /** The same, for whoever asks about a project: it doesn't exist for others. */
  require(projectId: string, accountId: string): Membership
  requireOwner(projectId: string, accountId: string): void
  /** In the order in which they came, also those who are gone. */
  members(projectId: string, page?: Page): NamedMembership[]

  /** Answers the membership that there is afterwards. Nobody loses a right by it. */
  join(projectId: string, accountId: string, role: GuestRole, rights: Rights): Membership
  change(member: Membership, role: GuestRole, rights: Rights, isRemoved: boolean): Membership
}

const PROJECT = `SELECT id, account_id AS accountId, device_id AS deviceId, name, binding, ended_at AS endedAt
  FROM shared_projects`
const MEMBERSHIP = `memberships.number, memberships.id, project_id AS projectId, account_id AS accountId, role,
  can_read AS canRead, can_edit_files AS canEditFiles, can_start_run AS canStartRun, revision, revoked_at AS revokedAt`
const SEEN_AFTER_END_MS = 7 * 24 * 60 * 60 * 1000
const ALL_RIGHTS: Rights = { canRead: true, canEditFiles: true, canStartRun: true }

export function createProjects(store: Store, now: () => number): Projects {
  function insertMember(projectId: string, accountId: string, role: Membership['role'], rights: Rights): void {
    store.run(
      `INSERT INTO memberships (id, project_id, account_id, role, can_read, can_edit_files, can_start_run)
        VALUES (?, ?, ?, ?, ?, ?, ?)`,
      randomUUID(),
      projectId,
      accountId,
      role,
      ...columnsOf(rights),
    )
  }

  function anyMembership(projectId: string, accountId: string): Membership | undefined {
    const one = `SELECT ${MEMBERSHIP} FROM memberships WHERE project_id = ? AND account_id = ?`
    const row = store.get<Membership>(one, projectId, accountId)
    return row && withRights(row)
  }

  const projects: Projects = {
    find: (projectId) => store.get<SharedProject>(`${PROJECT} WHERE id = ?`, projectId),

    register({ id, accountId, deviceId, workspaceId, name, binding }) {
      return store.transaction(() => {
        const known = projects.find(id)
        if (known && (known.accountId !== accountId || known.endedAt !== null)) return false
        // Sharing a folder again takes the place of what has ended, for all who still see that.
        const former = 'DELETE FROM shared_projects WHERE account_id = ? AND workspace_id = ? AND ended_at IS NOT NULL'
        store.run(former, accountId, workspaceId)
        store.run(
          `INSERT INTO shared_projects (id, account_id, device_id, workspace_id, name, binding) VALUES (?, ?, ?, ?, ?, ?)
            ON CONFLICT DO UPDATE SET device_id = excluded.device_id, name = excluded.name, binding = excluded.binding`,
          id,
          accountId,
          deviceId,
          workspaceId,
          name,
          binding,
        )
        if (!known) insertMember(id, accountId, 'owner', ALL_RIGHTS)
        return true
      })
    },

    end(projectId, accountId) {
      const ending = 'UPDATE shared_projects SET ended_at = ? WHERE id = ? AND account_id = ? AND ended_at IS NULL'
      store.run(ending, now(), projectId, accountId)
    },

    membershipsOf(accountId, { limit, after }) {
      const page = `SELECT ${MEMBERSHIP} FROM memberships WHERE account_id = ? AND revoked_at IS NULL AND number > ?
        AND NOT EXISTS (SELECT 1 FROM shared_projects WHERE shared_projects.id = project_id
          AND ended_at <= iif(role = 'owner', ended_at, ?)) ORDER BY number LIMIT ?`
      return store.all<Membership>(page, accountId, after, now() - SEEN_AFTER_END_MS, limit).map(withRights)
    },

    membership(projectId, accountId) {
      const found = anyMembership(projectId, accountId)
      return found?.revokedAt === null ? found : undefined
    },

    require(projectId, accountId) {
      const membership = projects.membership(projectId, accountId)
      if (!membership) throw new Refusal('project_unknown')
      return membership
    },

    requireOwner(projectId, accountId) {
      if (projects.require(projectId, accountId).role !== 'owner') throw new Refusal('not_owner')
    },

    members(projectId, { limit, after } = { limit: -1, after: 0 }) {
      const page = `SELECT ${MEMBERSHIP}, ifnull(nullif(full_name, ''), username) AS name, avatar_url AS avatarUrl
        FROM memberships JOIN accounts ON accounts.id = account_id
        WHERE project_id = ? AND number > ? ORDER BY number LIMIT ?`
      return store.all<NamedMembership>(page, projectId, after, limit).map(withRights)
    },

    join(projectId, accountId, role, rights) {
      const known = anyMembership(projectId, accountId)
      if (!known) insertMember(projectId, accountId, role, rights)
      else if (known.revokedAt !== null) projects.change(known, role, rights, false)
      else if (known.role !== 'owner') {
        const canEditFiles = known.canEditFiles || rights.canEditFiles
        const canStartRun = known.canStartRun || rights.canStartRun
        const isMore = canEditFiles !== known.canEditFiles || canStartRun !== known.canStartRun || !known.canRead
        const joined = known.role === 'collaborator' ? known.role : role
        if (isMore || joined !== known.role) {
          projects.change(known, joined, { canRead: true, canEditFiles, canStartRun }, false)
        }
      }
      return anyMembership(projectId, accountId)!
    },

    change({ projectId, accountId }, role, rights, isRemoved) {
      store.run(
        `UPDATE memberships SET role = ?, can_read = ?, can_edit_files = ?, can_start_run = ?, revoked_at = ?,
          revision = revision + 1 WHERE project_id = ? AND account_id = ?`,
        role,
        ...columnsOf(rights),
        isRemoved ? now() : null,
        projectId,
        accountId,
      )
      return anyMembership(projectId, accountId)!
    },
  }
  return projects
}

function columnsOf({ canRead, canEditFiles, canStartRun }: Rights): [number, number, number] {
  return [Number(canRead), Number(canEditFiles), Number(canStartRun)]
}

/** Databases know numbers only. */
function withRights<Row extends Rights>(row: Row): Row {
  const { canRead, canEditFiles, canStartRun } = row
  return {
    ...row,
    canRead: Boolean(canRead),
    canEditFiles: Boolean(canEditFiles),
    canStartRun: Boolean(canStartRun),
  }
}
