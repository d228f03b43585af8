/*
 * Builds encoded records that pass the checks, for tests to alter. `sampleProposal` contains a
 * `sampleBinding`, and its base takes the workspace from the same `SAMPLE_SCOPE`, so the two agree
 * unless a test changes one of them.
 */
import { create, type DescMessage, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  WorkspacePublicationProposalSchema,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'

/** Records of a shared project, for tests. */

type Fields<Schema extends DescMessage> = Exclude<MessageInitShape<Schema>, { $typeName: string }>

/**
 * Pads the number to twelve digits, so that `id(7)` ends in 000000000007 and the whole has the
 * form of a UUID.
 */
export const id = (number: number): { value: string } => ({
  value: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
})
/**
 * 32 bytes, the length of a SHA-256.
 */
export const digest = (byte: number): { value: Uint8Array } => ({ value: new Uint8Array(32).fill(byte) })

export const SAMPLE_SCOPE = {
  projectId: id(1),
  workspaceId: id(2),
  home: { bindingId: id(3), deviceId: id(4), homeEpoch: 1n },
  resourceTenantId: id(5),
  ownerPrincipalId: id(5),
}

export function sampleBinding(changes: Partial<Fields<typeof WorkspaceHomeBindingSchema>> = {}): Uint8Array {
  const binding = {
    schemaVersion: 1,
    scope: SAMPLE_SCOPE,
    sharingRevision: 1n,
    contextRevision: 1n,
    disclosureManifestDigest: digest(1),
  }
  // Changes replace whole outermost fields. A test that alters one part of the scope must
  // therefore spread `SAMPLE_SCOPE` and give the rest again.
  return toBinary(WorkspaceHomeBindingSchema, create(WorkspaceHomeBindingSchema, { ...binding, ...changes }))
}

export function sampleProposal(changes: Partial<Fields<typeof WorkspacePublicationProposalSchema>> = {}): Uint8Array {
  // The values depend on each other: reads are allowed because the source is an editor and
  // `editorReads` is true, and 'a' stands before 'a-b' because the paths must ascend.
  const proposal = {
    schemaVersion: 1,
    canonicalHomeBinding: sampleBinding(),
    principalId: id(6),
    commandId: id(7),
    draftId: id(8),
    sourceKind: WorkspacePublicationSource.EDITOR,
    base: { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 3n, treeDigest: digest(2) },
    candidateTreeDigest: digest(3),
    editorReads: true,
    reads: [{ relativePath: 'a', subtree: true }, { relativePath: 'a-b' }],
  }
  return toBinary(
    WorkspacePublicationProposalSchema,
    create(WorkspacePublicationProposalSchema, { ...proposal, ...changes }),
  )
}
