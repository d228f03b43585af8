/*
 * Decodes the home binding inside a project reference and accepts it only in its one canonical
 * form, for the referenced project and with its required fields filled. Decoding errors and failed
 * checks end in the same `bindingInvalid` error, so callers have a single failure to handle.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import type { ProjectWorkspaceScope } from '@quillstead/agent-protocol/common'
import { type WorkspaceHomeBinding, WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { base64UrlToBytes, bytesToBase64Url } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { connectionError } from '../connection-error.ts'
import type { HostedProjectReference } from './project-reference.ts'

export interface HomeBinding {
  readonly record: WorkspaceHomeBinding & { scope: ProjectWorkspaceScope }
  /** Exactly as home and members compare it. */
  readonly bytes: Uint8Array
}

/** What a reference says of the project's home. Fails when that is incomplete, or another project's. */
export function readHomeBinding({ projectId, canonicalHomeBinding }: HostedProjectReference): HomeBinding {
  try {
    const bytes = base64UrlToBytes(canonicalHomeBinding)
    // `scope` is taken out because it may be missing from the message; once checked, it goes back
    // in with a type that guarantees it.
    const { scope, ...record } = decodeStrict(WorkspaceHomeBindingSchema, bytes)
    // Members compare these bytes, so a second spelling of the same binding, such as one with
    // padding, must not pass.
    const isCanonical =
      bytesToBase64Url(bytes) === canonicalHomeBinding &&
      sameBytes(toBinary(WorkspaceHomeBindingSchema, { scope, ...record }), bytes)
    if (isCanonical && scope?.projectId?.value === projectId && isComplete(scope) && isCurrentForm(record)) {
      return { record: { ...record, scope }, bytes }
    }
  } catch {
    // Whatever isn't a binding is refused alike.
  }
  throw connectionError('bindingInvalid')
}

/**
 * The order matters: `home!` holds only because `every` has already failed when `home`, and with
 * it its ids, is missing.
 */
function isComplete({ home, ...scope }: ProjectWorkspaceScope): boolean {
  const ids = [scope.projectId, scope.workspaceId, scope.resourceTenantId, scope.ownerPrincipalId]
  const homeIds = [home?.bindingId, home?.deviceId]
  return [...ids, ...homeIds].every((id) => id && isCanonicalUuid(id.value)) && home!.homeEpoch > 0n
}

/**
 * Numbers left out of the message read as zero, so requiring revisions above zero also refuses
 * missing ones.
 */
function isCurrentForm(binding: Omit<WorkspaceHomeBinding, 'scope'>): boolean {
  const digest = binding.disclosureManifestDigest?.value
  const hasRevisions = binding.contextRevision > 0n && binding.sharingRevision > 0n
  return binding.schemaVersion === 1 && hasRevisions && digest?.length === 32 && digest.some((byte) => byte !== 0)
}
