import * as v from 'valibot'
import { requireIdentifier } from '../require-identifier.ts'
import {
  Capabilities,
  type CapabilityBinding,
  CreatedInvitation,
  type DefaultSponsor,
  DefaultSponsorship,
  DirectoryEntry,
  Invitation,
  type InvitationPreview,
  Member,
  Membership,
  pageOf,
  Preview,
  type ProjectDirectoryEntry,
  type ProjectInvitation,
  type ProjectMember,
  type ProjectMembership,
  type RecordPage,
  Sponsor,
  type SponsorGrant,
} from './collaboration-records.ts'
import { type CollaborationServiceOptions, createServiceRequests } from './collaboration-requests.ts'
import { type ProjectExecutionPolicy, readExecutionPolicy } from './execution-policy.ts'
import { isInvitationSecret, sharedProjectsEntryPoint } from './project-invitation.ts'

export { CollaborationServiceError } from './collaboration-service-error.ts'
export type * from './collaboration-records.ts'
export type { ProjectExecutionPolicy }

export interface MemberChange {
  expected_revision: number
  role: 'collaborator' | 'viewer'
  can_read: boolean
  can_edit_files: boolean
  can_start_run: boolean
  revoke: boolean
}

export interface InvitationRequest {
  target: { kind: 'link' } | { kind: 'verified_email'; email: string }
  role: 'collaborator' | 'viewer'
  can_edit_files: boolean
  can_start_run: boolean
  expires_in_seconds: number
  max_redemptions: number
}

/**
 * Asks who belongs to which shared project, and changes it. Whatever fails is a `CollaborationServiceError`. Nothing is
 * repeated here.
 */
export class CollaborationServiceClient {
  readonly controlOrigin: string
  readonly #read
  readonly #write

  constructor(options: CollaborationServiceOptions) {
    const { origin, read, write } = createServiceRequests(options)
    this.controlOrigin = origin
    this.#read = read
    this.#write = write
  }

  environment(signal?: AbortSignal): Promise<string> {
    return this.#read('/authority-trust', signal, (reply) => v.parse(Environment, reply).environment)
  }

  /** Where links to invitations lead to. */
  invitationEntryPoint(signal?: AbortSignal): Promise<string> {
    return this.#read('/invitation-entry', signal, (reply) => v.parse(Entry, reply).entry_point)
  }

  async projects(after?: string, projectId?: string, signal?: AbortSignal): Promise<RecordPage<ProjectDirectoryEntry>> {
    const named = projectId === undefined ? '' : `&project_id=${requireIdentifier(projectId)}`
    return this.#read(pageQuery(after) + named, signal, (reply) => v.parse(pageOf(DirectoryEntry), reply))
  }

  async project(projectId: string, signal?: AbortSignal): Promise<ProjectDirectoryEntry> {
    const path = `${pageQuery()}&project_id=${requireIdentifier(projectId)}`
    return this.#read(path, signal, (reply) => {
      const { items, nextAfter } = v.parse(pageOf(DirectoryEntry), reply)
      const [entry, ...others] = items
      return must(entry, entry?.id === projectId && others.length === 0 && nextAfter === undefined)
    })
  }

  async members(projectId: string, after?: string, signal?: AbortSignal): Promise<RecordPage<ProjectMember>> {
    const path = `${projectPath(projectId)}/members${pageQuery(after)}`
    return this.#read(path, signal, (reply) => {
      const page = v.parse(pageOf(Member), reply)
      return must(
        page,
        page.items.every(({ membership }) => membership.projectId === projectId),
      )
    })
  }

  async changeMember(
    projectId: string,
    principalId: string,
    change: MemberChange,
    signal?: AbortSignal,
  ): Promise<ProjectMembership> {
    const path = `${projectPath(projectId)}/members/${requireIdentifier(principalId)}`
    return this.#write('PATCH', path, change, signal, (reply) => {
      const membership = v.parse(Membership, reply)
      return must(membership, membership.projectId === projectId && membership.principalId === principalId)
    })
  }

  async invitations(projectId: string, after?: string, signal?: AbortSignal): Promise<RecordPage<ProjectInvitation>> {
    const path = `${projectPath(projectId)}/invitations${pageQuery(after)}`
    return this.#read(path, signal, (reply) => pageWithin(projectId, v.parse(pageOf(Invitation), reply)))
  }

  /** The secret is told this once. */
  async createInvitation(
    projectId: string,
    request: InvitationRequest,
    signal?: AbortSignal,
  ): Promise<CreatedInvitation> {
    return this.#write('POST', `${projectPath(projectId)}/invitations`, request, signal, (reply) => {
      const created = v.parse(CreatedInvitation, reply)
      return must(created, created.invitation.projectId === projectId)
    })
  }

  async previewInvitation(invitationId: string, secret: string, signal?: AbortSignal): Promise<InvitationPreview> {
    const path = `${invitationPath(invitationId)}:preview`
    return this.#read(
      path,
      signal,
      (reply) => {
        const preview = v.parse(Preview, reply)
        return must(preview, preview.invitationId === invitationId)
      },
      { secret: requireSecret(secret) },
    )
  }

  async acceptInvitation(invitationId: string, secret: string, signal?: AbortSignal): Promise<ProjectMembership> {
    const body = { secret: requireSecret(secret) }
    const path = `${invitationPath(invitationId)}:accept`
    return this.#write('POST', path, body, signal, (reply) => v.parse(Membership, reply))
  }

  async revokeInvitation(invitationId: string, signal?: AbortSignal): Promise<void> {
    await this.#write('DELETE', invitationPath(invitationId), undefined, signal, (reply) => v.parse(Revoked, reply))
  }

  async sponsors(projectId: string, after?: string, signal?: AbortSignal): Promise<RecordPage<SponsorGrant>> {
    const path = `${projectPath(projectId)}/sponsors${pageQuery(after)}`
    return this.#read(path, signal, (reply) => pageWithin(projectId, v.parse(pageOf(Sponsor), reply)))
  }

  mySponsors(after?: string, signal?: AbortSignal): Promise<RecordPage<SponsorGrant>> {
    return this.#read(`/sponsors${pageQuery(after)}`, signal, (reply) => v.parse(pageOf(Sponsor), reply))
  }

  async defaultSponsor(projectId: string, signal?: AbortSignal): Promise<DefaultSponsor> {
    return this.#read(`${projectPath(projectId)}/default-sponsor`, signal, (reply) => {
      const { projectId: ofProject, ...sponsor } = v.parse(DefaultSponsorship, reply)
      return must(sponsor, ofProject === projectId)
    })
  }

  async revokeSponsor(
    projectId: string,
    sponsorId: string,
    expectedRevision: number,
    signal?: AbortSignal,
  ): Promise<SponsorGrant> {
    const path = `${projectPath(projectId)}/sponsors/${requireIdentifier(sponsorId)}:revoke`
    return this.#write('POST', path, { expected_revision: expectedRevision }, signal, (reply) => {
      const grant = v.parse(Sponsor, reply)
      const isRevoked = grant.revokedAt !== null && grant.revision === 2
      return must(grant, grant.projectId === projectId && grant.id === sponsorId && isRevoked)
    })
  }

  async capabilityBinding(projectId: string, signal?: AbortSignal): Promise<CapabilityBinding | null> {
    return this.#read(`${projectPath(projectId)}/capability-policy`, signal, (reply) => {
      const binding = v.parse(v.nullable(Capabilities), reply)
      return must(binding, binding === null || binding.projectId === projectId)
    })
  }

  async executionPolicy(projectId: string, signal?: AbortSignal): Promise<ProjectExecutionPolicy | null> {
    return this.#read(`${projectPath(projectId)}/execution-policy`, signal, (reply) =>
      reply === null ? null : readExecutionPolicy(reply, projectId),
    )
  }
}

const PAGE_SIZE = 50
const Environment = v.object({ environment: v.pipe(v.string(), v.maxLength(128)) })
const Entry = v.object({ entry_point: v.pipe(v.string(), v.transform(sharedProjectsEntryPoint)) })
const Revoked = v.object({ revoked: v.literal(true) })

const projectPath = (projectId: string) => `/${requireIdentifier(projectId)}`
const invitationPath = (invitationId: string) => `/invitations/${requireIdentifier(invitationId)}`
const pageQuery = (after = '') => `?limit=${PAGE_SIZE}&after=${encodeURIComponent(after)}`

function requireSecret(secret: string): string {
  if (!isInvitationSecret(secret)) throw new Error('The secret of the invitation is invalid')
  return secret
}

function pageWithin<Item extends { projectId: string }>(projectId: string, page: RecordPage<Item>): RecordPage<Item> {
  return must(
    page,
    page.items.every((item) => item.projectId === projectId),
  )
}

/** An answer about something else is as good as none. */
function must<Value>(value: Value | undefined, isRight: boolean): Value {
  if (!isRight || value === undefined) throw new Error('The answer is about something else')
  return value
}
