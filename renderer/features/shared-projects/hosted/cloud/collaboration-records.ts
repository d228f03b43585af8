/*
 * Checks what the collaboration service sends and turns it into the shape that the page uses. A
 * record is checked under the names it is sent with, fails if a field doesn't fit, and is then
 * handed on with camelCase names. The types are inferred from that result, so a changed schema
 * changes its type as well. `Membership` and `Invitation` are used again inside other records and
 * arrive there already converted. Keys that a schema doesn't name are left out instead of failing.
 */
import * as v from 'valibot'
import { isInvitationSecret } from './project-invitation.ts'
import type { HostedProjectReference } from './project-reference.ts'
import { count, positive, text, textOrNull, uuid } from './record-fields.ts'

/** The records of the collaboration service, as it sends them and as the page uses them. */

const guestRole = v.picklist(['collaborator', 'viewer'])

/**
 * The rights are taken as sent and not worked out from `role`, so a change of role here grants
 * nothing by itself.
 */
export const Membership = v.pipe(
  v.object({
    id: uuid,
    project_id: uuid,
    principal_id: uuid,
    role: v.picklist(['owner', 'collaborator', 'viewer']),
    revision: positive,
    can_read: v.boolean(),
    can_edit_files: v.boolean(),
    can_start_run: v.boolean(),
    can_manage_project: v.boolean(),
    revoked_at: textOrNull,
  }),
  v.transform((record) => ({
    id: record.id,
    projectId: record.project_id,
    principalId: record.principal_id,
    role: record.role,
    revision: record.revision,
    canRead: record.can_read,
    canEditFiles: record.can_edit_files,
    canStartRun: record.can_start_run,
    canManage: record.can_manage_project,
    revokedAt: record.revoked_at,
  })),
)
export type ProjectMembership = v.InferOutput<typeof Membership>

/**
 * The check can use `projectId` because `Membership` has already been converted by then. An entry
 * whose membership belongs to another project fails as a whole.
 */
export const DirectoryEntry = v.pipe(
  v.object({
    project: v.object({
      id: uuid,
      name: text(200),
      status: v.picklist(['preparing', 'active', 'paused', 'revoked']),
      canonical_workspace_home_binding: v.nullable(text(12_000)),
    }),
    membership: Membership,
  }),
  v.check(({ project, membership }) => membership.projectId === project.id),
  v.transform(({ project, membership }) => {
    const { id, name, status, canonical_workspace_home_binding: binding } = project
    // Without a binding the project is still listed, but `ref` is null, so callers have to look
    // before they use it as a reference.
    const ref: HostedProjectReference | null =
      binding === null ? null : { kind: 'hosted', projectId: id, canonicalHomeBinding: binding }
    return { id, name, status, ref, membership }
  }),
)
export type ProjectDirectoryEntry = v.InferOutput<typeof DirectoryEntry>

export const Member = v.pipe(
  v.object({ membership: Membership, display_name: text(300), avatar_url: textOrNull }),
  v.transform(({ membership, display_name, avatar_url }) => ({
    membership,
    displayName: display_name,
    avatarUrl: avatar_url,
  })),
)
export type ProjectMember = v.InferOutput<typeof Member>

/**
 * An invitation as owner fails, as `guestRole` has just the other two roles. `target_principal_id`
 * may be null whatever `target_kind` says, and `expires_at` stays text, which has to be parsed
 * before it is compared with a clock.
 */
export const Invitation = v.pipe(
  v.object({
    id: uuid,
    project_id: uuid,
    role: guestRole,
    target_kind: v.picklist(['principal', 'verified_email', 'link']),
    target_email: textOrNull,
    target_principal_id: v.nullable(uuid),
    expires_at: v.string(),
    revoked_at: textOrNull,
    can_edit_files: v.boolean(),
    can_start_run: v.boolean(),
    max_redemptions: positive,
    redemption_count: count,
  }),
  v.transform((record) => ({
    id: record.id,
    projectId: record.project_id,
    role: record.role,
    targetKind: record.target_kind,
    targetEmail: record.target_email,
    targetPrincipalId: record.target_principal_id,
    expiresAt: record.expires_at,
    revokedAt: record.revoked_at,
    canEditFiles: record.can_edit_files,
    canStartRun: record.can_start_run,
    maxRedemptions: record.max_redemptions,
    redemptions: record.redemption_count,
  })),
)
export type ProjectInvitation = v.InferOutput<typeof Invitation>

/**
 * Needs no conversion of its own: `invitation` comes out converted, and `secret` is passed on
 * unchanged if `isInvitationSecret` accepts it. It stands beside the invitation, so a plain
 * `Invitation` doesn't carry it.
 */
export const CreatedInvitation = v.object({
  invitation: Invitation,
  secret: v.pipe(v.string(), v.check(isInvitationSecret)),
})
export type CreatedInvitation = v.InferOutput<typeof CreatedInvitation>

export const Preview = v.pipe(
  v.object({
    invitation_id: uuid,
    project_id: uuid,
    project_name: text(200),
    owner_name: text(300),
    role: guestRole,
    can_edit_files: v.boolean(),
    can_start_run: v.boolean(),
    expires_at: v.string(),
  }),
  v.transform((record) => ({
    invitationId: record.invitation_id,
    projectId: record.project_id,
    name: record.project_name,
    ownerName: record.owner_name,
    role: record.role,
    canEditFiles: record.can_edit_files,
    canStartRun: record.can_start_run,
    expiresAt: record.expires_at,
  })),
)
export type InvitationPreview = v.InferOutput<typeof Preview>

/**
 * A list of 33 model classes fails the whole record instead of being cut to 32.
 */
export const Sponsor = v.pipe(
  v.object({
    sponsor_grant_id: uuid,
    project_id: uuid,
    payer_principal_id: uuid,
    payer_account_id: uuid,
    requester_policy: v.picklist(['payer_only', 'project_members']),
    allowed_model_classes: v.pipe(v.array(v.string()), v.maxLength(32)),
    model_policy_ref: v.string(),
    usage_policy_ref: v.string(),
    revision: positive,
    valid_until: textOrNull,
    revoked_at: textOrNull,
  }),
  v.transform((record) => ({
    id: record.sponsor_grant_id,
    projectId: record.project_id,
    payerPrincipalId: record.payer_principal_id,
    payerAccountId: record.payer_account_id,
    requesterPolicy: record.requester_policy,
    allowedModelClasses: record.allowed_model_classes,
    modelPolicyRef: record.model_policy_ref,
    usagePolicyRef: record.usage_policy_ref,
    revision: record.revision,
    validUntil: record.valid_until,
    revokedAt: record.revoked_at,
  })),
)
export type SponsorGrant = v.InferOutput<typeof Sponsor>

/**
 * `sponsor_grant_id` may be null while project and revision are still there, so having no default
 * is an answer and not a failure.
 */
export const DefaultSponsorship = v.pipe(
  v.object({ project_id: uuid, sponsor_grant_id: v.nullable(uuid), revision: count }),
  v.transform(({ project_id, sponsor_grant_id, revision }) => ({
    projectId: project_id,
    sponsorId: sponsor_grant_id,
    revision,
  })),
)
/**
 * Just the type leaves the project out. The value that the schema gives still has `projectId`.
 */
export type DefaultSponsor = Omit<v.InferOutput<typeof DefaultSponsorship>, 'projectId'>

/**
 * The hash must be exactly 64 hexadecimal digits, and capital letters fail. `id` and `revision`
 * come from `binding_id` and `policy_revision`.
 */
export const Capabilities = v.pipe(
  v.object({
    project_id: uuid,
    binding_id: uuid,
    policy_revision: positive,
    policy_ref: v.string(),
    policy_content_hash: v.pipe(v.string(), v.regex(/^[\da-f]{64}$/)),
    capability_keys: v.pipe(v.array(v.string()), v.maxLength(256)),
    valid_until: textOrNull,
    revoked_at: textOrNull,
  }),
  v.transform((record) => ({
    id: record.binding_id,
    projectId: record.project_id,
    revision: record.policy_revision,
    policyRef: record.policy_ref,
    contentHash: record.policy_content_hash,
    capabilityKeys: record.capability_keys,
    validUntil: record.valid_until,
    revokedAt: record.revoked_at,
  })),
)
export type CapabilityBinding = v.InferOutput<typeof Capabilities>

/** Part of a list. Without `nextAfter` it is the last one. */
export interface RecordPage<Item> {
  items: Item[]
  nextAfter?: string
}

/**
 * One item that doesn't fit fails the page, so none goes missing silently. An empty `next_after`
 * fails too, while null or none leaves the key out: `{ items: [a], next_after: null }` gives `{
 * items: [a] }`, and with 'k7' the result also has `nextAfter: 'k7'`.
 */
export function pageOf<Item>(item: v.GenericSchema<unknown, Item>): v.GenericSchema<unknown, RecordPage<Item>> {
  return v.pipe(
    v.object({ items: v.array(item), next_after: v.nullish(v.pipe(v.string(), v.minLength(1))) }),
    v.transform(({ items, next_after }) => ({ items, ...(next_after && { nextAfter: next_after }) })),
  )
}
