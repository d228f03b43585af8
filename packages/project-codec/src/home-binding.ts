/*
 * Decodes the binding of a workspace to its home, and checks the pieces that other records have in
 * common with it. Callers that need the fields use `readHomeBinding`, while `checkHomeBinding`
 * only lets its throw through. `ensureScope` also serves the activity requests among the product
 * records, and `ensureSnapshot` the publication records.
 */
import type { ProjectWorkspaceScope } from '@quillstead/agent-protocol/common'
import {
  type WorkspaceHomeBinding,
  WorkspaceHomeBindingSchema,
  type WorkspaceSnapshot,
} from '@quillstead/agent-protocol/hosted_project'
import { ensure, ensureDigests, ensureIds, readRecord } from './records.ts'

/** Bindings are part of local journals, which keep no larger ones. */
const MAX_BINDING_BYTES = 8192

export function checkHomeBinding(bytes: Uint8Array): void {
  readHomeBinding(bytes)
}

export function readHomeBinding(bytes: Uint8Array): WorkspaceHomeBinding {
  const binding = readRecord(WorkspaceHomeBindingSchema, bytes, MAX_BINDING_BYTES)
  ensure(binding.schemaVersion === 1, 'another version of the binding')
  ensureScope(binding.scope)
  ensure(binding.sharingRevision > 0n && binding.contextRevision > 0n, 'a binding without revisions')
  ensureDigests('a binding', binding.disclosureManifestDigest)
  return binding
}

export function ensureScope(scope: ProjectWorkspaceScope | undefined): void {
  ensure(scope?.home, 'a scope without a home')
  ensureIds('a scope', scope.projectId, scope.workspaceId, scope.resourceTenantId, scope.ownerPrincipalId)
  ensureIds('a home', scope.home.bindingId, scope.home.deviceId)
  ensure(scope.home.homeEpoch > 0n, 'a home without an epoch')
}

/**
 * After this call the compiler takes the snapshot as present, so callers read its fields without a
 * further test. Revisions count from 1, so 0n is refused like an absent one.
 */
export function ensureSnapshot(snapshot: WorkspaceSnapshot | undefined): asserts snapshot {
  ensure(snapshot && snapshot.headRevision > 0n, 'a version without a revision')
  ensureIds('a version', snapshot.workspaceId)
  ensureDigests('a version', snapshot.treeDigest)
}
