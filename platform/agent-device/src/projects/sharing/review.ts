/*
 * Turns the owner's choice into a kept copy of the folder and a disclosure that lists it. The
 * chosen conversations are checked first, then the folder is read into the project's contents. The
 * tree's digest goes into version 1 and, behind the disclosure's bytes, into the review digest, so
 * a confirmation can be compared with exactly what was listed. All slow reading comes before the
 * one transaction that changes the project, and contents that the new tree doesn't need are
 * dropped only after it.
 */
import { createHash } from 'node:crypto'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { type ContentRef, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import {
  HostedSharingDisclosureSchema,
  HostedSharingPhase,
  type LocalHostedSharingRequest_Review as Choice,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import type { Conversations } from '../../conversations.ts'
import { DeviceFailure } from '../../failure.ts'
import type { SharedProjectRow } from '../../ledger/tables/shared-projects.ts'
import type { Workplaces } from '../../tool-contract/workplaces.ts'
import { FolderFailure } from '../disk-work/folder-failure.ts'
import { createSnapshotReader } from '../home/snapshots.ts'
import type { ProjectStore } from '../project-store.ts'
import type { SharedProjects } from '../shared-projects.ts'
import type { TreesOnDisk } from '../tree-on-disk.ts'

/** Copies what is to be shared, and lists it. What the owner reads is the copy, and so is what members will get. */
export type ReviewSharing = (project: SharedProjectRow, choice: Choice) => Promise<SharedProjectRow>

export interface ReviewDependencies {
  conversations: Conversations
  projects: SharedProjects
  trees: TreesOnDisk
  workplaces: Workplaces
}

export function createReview({ conversations, projects, trees, workplaces }: ReviewDependencies): ReviewSharing {
  const { ledger, store } = conversations

  function chosenConversations({ workspace, principal }: SharedProjectRow, { conversationIds }: Choice) {
    // The set drops repeated ids and keeps the order of first mention: x, y, x lists x and y.
    return [...new Set(conversationIds.map(({ value }) => value))].map((id) => {
      const conversation = ledger.conversation(id)
      // An unknown id gives an undefined workspace here, so it is refused with the same words as a
      // conversation of another workspace or principal.
      if (conversation?.workspace !== workspace || conversation.principal !== principal) {
        throw new DeviceFailure('INVALID_REQUEST', 'This conversation does not belong to the workspace')
      }
      return { conversationId: { value: id }, title: conversation.title }
    })
  }

  /** A former review has copied most of it already. */
  async function copyFolder({ workspace }: SharedProjectRow, kept: ProjectStore, choice: Choice) {
    const { folder } = await workplaces.find(workspace)
    if (folder === null) {
      throw new DeviceFailure('WORKSPACE_UNAVAILABLE', 'The folder of this workspace is not there now')
    }
    const former = kept.head()
    const reading = {
      base: former && (await kept.tree(former.tree)),
      choice: { excluded: choice.excludedPaths, included: choice.includedDefaultPaths },
    }
    // Only what is wrong with the folder becomes an answer for the client, with the defect and the
    // paths in its way. Other errors pass through as they are.
    return trees.read(folder, kept.contents, reading).catch((error: unknown) => {
      if (!(error instanceof FolderFailure)) throw error
      throw new DeviceFailure('WORKSPACE_UNAVAILABLE', error.message, {
        details: { defect: error.defect, path: error.path, paths: error.paths },
      })
    })
  }

  async function contentsOf(conversationIds: readonly string[]): Promise<ContentRef[]> {
    const reader = createSnapshotReader(conversations, Infinity)
    // Keyed by content id, so a content that two conversations share is listed once.
    const contents = new Map<string, ContentRef>()
    for (const id of conversationIds) {
      for (const content of reader.read(id).contents) contents.set(content.contentId!.value, content)
      await yieldToEventLoop()
    }
    return [...contents.values()]
  }

  return async (project, choice) => {
    const chosen = chosenConversations(project, choice)
    const kept = projects.storeOf(project.id)
    const { tree, leftOut } = await copyFolder(project, kept, choice)
    // The tree is kept among the contents like a file, and the version refers to it by this
    // digest.
    const treeDigest = await kept.contents.add(tree)
    const listed = create(HostedSharingDisclosureSchema, {
      operationId: { value: project.operation },
      scope: fromBinary(ProjectWorkspaceScopeSchema, project.scope),
      conversations: chosen,
      content: await contentsOf(chosen.map(({ conversationId }) => conversationId.value)),
      excludedPaths: [...new Set([...choice.excludedPaths, ...leftOut])].sort(),
    })
    const disclosure = toBinary(HostedSharingDisclosureSchema, listed)
    // The former version goes and the new one comes together with phase, disclosure and digest. A
    // failure in between leaves the earlier review whole.
    const reviewed = store.transaction(() => {
      kept.forgetVersions()
      kept.addVersion({ revision: 1, tree: treeDigest, source: 0, principal: project.principal })
      return projects.change(project.id, {
        phase: HostedSharingPhase.REVIEWED,
        disclosure,
        review_digest: createHash('sha256').update(disclosure).update(treeDigest).digest(),
      })
    })
    // Must follow the transaction: until then the former version still names its own contents. The
    // tree's digest is added by hand because the tree doesn't list itself.
    await kept.contents.keepOnly([treeDigest, ...fileDigests(tree)])
    return reviewed
  }
}

/**
 * Entries that aren't files have no content, so they add nothing to the list.
 */
function fileDigests(tree: Uint8Array): Uint8Array[] {
  return codec
    .readWorkspaceTree(tree)
    .flatMap(({ entry: { node } }) => (node.case === 'file' ? [node.value.contentDigest!.value] : []))
}
