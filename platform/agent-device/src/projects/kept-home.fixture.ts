/*
 * Puts together a working home for one sample project, with its files and runs parts, below a
 * given root folder. The project is looked up in the device's store first and begun only if it is
 * missing, so the same store can be opened again. Its binding is then written, and the project
 * store, publications, shared work and home are built on top of one another in that order. The
 * member map that is handed out is the one the home asks, which lets callers change rights while
 * it runs.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { create, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { PRINCIPAL, TENANT } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import type { Conversations } from '../conversations.ts'
import type { Home, HomeOptions } from './contract.ts'
import { createHome } from './home.ts'
import type { ProjectMember } from './project-store.ts'
import { createPublications } from './publications.ts'
import { createSharedProjects } from './shared-projects.ts'
import { createSharedWork, type SharedWork } from './shared-runs.ts'
import { createTreesOnDisk } from './tree-on-disk.ts'
import { createWorkspaceTransfers } from './workspace-transfer.ts'

export const OWNER = PRINCIPAL
export const MEMBER = '00000000-0000-4000-8000-0000000000be'
export const READER = '00000000-0000-4000-8000-0000000000ca'

/**
 * Full rights, spread into each member. The reader's entry sets two of them to false after the
 * spread, since later properties win.
 */
const RIGHTS = { canRead: true, canEditFiles: true, canStartRun: true }

/** The home of one project, as far as it lies in a folder. */
export interface KeptHome {
  home: Home
  store: HomeOptions['store']
  /** How the agent works for members, once there is one. */
  work: SharedWork
  workspaceId: string
  binding: Uint8Array
  /**
   * Live: an entry that is added, changed or deleted here counts from the home's next lookup.
   */
  members: Map<string, ProjectMember>
  /** From now on the workspace belongs to the members. */
  begin(): void
}

/** One member may do everything, and one may only read. Also for processes without a test around them. */
export function openKeptHome(root: string, device: Conversations, parts?: HomeOptions['parts']): KeptHome {
  // The sample scope with its owner and tenant replaced, so that it agrees with the `tenant` and
  // `principal` of the project row below.
  const scope = { ...SAMPLE_SCOPE, ownerPrincipalId: { value: OWNER }, resourceTenantId: { value: TENANT } }
  const binding = sampleBinding({ scope })
  const projects = createSharedProjects(device.store, path.join(root, 'projects'))
  // On a second opening the row is left as it was, including its phase: a project that `begin` has
  // made active doesn't fall back to private.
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
  // Runs for new and known projects alike, so the row used from here on has the binding.
  const project = projects.change(scope.projectId.value, { binding })
  const store = projects.storeOf(project.id)
  const members = new Map<string, ProjectMember>([
    [OWNER, { principalId: OWNER, name: 'Ada', ...RIGHTS }],
    [MEMBER, { principalId: MEMBER, name: 'Ben', ...RIGHTS }],
    [READER, { principalId: READER, name: '', ...RIGHTS, canEditFiles: false, canStartRun: false }],
  ])
  const publications = createPublications(device.store, projects)
  const ownFolder = path.join(root, 'device')
  // Made synchronously because this function returns the home without a promise; a folder that is
  // already there is no error.
  mkdirSync(ownFolder, { recursive: true })
  const work = createSharedWork({
    conversations: device,
    projects,
    publications,
    trees: createTreesOnDisk(path.join(import.meta.dirname, '../main.ts')),
    folder: path.join(root, 'open'),
    ownFolder,
  })
  // The caller's `parts` are spread last, so a test can replace the files or runs part, or add
  // another, and keep the rest.
  const home = createHome({
    project,
    ledger: device,
    store,
    members: { find: (principalId) => members.get(principalId) },
    parts: { files: createWorkspaceTransfers(projects, publications), runs: work, ...parts },
    onUnexpected(error) {
      // Thrown on, so that an unexpected error shows up instead of being swallowed.
      throw error
    },
  })
  return {
    home,
    store,
    work,
    workspaceId: SAMPLE_SCOPE.workspaceId.value,
    binding,
    members,
    // Only the phase is changed; the new row that `change` answers is dropped.
    begin: () => void projects.change(project.id, { phase: HostedSharingPhase.ACTIVE }),
  }
}
