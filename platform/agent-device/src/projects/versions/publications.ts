import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationOutcome as Outcome,
  WorkspacePublicationProposalSchema,
  WorkspacePublicationReceiptSchema,
  WorkspacePublicationSource as Source,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { createTurnsByKey } from '@quillstead/desktop-host-storage/turns'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import type { SharedProjectRow, SharedPublicationRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import { HomeRefusal, REFUSAL, type Visitor } from '../contract.ts'
import type { ProjectStore } from '../project-store.ts'
import type { SharedProjects } from '../shared-projects.ts'
import { setOver, withoutNewRepositories } from './tree-changes.ts'
import { versionSnapshot } from './version-snapshot.ts'

/** Makes new versions of projects, of each one after the other. */
export interface Publications {
  /**
   * Answers what became of an encoded `WorkspacePublicationProposal`. Sent again, it has happened once. Its contents
   * and tree must be there.
   */
  publish(visitor: Visitor, proposal: Uint8Array): Promise<SettledPublication>
  /** What became of it. One that hasn't arrived by now is stopped for good, and has no receipt. */
  resolve(visitor: Visitor, command: string, requestDigest: Uint8Array): Promise<SharedPublicationRow>
  /** For the home's own work: nothing else makes a version meanwhile. Fails once the sharing has ended. */
  alone<Result>(projectId: string, work: (turn: PublishingTurn) => Promise<Result>): Promise<Result>
}

type SettledPublication = SharedPublicationRow & { receipt: Uint8Array }

interface PublishingTurn {
  project: SharedProjectRow
  kept: ProjectStore
  /** Writes down what came of it: all or nothing. */
  commit<Result>(action: () => Result): Result
}

/** An outcome of its own, in the place of those that have a receipt. */
const NOT_ACCEPTED = Outcome.UNSPECIFIED

export function createPublications(store: Store, projects: SharedProjects): Publications {
  const inTurn = createTurnsByKey()

  function requireOpen(projectId: string): SharedProjectRow {
    const project = projects.find(projectId)
    if (!project || !takesVersions(project)) throw new HomeRefusal(REFUSAL.notAvailable)
    return project
  }

  const publications: Publications = {
    alone(projectId, work) {
      return inTurn(projectId, () => {
        const project = requireOpen(projectId)
        return work({
          project,
          kept: projects.storeOf(projectId),
          commit: (action) =>
            store.transaction(() => {
              requireOpen(projectId)
              return action()
            }),
        })
      })
    },

    publish({ projectId, principalId }, encoded) {
      return publications.alone(projectId, async ({ project, kept, commit }) => {
        const { proposal, digest } = readProposal(encoded)
        const isOwn = proposal.principalId!.value === principalId && proposal.sourceKind !== Source.EXECUTION
        if (!isOwn) throw new HomeRefusal(REFUSAL.notAllowed)
        if (!sameBytes(proposal.canonicalHomeBinding, project.binding!)) throw new HomeRefusal(REFUSAL.changed)
        const command = proposal.commandId!.value
        const known = kept.publication(principalId, command)
        if (known) return settled(known, digest)

        const made = { source: proposal.sourceKind, principal: principalId }
        const next = await nextTree(kept, proposal)
        const head = kept.head()!
        const tree = next && (await kept.contents.add(next))
        // Whoever publishes what is there already has nothing to add.
        const version = tree && !sameBytes(tree, head.tree) && { ...made, revision: head.revision + 1, tree }
        const outcome = tree ? Outcome.PUBLISHED : Outcome.CONFLICT
        const receipt = create(WorkspacePublicationReceiptSchema, {
          canonicalRequest: encoded,
          requestDigest: { value: digest },
          outcome,
          current: versionSnapshot(project, version || head),
        })
        const settlement = {
          principal: principalId,
          command,
          request_digest: digest,
          outcome,
          receipt: await kept.contents.add(toBinary(WorkspacePublicationReceiptSchema, receipt)),
          candidate: proposal.candidateTreeDigest!.value,
        }
        return commit(() => {
          if (version) kept.addVersion(version)
          return settled(kept.settlePublication(settlement), digest)
        })
      })
    },

    resolve(visitor, command, requestDigest) {
      const { projectId, principalId: principal } = visitor
      return publications.alone(projectId, ({ project, kept }) => {
        const nothing = { outcome: NOT_ACCEPTED, receipt: null, candidate: null }
        const stopped = { principal, command, request_digest: requestDigest, ...nothing }
        // Whoever may only read has nothing to stop, and leaves nothing behind.
        const row = visitor.mayEditFiles()
          ? kept.settlePublication(stopped)
          : (kept.publication(principal, command) ?? { ...stopped, project: project.id, created_at: 0 })
        if (!sameBytes(row.request_digest, requestDigest)) throw new HomeRefusal(REFUSAL.invalid)
        return Promise.resolve(row)
      })
    },
  }
  return publications
}

/** While a sharing is being stopped, the agent still brings in what it has done. */
export function takesVersions({ phase }: SharedProjectRow): boolean {
  return phase === HostedSharingPhase.ACTIVE || phase === HostedSharingPhase.STOPPING
}

function readProposal(encoded: Uint8Array): { proposal: WorkspacePublicationProposal; digest: Uint8Array } {
  const digest = orInvalid(() => codec.workspacePublicationDigest(encoded))
  return { proposal: fromBinary(WorkspacePublicationProposalSchema, encoded), digest }
}

function settled(row: SharedPublicationRow, digest: Uint8Array): SettledPublication {
  if (!sameBytes(row.request_digest, digest)) throw new HomeRefusal(REFUSAL.invalid)
  const { receipt } = row
  // Its member knows already that it doesn't count.
  if (!receipt) throw new HomeRefusal(REFUSAL.notAllowed)
  return { ...row, receipt }
}

/** Null when a newer version has changed what the proposal depends on. */
async function nextTree(
  kept: ProjectStore,
  { base, candidateTreeDigest, editorReads, reads }: WorkspacePublicationProposal,
): Promise<Uint8Array | null> {
  const from = kept.version(Number(base!.headRevision))
  if (!from || !sameBytes(from.tree, base!.treeDigest!.value)) throw new HomeRefusal(REFUSAL.invalid)
  const digest = candidateTreeDigest!.value
  if (kept.contents.lengthOf(digest) === undefined) throw new HomeRefusal(REFUSAL.changed)
  const [baseTree, candidate] = [await kept.tree(from.tree), await kept.tree(digest)]
  orInvalid(() => codec.validateWorkspaceTree(candidate, digest))
  if ((await kept.missingContents(candidate, baseTree)).length > 0) throw new HomeRefusal(REFUSAL.changed)
  const head = kept.head()!
  const newest = await kept.tree(head.tree)
  if (head.revision === from.revision) return withoutNewRepositories(candidate, newest)
  // Imports tell nothing of what they depend on.
  const next = editorReads && (await setOver(newest, { base: baseTree, candidate, reads }))
  return next ? withoutNewRepositories(next, newest) : null
}

function orInvalid<Result>(check: () => Result): Result {
  try {
    return check()
  } catch {
    throw new HomeRefusal(REFUSAL.invalid)
  }
}
