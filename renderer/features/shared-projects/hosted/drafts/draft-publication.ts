/*
 * Turns a draft's state into the proposal message that publishes it, and turns such a proposal,
 * with its candidate tree, back into a draft state. In both directions the encoded proposal goes
 * through the codec's digest function. On the way back the order matters: the baseline is compared
 * first, then the tree is checked with the digest that the proposal names, and only then is a
 * content source asked for each file.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { WorkspaceTree, WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationProposalSchema,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { DraftBaseline } from './draft-baseline.ts'
import { type DraftState, type DraftUpload, keepSource } from './draft-state.ts'
import { DraftTree, encodeTree, type TreeCodec } from './draft-tree.ts'
import type { ContentSource } from '../ports.ts'
import { requireIdentifier } from '../require-identifier.ts'

type ProposalCodec = Pick<HostedProjectCodec, 'workspacePublicationDigest'>

interface ProposedDraft {
  draftId: string
  principalId: string
  baseline: DraftBaseline
  state: DraftState
  treeDigest: Uint8Array
}

/** Each is a publication of its own. */
export function proposePublication(codec: ProposalCodec, proposed: ProposedDraft): WorkspacePublicationProposal {
  const { baseline, state, treeDigest } = proposed
  const isEdited = state.sourceKind === WorkspacePublicationSource.EDITOR
  // A map keeps the order of the edits, so the reads are sorted by path: marks on `src`,
  // `code/main` and `start` are sent as `code/main`, `src`, `start`. Map keys are unique, so the
  // comparison needs no case for equal paths.
  const reads = isEdited ? [...state.reads].sort(([one], [other]) => (one < other ? -1 : 1)) : []
  const proposal = create(WorkspacePublicationProposalSchema, {
    schemaVersion: 1,
    canonicalHomeBinding: baseline.binding.slice(),
    principalId: { value: requireIdentifier(proposed.principalId) },
    commandId: { value: crypto.randomUUID() },
    draftId: { value: proposed.draftId },
    sourceKind: state.sourceKind,
    base: baseline.snapshot,
    candidateTreeDigest: { value: treeDigest.slice() },
    editorReads: isEdited,
    reads: reads.map(([relativePath, subtree]) => ({ relativePath, subtree })),
  })
  ensureValid(codec, proposal)
  return proposal
}

/** What the draft held of which a publication over the same version was made. `sourceFor` finds its contents. */
export function readProposed(
  codec: ProposalCodec & TreeCodec & Pick<HostedProjectCodec, 'validateWorkspaceTree'>,
  baseline: DraftBaseline,
  proposal: WorkspacePublicationProposal,
  candidate: WorkspaceTree,
  sourceFor: (entry: WorkspaceTreeEntry) => ContentSource,
): DraftState {
  ensureValid(codec, proposal)
  // A restored draft shows its changes by comparison with its baseline, so over another version or
  // project the same candidate would show different ones.
  if (!baseline.isVersion(proposal.base) || !sameBytes(proposal.canonicalHomeBinding, baseline.binding)) {
    throw new Error('Recovered candidate has a different original baseline')
  }
  const encoded = encodeTree(codec, candidate)
  codec.validateWorkspaceTree(encoded, proposal.candidateTreeDigest!.value)
  const tree = DraftTree.read(codec, encoded)
  const sources = new Map<string, DraftUpload>()
  for (const entry of tree.entries()) {
    if (entry.node.case !== 'file') continue
    const source = keepSource(sourceFor(entry.copy()))
    const { contentDigest, byteLength } = entry.node.value
    // Two files with the same content share one key, and the source found for the later one stays.
    // Its length must fit either way.
    if (source.byteLength !== byteLength) throw new Error('Recovered candidate content length changed')
    sources.set(entry.contentKey!, { digest: contentDigest!.value.slice(), source })
  }
  const { EDITOR, IMPORT } = WorkspacePublicationSource
  const sourceKind = proposal.sourceKind === EDITOR ? EDITOR : IMPORT
  const reads = new Map(proposal.reads.map(({ relativePath, subtree }) => [relativePath, subtree]))
  // Nothing goes into `older`, because every file of the candidate has just been given a source of
  // its own.
  return { tree, reads, sources, older: new Map(), sourceKind }
}

/** Only a valid one has a digest. */
function ensureValid(codec: ProposalCodec, proposal: WorkspacePublicationProposal): void {
  // The digest itself is dropped: the call is made for the error that it throws.
  codec.workspacePublicationDigest(toBinary(WorkspacePublicationProposalSchema, proposal))
}
