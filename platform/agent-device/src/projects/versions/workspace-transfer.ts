/*
 * Answers the requests of one visitor at a time over a project's contents: opening and reading
 * versions, receipts and conflicting candidates in chunks, uploading, and publishing. A read has
 * to be opened under an id that the visitor chooses, and that id then stands for a digest and a
 * length until it is closed. Publishing takes a finished upload as its proposal and opens the
 * receipt as one more read. Open reads and uploads belong to one visitor, while decoded trees are
 * shared by all of them.
 */
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { WorkspacePublicationOutcome as Outcome } from '@quillstead/agent-protocol/hosted_workspace_publication'
import {
  HostedUploadKind,
  type OpenWorkspaceRead,
  type WorkspaceTransferRequest,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { MAX_PUBLICATION_BYTES, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { SharedProjectRow, SharedPublicationRow } from '../../ledger/tables/shared-projects.ts'
import {
  type HomeParts,
  HomeRefusal,
  REFUSAL,
  type Visitor,
  type WorkspaceTransferResult as Result,
} from '../contract.ts'
import { keyOf } from '../kept-contents.ts'
import type { ProjectStore } from '../project-store.ts'
import type { SharedProjects } from '../shared-projects.ts'
import type { Publications } from './publications.ts'
import { versionSnapshot } from './version-snapshot.ts'
import { createWorkspaceUploads } from './workspace-uploads.ts'

type Operation = WorkspaceTransferRequest['operation']
/**
 * The value that belongs to one operation, picked by its case name.
 */
type Asked<Name> = Extract<Operation, { case: Name }>['value']
type Files = NonNullable<HomeParts['files']>
type Id = { value: string } | undefined

/** Pages open a few at once, and close them. */
const MAX_READS = 64

interface OpenedContent {
  sha256: Uint8Array
  byteLength: number
  /** The files that a tree names can be read too. */
  isTree: boolean
}

/** Members read the files of a project, bring others, and have them published. */
export function createWorkspaceTransfers(projects: SharedProjects, publications: Publications): Files {
  // Made once, outside the function for each visitor, so that visitors who read the same tree
  // decode it once.
  const filesOf = createTreeFiles()
  return (visitor) => {
    const kept = projects.storeOf(visitor.projectId)
    return answerVisitor({ visitor, project: projects.find(visitor.projectId)!, kept, publications, filesOf })
  }
}

interface Surroundings {
  visitor: Visitor
  project: SharedProjectRow
  kept: ProjectStore
  publications: Publications
  filesOf: TreeFiles
}

function answerVisitor(surroundings: Surroundings): ReturnType<Files> {
  const { visitor, project, kept, publications, filesOf } = surroundings
  const { contents } = kept
  const reads = new Map<string, OpenedContent>()
  const uploads = createWorkspaceUploads(contents)

  function requireRoom(): void {
    if (reads.size >= MAX_READS) throw new HomeRefusal(REFUSAL.tooMuch)
  }

  function open(transferId: Id, sha256: Uint8Array, isTree = false): Result {
    requireRoom()
    // The digest must be that of stored contents: without a length, BigInt would throw.
    const byteLength = contents.lengthOf(sha256)!
    reads.set(transferId!.value, { sha256, byteLength, isTree })
    return { case: 'opened', value: { transferId, byteLength: BigInt(byteLength), digest: { value: sha256 } } }
  }

  /** Members learn what became of their own publications only. */
  function publicationOf({ publisherId, commandId }: { publisherId?: Id; commandId?: Id }): SharedPublicationRow {
    if (publisherId?.value !== visitor.principalId) throw new HomeRefusal(REFUSAL.notAllowed)
    const found = kept.publication(publisherId.value, commandId!.value)
    // A publication that was stopped before it arrived has a row without a receipt, and is
    // answered like an unknown one.
    if (!found?.receipt) throw new HomeRefusal(REFUSAL.closed)
    return found
  }

  function openRead({ transferId, source }: OpenWorkspaceRead): Result {
    if (source.case === 'snapshot') {
      const version = kept.version(Number(source.value.headRevision))
      // Revision and digest must both fit, so nobody gets another tree than the one they named.
      const isSame = version && sameBytes(version.tree, source.value.treeDigest!.value)
      if (!isSame) throw new HomeRefusal(REFUSAL.invalid)
      return open(transferId, version.tree, true)
    }
    const { outcome, receipt, candidate } = publicationOf(source.value!)
    if (source.case === 'receipt') return open(transferId, receipt!)
    // What is left is the candidate, which can be read only if it ended in a conflict.
    if (outcome !== Outcome.CONFLICT) throw new HomeRefusal(REFUSAL.closed)
    return open(transferId, candidate!, true)
  }

  async function read({ transferId, filePath, offset }: Asked<'read'>): Promise<Result> {
    const opened = reads.get(transferId!.value)
    if (!opened) throw new HomeRefusal(REFUSAL.closed)
    // An empty path means the opened content itself; any other names a file within the opened
    // tree.
    const { sha256, byteLength } = filePath === '' ? opened : await fileIn(opened, filePath)
    // Of 10 bytes, 9 is the last offset that goes; with empty content even 0 is refused. Past this
    // check the offset is below an ordinary number, so turning it into one loses nothing.
    if (offset >= byteLength) throw new HomeRefusal(REFUSAL.invalid)
    const content = await contents.read(sha256, Number(offset), WORKSPACE_CHUNK_BYTES)
    return { case: 'chunk', value: { transferId, filePath, offset, byteLength: BigInt(byteLength), content } }
  }

  async function fileIn({ sha256, isTree }: OpenedContent, filePath: string): Promise<Omit<OpenedContent, 'isTree'>> {
    // Paths must match exactly and links aren't followed, since the map holds files only. A
    // receipt has no files, so a path is refused there.
    const file = isTree && (await filesOf(kept, sha256)).get(filePath)
    if (!file) throw new HomeRefusal(REFUSAL.invalid)
    return { sha256: file.contentDigest!.value, byteLength: Number(file.byteLength) }
  }

  async function publish({ uploadId, receiptReadId }: Asked<'publish'>): Promise<Result> {
    // Asked before anything is published: otherwise a version could be made whose receipt finds no
    // room. The same check in open comes again, as other requests may have opened reads meanwhile.
    requireRoom()
    const digest = uploads.finished(uploadId!.value, HostedUploadKind.PUBLICATION)
    const proposal = await contents.read(digest, 0, MAX_PUBLICATION_BYTES)
    // A conflict comes back with a receipt too, so both outcomes are opened alike. Refusals are
    // thrown.
    const { receipt } = await publications.publish(visitor, proposal)
    return open(receiptReadId, receipt)
  }

  async function resolvePublication(asked: Asked<'resolvePublication'>): Promise<Result> {
    requireRoom()
    const { publication, requestDigest, receiptReadId } = asked
    // Publications.resolve looks under the visitor's own id, so a request that names somebody else
    // must not get that far.
    if (publication!.publisherId!.value !== visitor.principalId) throw new HomeRefusal(REFUSAL.notAllowed)
    const { receipt } = await publications.resolve(visitor, publication!.commandId!.value, requestDigest!.value)
    // Without a receipt the publication doesn't count. For visitors who may edit files that is
    // written down, and publish refuses the command from then on.
    if (receipt) return open(receiptReadId, receipt)
    return { case: 'publicationNotAccepted', value: { publication, requestDigest } }
  }

  return {
    // Being async, it turns what openRead and the other plain functions throw into a rejection.
    async answer({ case: name, value }) {
      switch (name) {
        case 'head': {
          const head = kept.head()
          if (!head) throw new HomeRefusal(REFUSAL.notAvailable)
          return { case: 'head', value: versionSnapshot(project, head) }
        }
        case 'versions': {
          const next = kept.versions(Number(value.afterRevision), value.limit)
          return { case: 'events', value: { events: next.map((row) => ({ snapshot: versionSnapshot(project, row) })) } }
        }
        case 'openRead':
          return openRead(value)
        case 'read':
          return read(value)
        case 'close': {
          const { transferId } = value
          // The request doesn't say whether its id is that of a read or of an upload, so both are
          // closed.
          reads.delete(transferId!.value)
          await uploads.close(transferId!.value)
          return { case: 'closed', value: { transferId } }
        }
        case 'beginUpload':
          return { case: 'progress', value: await uploads.begin(value) }
        case 'write':
          return { case: 'progress', value: await uploads.write(value) }
        case 'finish':
          return { case: 'progress', value: await uploads.finish(value.transferId!.value) }
        case 'publish':
          return publish(value)
        case 'resolvePublication':
          return resolvePublication(value)
        default:
          throw new HomeRefusal(REFUSAL.invalid)
      }
    },
    close() {
      reads.clear()
      uploads.closeAll()
    },
  }
}

type FileNode = Extract<WorkspaceTreeEntry['node'], { case: 'file' }>['value']
type TreeFiles = (kept: ProjectStore, tree: Uint8Array) => Promise<ReadonlyMap<string, FileNode>>

const MAX_KEPT_TREES = 4

/** Files of the trees that are read now. All that read the same one share it. */
function createTreeFiles(): TreeFiles {
  // Holds promises rather than finished maps, so that chunks asked for at the same time wait for
  // one decoding.
  const trees = new Map<string, ReturnType<TreeFiles>>()

  async function readFiles(kept: ProjectStore, tree: Uint8Array): ReturnType<TreeFiles> {
    const files = new Map<string, FileNode>()
    for (const { entry } of codec.readWorkspaceTree(await kept.tree(tree))) {
      if (entry.node.case === 'file') files.set(entry.relativePath, entry.node.value)
    }
    return files
  }

  return (kept, tree) => {
    const key = keyOf(tree)
    const known = trees.get(key) ?? readFiles(kept, tree)
    // Taking it out and putting it back moves it to the end, so the first key is the one unused
    // for longest. With a, b, c, d kept, reading a leaves b, c, d, a, and a new e then drops b.
    trees.delete(key)
    trees.set(key, known)
    if (trees.size > MAX_KEPT_TREES) trees.delete(trees.keys().next().value!)
    // A failed reading is forgotten, or the tree would fail for everybody as long as it is kept.
    // The caller still gets the error from the promise itself.
    known.catch(() => trees.delete(key))
    return known
  }
}
