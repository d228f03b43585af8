/*
 * Checks publication proposals and the receipts that answer them, and digests proposals. Both ways
 * lead through `readProposal`, which checks the home binding inside the proposal as well. A
 * receipt is thus three encodings deep, and each layer must be valid on its own. The workspace has
 * to be the same in the binding's scope, the proposal's base and the receipt's current version.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationOutcome,
  WorkspacePublicationProposalSchema,
  type WorkspacePublicationRead,
  WorkspacePublicationReceiptSchema,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import { MAX_PUBLICATION_BYTES, MAX_PUBLICATION_RECEIPT_BYTES } from '@quillstead/types/shared-project-limits'
import { ensureSnapshot, readHomeBinding } from './home-binding.ts'
import { ensure, ensureDigests, ensureIds, readRecord } from './records.ts'
import { isProjectPath } from './project-path.ts'

export function publicationDigest(proposal: Uint8Array): Uint8Array {
  readProposal(proposal)
  // The digest covers the bytes as they came. Reading has already refused those that are not the
  // record's own encoding.
  return sha256(proposal)
}

export function checkPublicationReceipt(bytes: Uint8Array): void {
  const receipt = readRecord(WorkspacePublicationReceiptSchema, bytes, MAX_PUBLICATION_RECEIPT_BYTES)
  const proposal = readProposal(receipt.canonicalRequest)
  ensureDigests('a receipt', receipt.requestDigest)
  ensure(sameBytes(sha256(receipt.canonicalRequest), receipt.requestDigest!.value), 'a receipt of another proposal')
  // A numeric enum in TypeScript also has its numbers as keys, so `in` asks whether the number is
  // a known one. Zero is then ruled out separately.
  ensure(receipt.outcome in WorkspacePublicationOutcome && receipt.outcome > 0, 'a receipt without an outcome')
  ensureSnapshot(receipt.current)
  ensure(receipt.current.workspaceId?.value === proposal.base?.workspaceId?.value, 'a receipt from another workspace')
}

function readProposal(bytes: Uint8Array): WorkspacePublicationProposal {
  const proposal = readRecord(WorkspacePublicationProposalSchema, bytes, MAX_PUBLICATION_BYTES)
  ensure(proposal.schemaVersion === 1, 'another version of the proposal')
  const { scope } = readHomeBinding(proposal.canonicalHomeBinding)
  ensureIds('a proposal', proposal.principalId, proposal.commandId, proposal.draftId)
  ensureDigests('a proposal', proposal.candidateTreeDigest)
  ensureSnapshot(proposal.base)
  ensure(proposal.base.workspaceId?.value === scope?.workspaceId?.value, 'a proposal over another workspace')
  ensure(proposal.sourceKind in WorkspacePublicationSource && proposal.sourceKind > 0, 'a proposal without a source')
  const isEdited = proposal.sourceKind === WorkspacePublicationSource.EDITOR
  // An editor must set `editorReads` but may list no reads. Every other source must leave it false
  // and the list empty.
  ensure(proposal.editorReads === isEdited, 'only editors know what they have read')
  ensure(isEdited || proposal.reads.length === 0, 'only editors tell what they have read')
  ensureReads(proposal.reads)
  return proposal
}

function ensureReads(reads: readonly WorkspacePublicationRead[]): void {
  let last = ''
  for (const { relativePath } of reads) {
    // Paths must strictly ascend by plain `<`, so a repeated path is refused too: 'a', 'a-b'
    // passes, while 'b', 'a' and 'a', 'a' do not.
    ensure(isProjectPath(relativePath) && relativePath > last, 'the read paths are not in their order')
    last = relativePath
  }
}
