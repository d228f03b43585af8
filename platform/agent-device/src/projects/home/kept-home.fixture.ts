/*
 * Sets up one shared project below a root folder, with its record, members, publications and
 * shared work, and opens its home through `createHome`. The caller gets the home together with the
 * store and the member map behind it, and so can change the state while lanes are open. A new
 * project starts out private until `begin` makes it active. Versions added here go to the
 * project's store, and the first one is also laid out in the owner's folder.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { PRINCIPAL, TENANT } from '../../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import type { Conversations } from '../../conversations.ts'
import { DEVICE_PROGRAM } from '../../device-program.fixture.ts'
import type { Home, HomeOptions } from '../contract.ts'
import { createHome } from './home.ts'
import type { ProjectMember } from '../project-store.ts'
import { createPublications } from '../versions/publications.ts'
import { createSharedProjects } from '../shared-projects.ts'
import { createSharedWork, type SharedWork } from '../agent/shared-runs.ts'
import { createTreesOnDisk } from '../tree-on-disk.ts'
import { createWorkspaceTransfers } from '../versions/workspace-transfer.ts'

export const OWNER = PRINCIPAL
export const MEMBER = '00000000-0000-4000-8000-0000000000be'
export const READER = '00000000-0000-4000-8000-0000000000ca'

const RIGHTS = { canRead: true, canEditFiles: true, canStartRun: true }

/** The home of one project, as far as it lies in a folder. */
export interface KeptHome {
  /** The owner's. It holds the files of the first version. */
  folder: string
  /**
   * Comes straight from `createHome`, so the lane limit and the register of `createHomes` don't
   * apply.
   */
  home: Home
  store: HomeOptions['store']
  /** How the agent works for members, once there is one. */
  work: SharedWork
  workspaceId: string
  binding: Uint8Array
  /**
   * The very map in which the home looks members up: a change here counts from the next lookup on.
   * It isn't written to the store.
   */
  members: Map<string, ProjectMember>
  /** The next version: texts by their paths. */
  addFiles(texts: Record<string, string>): Promise<void>
  /** From now on the workspace belongs to the members. */
  begin(): void
}

/** One member may do everything, and one may only read. Also for processes without a test around them. */
export function openKeptHome(root: string, device: Conversations, parts?: HomeOptions['parts']): KeptHome {
  // The same scope goes into the binding and into the project's record, so the two agree.
  const scope = { ...SAMPLE_SCOPE, ownerPrincipalId: { value: OWNER }, resourceTenantId: { value: TENANT } }
  const binding = sampleBinding({ scope })
  const projects = createSharedProjects(device.store, path.join(root, 'projects'))
  // A second opening over the same store finds the project and keeps its phase instead of
  // beginning it again.
  if (!projects.find(scope.projectId.value)) {
    projects.begin({
      id: scope.projectId.value,
      operation: randomUUID(),
      workspace: SAMPLE_SCOPE.workspaceId.value,
      tenant: TENANT,
      principal: OWNER,
      name: 'Novel',
      phase: HostedSharingPhase.PRIVATE,
      scope: toBinary(ProjectWorkspaceScopeSchema, create(ProjectWorkspaceScopeSchema, scope)),
    })
  }
  // Written on every opening, also for a project that was already there.
  const project = projects.change(scope.projectId.value, { binding })
  const store = projects.storeOf(project.id)
  const members = new Map<string, ProjectMember>([
    [OWNER, { principalId: OWNER, name: 'Ada', ...RIGHTS }],
    [MEMBER, { principalId: MEMBER, name: 'Ben', ...RIGHTS }],
    [READER, { principalId: READER, name: '', ...RIGHTS, canEditFiles: false, canStartRun: false }],
  ])
  const publications = createPublications(device.store, projects)
  const [folder, ownFolder] = [path.join(root, 'owner'), path.join(root, 'device')]
  for (const each of [folder, ownFolder]) mkdirSync(each, { recursive: true })
  const work = createSharedWork({
    conversations: device,
    projects,
    publications,
    trees: createTreesOnDisk(DEVICE_PROGRAM),
    folder: path.join(root, 'open'),
    ownFolder,
  })
  // Parts from the caller replace the two given here. Without documents, reading them is answered
  // with an error, and without neighbours, activity can be asked for this project only.
  const home = createHome({
    project,
    ledger: device,
    store,
    members: { find: (principalId) => members.get(principalId) },
    parts: { files: createWorkspaceTransfers(projects, publications), runs: work, ...parts },
    // Thrown on, so that an unexpected error isn't swallowed.
    onUnexpected(error) {
      throw error
    },
  })
  return {
    folder,
    home,
    store,
    work,
    workspaceId: SAMPLE_SCOPE.workspaceId.value,
    binding,
    members,
    // A version holds just the texts given here. Nothing is carried over from the one before, so a
    // file that is left out is missing from the new tree.
    async addFiles(texts) {
      // Asked before anything is added, as the new version would itself become the head.
      const isFirst = !store.head()
      const nodes = new Map<string, MessageInitShape<typeof WorkspaceTreeEntrySchema>['node']>()
      for (const [name, text] of Object.entries(texts)) {
        const folders = name.split('/').slice(0, -1)
        // Each folder on the way gets an entry: `a/b/c.txt` yields `a` and `a/b`. The map keeps
        // folders shared by several files single.
        for (const at of folders.keys()) nodes.set(folders.slice(0, at + 1).join('/'), { case: 'directory', value: {} })
        const contentDigest = { value: await store.contents.add(Buffer.from(text)) }
        // The length counts bytes, not characters: `é` is one character but two bytes in UTF-8.
        nodes.set(name, { case: 'file', value: { contentDigest, byteLength: BigInt(Buffer.byteLength(text)) } })
        if (!isFirst) continue
        mkdirSync(path.join(folder, ...folders), { recursive: true })
        writeFileSync(path.join(folder, name), text)
      }
      // Sorted by plain string comparison, so the tree doesn't depend on the order of the texts or
      // on a locale, and a folder comes before what it holds.
      const tree = [...nodes]
        .sort(([one], [other]) => (one < other ? -1 : 1))
        .map(([relativePath, node]) =>
          codec.encodeWorkspaceTreeEntry(create(WorkspaceTreeEntrySchema, { relativePath, node })),
        )
      const digest = await store.contents.add(codec.joinWorkspaceTree(tree))
      // Revisions start at 1 and go up by one. The tree is stored first, because the version names
      // it by its digest.
      store.addVersion({ revision: (store.head()?.revision ?? 0) + 1, tree: digest, source: 0, principal: OWNER })
    },
    begin: () => void projects.change(project.id, { phase: HostedSharingPhase.ACTIVE }),
  }
}
