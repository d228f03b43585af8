/*
 * Supplies the members, memberships and invitations of one drawn project as fixed data. Two
 * builders fill in complete records from a small number, and `changes` override single fields. Ids
 * and dates are constant, so a drawing comes out the same on each run.
 */
import type {
  ProjectDirectoryEntry,
  ProjectInvitation,
  ProjectMember,
  ProjectMembership,
} from '../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'

/** The people of the drawn project, who look after open studios. */

const PROJECT_ID = '019cd7a0-52bd-7f10-8c3e-6a9d04e7b200'
/**
 * The number becomes the last two hex digits: 4 gives 04 and 40 gives 28. 0 would repeat
 * PROJECT_ID, and numbers above 255 make the id too long.
 */
const uuid = (number: number) => `019cd7a0-52bd-7f10-8c3e-6a9d04e7b2${number.toString(16).padStart(2, '0')}`

/**
 * The principal's number is the membership's plus 16, so membership 4 ends in 04 and its principal
 * in 14. Two memberships whose numbers lie 16 apart would share an id.
 */
function membership(number: number, role: ProjectMembership['role'], changes: Partial<ProjectMembership> = {}) {
  // Rights follow from the role, but `changes` are spread last and win, which makes a collaborator
  // who may not start runs possible.
  const mayAct = role !== 'viewer'
  return {
    id: uuid(number),
    projectId: PROJECT_ID,
    principalId: uuid(number + 16),
    role,
    revision: 1,
    canRead: true,
    canEditFiles: mayAct,
    canStartRun: mayAct,
    canManage: role === 'owner',
    revokedAt: null,
    ...changes,
  }
}

const member = (displayName: string, record: ProjectMembership): ProjectMember => ({
  displayName,
  membership: record,
  avatarUrl: null,
})

export const OWNER = membership(4, 'owner')

export const STUDIOS: ProjectDirectoryEntry = {
  id: PROJECT_ID,
  name: 'Open studios at Rope Walk',
  status: 'active',
  ref: null,
  membership: OWNER,
}

export const MEMBERS: readonly ProjectMember[] = [
  member('Mara Lindqvist', OWNER),
  member('Olga Petrov', membership(5, 'collaborator')),
  member('Nils Åkesson', membership(6, 'collaborator', { canStartRun: false })),
  member('Ines Duarte', membership(7, 'viewer')),
]

/**
 * Revoking is not derived: `revokedAt` alone would leave `canRead` true, so both are given.
 */
export const FORMER_MEMBER = member('', membership(8, 'viewer', { canRead: false, revokedAt: '2026-03-02T09:00:00Z' }))

export function invitation(number: number, changes: Partial<ProjectInvitation> = {}): ProjectInvitation {
  return {
    id: uuid(number),
    projectId: PROJECT_ID,
    role: 'collaborator',
    targetKind: 'verified_email',
    targetEmail: 'karin@sund.example',
    targetPrincipalId: null,
    expiresAt: '2026-03-11T09:00:00Z',
    revokedAt: null,
    canEditFiles: true,
    canStartRun: false,
    maxRedemptions: 1,
    redemptions: 0,
    ...changes,
  }
}

/**
 * Neither can still be redeemed: the link has used its single redemption, and the other was
 * revoked two days before it expires.
 */
export const INVITATIONS: readonly ProjectInvitation[] = [
  invitation(40, { targetKind: 'link', targetEmail: null, redemptions: 1 }),
  invitation(41, { targetEmail: 'jonas@viken.example', revokedAt: '2026-03-09T09:00:00Z' }),
]
