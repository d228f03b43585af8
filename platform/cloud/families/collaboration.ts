/*
 * Answers questions about shared projects: who is a member with which rights, and which
 * invitations are open to whom. Handlers take the reader from the login, have `projects` check
 * membership or ownership, and then shape rows into answers with the `describe…` functions. Lists
 * share one way of paging, in which `pageIn` asks for a row too many and `pageOf` turns that row
 * into a cursor. Changes to members and invitations are the owner's business, while previewing and
 * accepting need the invitation's secret.
 */
import { Type } from '@fastify/type-provider-typebox'
import type { FastifyRequest } from 'fastify'
import type { Accounts } from '../accounts/accounts.ts'
import { checkEmail } from '../accounts/rules.ts'
import { type CloudApp, OPEN } from '../app.ts'
import type { Invitation, Invitations, Invited } from '../collaboration/invitations.ts'
import type { Membership, NamedMembership, Projects } from '../collaboration/projects.ts'
import { loginOf } from '../guard.ts'
import { CLOUD_ORIGIN } from '../origin.ts'
import { accepted, languageOf, Refusal } from '../reply.ts'
import { INVITATION_IN_BROWSER } from '../texts.ts'

export interface CollaborationDependencies {
  accounts: Accounts
  projects: Projects
  invitations: Invitations
}

/**
 * Who belongs to which shared project. What people write there never comes here: it goes from device to device by the
 * relay. Nobody pays for anybody else, and there is one policy for all, so that part of the answers is always empty.
 */
export function serveCollaboration(
  app: CloudApp,
  { accounts, projects, invitations }: CollaborationDependencies,
): void {
  const readerOf = (request: FastifyRequest) => loginOf(request).accountId

  // The address goes along with the id because an invitation may be meant for one address only. It
  // comes from the account, never from the request, so nobody can claim another's.
  function invitedBy(request: FastifyRequest): Invited {
    const account = accounts.find(readerOf(request))
    if (!account) throw new Refusal('signed_out')
    return { accountId: account.id, email: account.email }
  }

  app.get(`${ROOT}/authority-trust`, async () => accepted({ environment: 'local' }))
  app.get(`${ROOT}/invitation-entry`, async () => accepted({ entry_point: `${CLOUD_ORIGIN}${ENTRY}` }))

  app.get(ROOT, { schema: { querystring: OwnPage } }, async (request) => {
    const { project_id } = request.query
    const page = pageIn(request.query)
    const reader = readerOf(request)
    // With a `project_id` the list has one entry and the cursor is ignored. Since `page.limit` is
    // at least 2, a single row never produces a `next_after`.
    const memberships = project_id ? [projects.require(project_id, reader)] : projects.membershipsOf(reader, page)
    return accepted(
      pageOf(memberships, page.limit, (membership) => {
        // An ended project stays in the list as `revoked`, so that devices can learn that it is
        // over.
        const { id, name, binding, endedAt } = projects.find(membership.projectId)!
        const status = endedAt === null ? 'active' : 'revoked'
        const project = { id, name, status, canonical_workspace_home_binding: binding }
        return { project, membership: describeMembership(membership) }
      }),
    )
  })

  app.get(`${PROJECT}/members`, { schema: { params: OfProject, querystring: APage } }, async (request) => {
    const { projectId } = request.params
    const page = pageIn(request.query)
    // Any member may see the others; invitations below are shown to the owner alone.
    projects.require(projectId, readerOf(request))
    return accepted(pageOf(projects.members(projectId, page), page.limit, describeMember))
  })

  app.patch(`${PROJECT}/members/:principalId`, { schema: { params: OfMember, body: Change } }, async (request) => {
    const { projectId, principalId } = request.params
    const { expected_revision, role, can_read, can_edit_files, can_start_run, revoke } = request.body
    projects.requireOwner(projectId, readerOf(request))
    const member = projects.require(projectId, principalId)
    // The owner's membership can't be changed this way, not even by the owner, so a project can't
    // lose its owner here.
    if (member.role === 'owner') throw new Refusal('not_owner')
    // Guards against overwriting a change the page hasn't seen: if it read revision 3 and the
    // member is now at 4, the request is refused and nothing is written.
    if (member.revision !== expected_revision) throw new Refusal('member_changed')
    // Acting needs the role of a collaborator and the right to read. A viewer sent with
    // `can_edit_files: true` gets `false`, and so does a collaborator with `can_read: false`;
    // `revoke` takes away everything.
    const mayAct = role === 'collaborator' && can_read && !revoke
    const rights = {
      canRead: can_read && !revoke,
      canEditFiles: mayAct && can_edit_files,
      canStartRun: mayAct && can_start_run,
    }
    // Comes after all refusals and runs for every change, not just for a revocation.
    invitations.closeTo(projectId, principalId)
    return accepted(describeMembership(projects.change(member, role, rights, revoke)))
  })

  app.get(`${PROJECT}/invitations`, { schema: { params: OfProject, querystring: APage } }, async (request) => {
    const { projectId } = request.params
    const page = pageIn(request.query)
    projects.requireOwner(projectId, readerOf(request))
    return accepted(pageOf(invitations.list(projectId, page), page.limit, describeInvitation))
  })

  app.post(`${PROJECT}/invitations`, { schema: { params: OfProject, body: NewInvitation } }, async (request) => {
    const { projectId } = request.params
    const { target, role, can_edit_files, can_start_run, expires_in_seconds, max_redemptions } = request.body
    projects.requireOwner(projectId, readerOf(request))
    // The same rule as for members: a viewer's invitation carries no right to edit or run,
    // whatever the request says.
    const mayAct = role === 'collaborator'
    // An `email` of `null` marks an invitation by link; `describeInvitation` reads the kind back
    // from that.
    const terms = {
      email: target.kind === 'link' ? null : checkEmail(target.email),
      role,
      canEditFiles: mayAct && can_edit_files,
      canStartRun: mayAct && can_start_run,
      maxRedemptions: max_redemptions,
    }
    // Lifetimes arrive in seconds and are kept in milliseconds, so the shortest, 60, becomes
    // 60,000. The secret is handed out here only: `describeInvitation` leaves it out, so lists
    // don't show it.
    const { invitation, secret } = invitations.create(projectId, terms, expires_in_seconds * 1000)
    return accepted({ invitation: describeInvitation(invitation), secret })
  })

  app.post(`${INVITATION}::preview`, { schema: { params: OfInvitation, body: Secret } }, async (request) => {
    const { invitationId } = request.params
    // The reader needn't be a member yet, so the secret is what entitles them to the names below.
    // It comes in the body, which keeps it out of the address.
    const invitation = invitations.open(invitationId, request.body.secret, invitedBy(request))
    const project = projects.find(invitation.projectId)!
    // May find nothing. With `||`, an empty `full_name` also falls through to the username, and
    // after that to an empty string.
    const owner = accounts.find(project.accountId)
    return accepted({
      invitation_id: invitation.id,
      project_id: project.id,
      project_name: project.name,
      owner_name: owner?.full_name || owner?.username || '',
      role: invitation.role,
      can_edit_files: invitation.canEditFiles,
      can_start_run: invitation.canStartRun,
      expires_at: textOf(invitation.expiresAt),
    })
  })

  app.post(`${INVITATION}::accept`, { schema: { params: OfInvitation, body: Secret } }, async (request) => {
    const { invitationId } = request.params
    return accepted(describeMembership(invitations.accept(invitationId, request.body.secret, invitedBy(request))))
  })

  app.delete(INVITATION, { schema: { params: OfInvitation } }, async (request) => {
    // The path names no project, so it is taken from the invitation itself, and ownership of that
    // project is checked before anything is revoked.
    const invitation = invitations.find(request.params.invitationId)
    if (!invitation) throw new Refusal('project_unknown')
    projects.requireOwner(invitation.projectId, readerOf(request))
    invitations.revoke(invitation.id)
    return accepted({ revoked: true })
  })

  app.get(`${ROOT}/sponsors`, async () => accepted({ items: [], next_after: null }))
  // The pattern admits just these four words. Membership is checked before any of the fixed
  // answers, and both policies are answered with `null`.
  app.get(`${PROJECT}/:what(sponsors|default-sponsor|capability-policy|execution-policy)`, async (request) => {
    const { projectId, what } = request.params as { projectId: string; what: string }
    projects.require(projectId, readerOf(request))
    if (what === 'sponsors') return accepted({ items: [], next_after: null })
    if (what === 'default-sponsor') return accepted({ project_id: projectId, sponsor_grant_id: null, revision: 0 })
    return accepted(null)
  })

  // The invitation stands behind the "#", which browsers keep to themselves.
  app.get(ENTRY, OPEN, async (request, reply) => {
    const language = languageOf(request)
    // The page is one sentence and needs nothing else, so the policy forbids loading anything,
    // scripts included.
    reply.header('content-disposition', 'inline').header('content-security-policy', "default-src 'none'")
    return reply
      .type('text/html; charset=utf-8')
      .send(
        `<!doctype html><html lang="${language}"><title>Quillstead</title><p>${INVITATION_IN_BROWSER[language]}</p>`,
      )
  })
}

const ROOT = '/api/v1/hosted-projects'
const PROJECT = `${ROOT}/:projectId`
// "::" stands for one colon, and an id ends before it.
const INVITATION = `${ROOT}/invitations/:invitationId([^:]+)`
const ENTRY = '/shared-projects'
const MAX_PAGE_SIZE = 100
/**
 * Thirty days, or 2,592,000 seconds.
 */
const MAX_LIFETIME_SECONDS = 30 * 24 * 60 * 60

/**
 * Lowercase only; an id of another form is refused by the schema before a handler runs.
 */
const Id = Type.String({ pattern: '^[0-9a-f]{8}-([0-9a-f]{4}-){3}[0-9a-f]{12}$' })
const Role = Type.Union([Type.Literal('collaborator'), Type.Literal('viewer')])
const OfProject = Type.Object({ projectId: Id })
const OfMember = Type.Object({ projectId: Id, principalId: Id })
const OfInvitation = Type.Object({ invitationId: Id })
const Secret = Type.Object({ secret: Type.String({ maxLength: 100 }) })
/**
 * `after` is the `number` of the last row seen. Fifteen digits at most stay below 2^53, so
 * `Number` turns them into an exact value; the empty string is allowed and means the start.
 */
const APage = Type.Object({
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: MAX_PAGE_SIZE })),
  after: Type.Optional(Type.String({ pattern: '^\\d{0,15}$' })),
})
const OwnPage = Type.Object({ ...APage.properties, project_id: Type.Optional(Id) })
/**
 * Nothing is optional: a change states the member's role and rights in full, so no field left out
 * can be mistaken for a refusal or a consent.
 */
const Change = Type.Object({
  expected_revision: Type.Integer({ minimum: 1 }),
  role: Role,
  can_read: Type.Boolean(),
  can_edit_files: Type.Boolean(),
  can_start_run: Type.Boolean(),
  revoke: Type.Boolean(),
})
/**
 * `email` is only known to be a string here, and `checkEmail` judges it later. The lifetime runs
 * from a minute to `MAX_LIFETIME_SECONDS`.
 */
const NewInvitation = Type.Object({
  target: Type.Union([
    Type.Object({ kind: Type.Literal('link') }),
    Type.Object({ kind: Type.Literal('verified_email'), email: Type.String() }),
  ]),
  role: Role,
  can_edit_files: Type.Boolean(),
  can_start_run: Type.Boolean(),
  expires_in_seconds: Type.Integer({ minimum: 60, maximum: MAX_LIFETIME_SECONDS }),
  max_redemptions: Type.Integer({ minimum: 1, maximum: 1000 }),
})

/** One more is read than fits, to see whether there are more. */
function pageIn({ limit = 50, after = '' }: { limit?: number; after?: string }) {
  // A request for 50 reads 51 rows, and `Number('')` is 0, so without a cursor the numbering
  // starts from 0.
  return { limit: limit + 1, after: Number(after) }
}

/**
 * `limit` is the raised one from `pageIn`. Asked for 2, it is 3: rows numbered 4, 7 and 9 show 4
 * and 7 and give `"7"` as `next_after`, while only 4 and 7 give `null`. This relies on rows
 * arriving in the order of `number`.
 */
function pageOf<Row extends { number: number }>(rows: Row[], limit: number, describe: (row: Row) => object) {
  const shown = rows.slice(0, limit - 1)
  const last = rows.length === limit ? shown.at(-1) : undefined
  return { items: shown.map(describe), next_after: last ? String(last.number) : null }
}

/**
 * `can_manage_project` isn't stored but follows from the role, so it can't disagree with it.
 */
function describeMembership(membership: Membership) {
  const { id, projectId, accountId, role, revision, canRead, canEditFiles, canStartRun, revokedAt } = membership
  return {
    id,
    project_id: projectId,
    principal_id: accountId,
    role,
    revision,
    can_read: canRead,
    can_edit_files: canEditFiles,
    can_start_run: canStartRun,
    can_manage_project: role === 'owner',
    revoked_at: textOf(revokedAt),
  }
}

/**
 * An empty picture address becomes `null`, so readers have one sign for no picture.
 */
function describeMember(member: NamedMembership) {
  return { membership: describeMembership(member), display_name: member.name, avatar_url: member.avatarUrl || null }
}

function describeInvitation(invitation: Invitation) {
  const { id, projectId, role, email, expiresAt, revokedAt, canEditFiles, canStartRun } = invitation
  return {
    id,
    project_id: projectId,
    role,
    target_kind: email === null ? 'link' : 'verified_email',
    target_email: email,
    target_principal_id: null,
    expires_at: textOf(expiresAt),
    revoked_at: textOf(revokedAt),
    can_edit_files: canEditFiles,
    can_start_run: canStartRun,
    max_redemptions: invitation.maxRedemptions,
    redemption_count: invitation.redemptions,
  }
}

/**
 * Tests for `null` and not for falsiness, so a time of 0 would still become
 * `1970-01-01T00:00:00.000Z`.
 */
function textOf(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString()
}
