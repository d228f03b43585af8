/*
 * Keeps the invitations to projects and turns an accepted one into a membership. A link needs an
 * id and a secret, and only the secret's digest is stored, so it can't be told again after
 * creation. Accepting repeats the checks of opening, records the account in the redemptions table,
 * raises the invitation's counter and then joins the project. That record decides later visits: an
 * account that has one gets through only while it is a member.
 */
import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import { digest } from '../accounts/logins.ts'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import type { GuestRole, Membership, Page, Projects, Rights } from './projects.ts'

/** A way into a project, for whoever has its link. */
export interface Invitation extends InvitationTerms {
  number: number
  id: string
  projectId: string
  expiresAt: number
  revokedAt: number | null
  /**
   * Counts what accept has recorded; the rows that closeTo adds don't raise it.
   */
  redemptions: number
}

export interface InvitationTerms extends Pick<Rights, 'canEditFiles' | 'canStartRun'> {
  /** Only the account that has this address can use it. */
  email: string | null
  role: GuestRole
  maxRedemptions: number
}

export interface Invited {
  accountId: string
  email: string
}

export interface Invitations {
  /** The newest first; `after` is the number of the last one before. */
  list(projectId: string, page: Page): Invitation[]
  /** The secret is told this once. */
  create(projectId: string, terms: InvitationTerms, lifetimeMs: number): { invitation: Invitation; secret: string }
  find(id: string): Invitation | undefined
  revoke(id: string): void
  /** Refuses whoever couldn't accept it. */
  open(id: string, secret: string, invited: Invited): Invitation
  /** Who accepts twice, after an answer was lost, has accepted once. */
  accept(id: string, secret: string, invited: Invited): Membership
  /** What the owner says of a member counts more than all links that they may know by now. */
  closeTo(projectId: string, accountId: string): void
}

/**
 * Leaves out the secret's digest, so no Invitation carries it. The aliases have to match the
 * fields of Invitation, since rows are used as such.
 */
const COLUMNS = `number, id, project_id AS projectId, email, role, can_edit_files AS canEditFiles,
  can_start_run AS canStartRun, expires_at AS expiresAt, revoked_at AS revokedAt, max_redemptions AS maxRedemptions,
  redemptions`

export function createInvitations(store: Store, projects: Projects, now: () => number): Invitations {
  function knowsSecret(id: string, secret: string): boolean {
    const row = store.get<{ secret: Uint8Array }>('SELECT secret FROM invitations WHERE id = ?', id)
    // Both sides are SHA-256 digests of 32 bytes; timingSafeEqual throws when lengths differ.
    return row !== undefined && timingSafeEqual(row.secret, digest(secret))
  }

  // Also true for accounts that closeTo has entered, though they accepted nothing.
  function wasAccepted(id: string, accountId: string): boolean {
    const one = 'SELECT 1 FROM redemptions WHERE invitation_id = ? AND account_id = ?'
    return store.get(one, id, accountId) !== undefined
  }

  const invitations: Invitations = {
    list(projectId, { limit, after }) {
      // An `after` of 0 starts at the newest. With 7 and a limit of 3, the page holds the next
      // three of this project below 7.
      const page = `SELECT ${COLUMNS} FROM invitations WHERE project_id = ?1 AND (?2 = 0 OR number < ?2)
        ORDER BY number DESC LIMIT ?3`
      return store.all<Invitation>(page, projectId, after, limit).map(withRights)
    },

    create(projectId, { email, role, canEditFiles, canStartRun, maxRedemptions }, lifetimeMs) {
      const id = randomUUID()
      const secret = randomBytes(32).toString('base64url')
      store.run(
        `INSERT INTO invitations
          (id, project_id, secret, email, role, can_edit_files, can_start_run, expires_at, max_redemptions)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        projectId,
        digest(secret),
        email,
        role,
        Number(canEditFiles),
        Number(canStartRun),
        now() + lifetimeMs,
        maxRedemptions,
      )
      // Read back, since the number and the count of redemptions come from the database.
      return { invitation: invitations.find(id)!, secret }
    },

    find(id) {
      const row = store.get<Invitation>(`SELECT ${COLUMNS} FROM invitations WHERE id = ?`, id)
      return row && withRights(row)
    },

    // Revoking again keeps the time of the first call.
    revoke: (id) => store.run('UPDATE invitations SET revoked_at = ? WHERE id = ? AND revoked_at IS NULL', now(), id),

    open(id, secret, { accountId, email }) {
      const invitation = invitations.find(id)
      const project = invitation && projects.find(invitation.projectId)
      // The secret is checked before the address: without it, an unknown id, an ended project and
      // a wrong secret all give the same refusal.
      if (!project || project.endedAt !== null || !knowsSecret(id, secret)) throw new Refusal('invitation_over')
      if (invitation.email !== null && invitation.email !== email) throw new Refusal('invitation_for_other')
      const isMember = projects.membership(project.id, accountId) !== undefined
      const isUsed = wasAccepted(id, accountId)
      // Members can reopen a link they have used, even when it is revoked, expired or used up.
      // Without this, a repeated accept would be refused.
      if (isMember && isUsed) return invitation
      // Whoever was removed needs a new one.
      const isOver = isUsed || invitation.revokedAt !== null || invitation.expiresAt <= now()
      // With a maximum of 1, the first accept raises the count to 1, and 1 >= 1 refuses the next
      // account.
      if (isOver || invitation.redemptions >= invitation.maxRedemptions) throw new Refusal('invitation_over')
      return invitation
    },

    accept(id, secret, invited) {
      return store.transaction(() => {
        const { projectId, role, canEditFiles, canStartRun } = invitations.open(id, secret, invited)
        const { accountId } = invited
        const known = projects.membership(projectId, accountId)
        // Owners who try their own link leave it for the one that it is for.
        if (known && (known.role === 'owner' || wasAccepted(id, accountId))) return known
        // Members who came by another way get here too: this link then costs a use, and join adds
        // the rights that they lack.
        store.run('INSERT OR IGNORE INTO redemptions VALUES (?, ?)', id, accountId)
        store.run('UPDATE invitations SET redemptions = redemptions + 1 WHERE id = ?', id)
        return projects.join(projectId, accountId, role, { canRead: true, canEditFiles, canStartRun })
      })
    },

    closeTo(projectId, accountId) {
      // Covers the links that exist now, not later ones. An account that is no longer a member is
      // then refused by open; one that still is gets its present membership from accept, with no
      // rights added.
      const use = 'INSERT OR IGNORE INTO redemptions SELECT id, ? FROM invitations WHERE project_id = ?'
      store.run(use, accountId, projectId)
    },
  }
  return invitations
}

/** Databases know numbers only. */
function withRights(row: Invitation): Invitation {
  // Rows are typed as having booleans but hold 0 or 1 until this has run, so whatever selects
  // COLUMNS must pass through here.
  return { ...row, canEditFiles: Boolean(row.canEditFiles), canStartRun: Boolean(row.canStartRun) }
}
