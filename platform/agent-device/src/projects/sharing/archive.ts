/*
 * Answers read-only requests about a project from its store and the device's conversations. Tree
 * and file contents come from the newest version in the store, while history goes through the same
 * answers that a home gives its visitors. The readers for files and history are opened on first
 * need and kept for one project at a time.
 */
import type { LocalHostedSharingRequest } from '@quillstead/agent-protocol/local_hosted_sharing'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { Conversations } from '../../conversations.ts'
import { DeviceFailure } from '../../failure.ts'
import type { SharedProjectRow } from '../../ledger/tables/shared-projects.ts'
import { catalogAnswers } from '../home/lanes/catalog.ts'
import { answerProductRequest, type ProductAnswers } from '../home/lanes/product-answers.ts'
import { readAnswers } from '../home/lanes/reads.ts'
import { createVisit } from '../home/lanes/visit.ts'
import { createSnapshotReader } from '../home/snapshots.ts'
import type { SharedProjects } from '../shared-projects.ts'
import { createNewestVersion, type NewestVersion } from '../versions/newest-version.ts'
import { versionSnapshot } from '../versions/version-snapshot.ts'
import type { SharingReply } from './sharing-reply.ts'

/** What stays of a project after its sharing: the files as they were published last, and its conversations. */
export interface Archive {
  answer(project: SharedProjectRow, action: ArchiveAction): Promise<Omit<SharingReply, 'status'>>
}

export type ArchiveAction = Extract<
  LocalHostedSharingRequest['action'],
  { case: 'getArchive' | 'readArchiveFile' | 'readArchiveHistory' }
>

export function createArchive(conversations: Conversations, projects: SharedProjects): Archive {
  /** Only the owner's own pages read here, and mostly one project. */
  let latest: OpenArchive | undefined

  // Asking for A, A and then B opens A once, and closes it before B is opened. Everything between
  // is synchronous, so no other request sees a half-made archive.
  function open(project: SharedProjectRow): OpenArchive {
    if (latest?.projectId === project.id) return latest
    latest?.close()
    const store = projects.storeOf(project.id)
    const { principal: principalId } = project
    // Every member lookup in this home finds this one person, who may read but neither edit files
    // nor start runs.
    const owner = { principalId, name: '', canRead: true, canEditFiles: false, canStartRun: false }
    const home = { project, ledger: conversations, store, members: { find: () => owner } }
    const visit = createVisit(home, principalId)
    const reads = readAnswers(visit, createSnapshotReader(conversations, Infinity), { forgetsOldest: true })
    const { catalog } = catalogAnswers(visit, () => {})
    latest = {
      projectId: project.id,
      files: createNewestVersion(store),
      history: { catalog, ...reads.answers },
      close: reads.close,
    }
    return latest
  }

  return {
    async answer(project, action) {
      const operationId = { value: project.operation }
      // Only for a project that has a binding and at least one version: the `!` here and on the
      // head check nothing at runtime.
      const canonicalHomeBinding = project.binding!
      const store = projects.storeOf(project.id)
      const head = store.head()!
      const snapshot = versionSnapshot(project, head)
      switch (action.case) {
        case 'getArchive':
          return { archive: { canonicalHomeBinding, snapshot, tree: await store.tree(head.tree) } }

        case 'readArchiveFile': {
          const { snapshot: wanted, relativePath, offset } = action.value
          // The page names the tree it was shown. If that isn't the newest one, or no digest is
          // given, no file is looked up, so chunks of two versions can't get mixed.
          const isSame = wanted?.treeDigest && Buffer.compare(wanted.treeDigest.value, head.tree) === 0
          const node = isSame ? (await open(project).files()).nodes.get(relativePath) : undefined
          // An outdated tree, an unknown path and a node that isn't a file all end in the same
          // refusal.
          if (node?.case !== 'file') throw new DeviceFailure('RESOURCE_NOT_FOUND', 'This file is not in the archive')
          const sha256 = node.value.contentDigest!.value
          // One request reads at most one chunk, so a longer file takes several with a growing
          // offset. The path and offset go back with the data to tell which chunk it is.
          const data = await store.contents.read(sha256, Number(offset), WORKSPACE_CHUNK_BYTES)
          return { archiveFile: { operationId, snapshot, relativePath, offset, data } }
        }

        case 'readArchiveHistory': {
          const reply = await answerProductRequest(open(project).history, action.value.request)
          return { archiveHistory: { operationId, canonicalHomeBinding, reply } }
        }
      }
    },
  }
}

/**
 * What is kept between requests, so that reading on in the same project doesn't build it anew.
 * `close` ends the history reads.
 */
interface OpenArchive {
  projectId: string
  files: NewestVersion
  history: ProductAnswers
  close(): void
}
