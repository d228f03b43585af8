/*
 * Reads the activity of several projects over the connection of one of them. The entries are
 * checked as a whole first, then packed into batches that stay within the byte limit, and the
 * batches are asked one after another. Answers are matched to projects by position and then
 * confirmed by scope. A single bad answer fails the whole call, so there are no partial results.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { type ProjectWorkspaceScope, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { type HostedHomeProject, ReadHostedHomeActivitySchema } from '@quillstead/agent-protocol/hosted_product_read'
import { productWorkspaceActivity } from '@quillstead/agent-runtime-product-client/page'
import { MAX_HOME_ACTIVITY_PROJECTS, MAX_HOME_ACTIVITY_REQUEST_BYTES } from '@quillstead/types/shared-project-limits'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import type { ProductRequests } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'

/** Lets the home tell of a project over the connection to another one. */
export interface HomeActivityAccess {
  /**
   * May be missing in the type, but askedProjects refuses an entry without it.
   */
  scope?: ProjectWorkspaceScope
  accessProof: Uint8Array
}

/**
 * The revision is above 0, and the scope is the one asked for, not the copy in the answer.
 */
export interface HomeProjectActivity {
  scope: ProjectWorkspaceScope
  contextRevision: bigint
  summary: WorkspaceActivity
}

interface AskedProject {
  scope: ProjectWorkspaceScope
  accessProof: Uint8Array
  /** The encoded scope, by which projects are compared. */
  key: Uint8Array
}

/**
 * What goes on in several projects of one home, in the order of the entries, and in as few requests as they fit into. The
 * project whose connection asks must be among them: it heads every request.
 */
export async function readHomeActivity(
  requests: ProductRequests,
  own: ProjectWorkspaceScope,
  entries: readonly HomeActivityAccess[],
  signal?: AbortSignal,
): Promise<HomeProjectActivity[]> {
  const asked = askedProjects(entries, own)
  const ownKey = toBinary(ProjectWorkspaceScopeSchema, own)
  // Compares the whole encoded scope, so an entry with the right project id but another workspace
  // does not count as the asking project.
  const carrier = asked.find(({ key }) => sameBytes(key, ownKey))
  ensure(carrier && fits([carrier]))
  // Keyed by the asked object itself. The carrier is answered once per batch, and its last answer
  // stays.
  const activities = new Map<AskedProject, HomeProjectActivity>()
  for (const batch of batchesOf(carrier, asked)) {
    const value = { projects: accessTo(batch) }
    const result = await requests.request({ case: 'homeActivity', value }, { signal })
    // Equal lengths are what makes the lookup by index below sound.
    ensure(result.case === 'homeActivity' && result.value.projects.length === batch.length)
    for (const [index, project] of batch.entries()) {
      activities.set(project, activityOf(project, result.value.projects[index]!))
    }
  }
  // Batches put the carrier first, so the order of the entries is restored here.
  return asked.map((project) => activities.get(project)!)
}

function askedProjects(entries: readonly HomeActivityAccess[], own: ProjectWorkspaceScope): AskedProject[] {
  ensure(entries.length >= 1 && entries.length <= MAX_HOME_ACTIVITY_PROJECTS)
  const projectIds = new Set<string>()
  const workspaceIds = new Set<string>()
  return entries.map(({ scope, accessProof }) => {
    // An empty id is refused like a missing one. Project and workspace ids must each be unique, so
    // two projects can't share a workspace.
    const projectId = scope?.projectId?.value
    const workspaceId = scope?.workspaceId?.value
    ensure(scope && projectId && workspaceId && !projectIds.has(projectId) && !workspaceIds.has(workspaceId))
    projectIds.add(projectId)
    workspaceIds.add(workspaceId)
    // The device id decides whether a project has the same home as the asking one.
    ensure(scope.home?.deviceId && scope.home.deviceId.value === own.home?.deviceId?.value)
    // A proof that is over the limit by itself is refused before anything is encoded.
    ensure(accessProof.length > 0 && accessProof.length <= MAX_HOME_ACTIVITY_REQUEST_BYTES)
    return { scope, accessProof, key: toBinary(ProjectWorkspaceScopeSchema, scope) }
  })
}

/**
 * Fills each batch in order until the next project would not fit. If the carrier C fits with A and
 * with B but not with both, the batches are C, A and then C, B. With no other project, C goes
 * alone. Each batch is put together only once the one before has been answered.
 */
function* batchesOf(carrier: AskedProject, asked: readonly AskedProject[]): Generator<AskedProject[]> {
  let batch = [carrier]
  for (const project of asked) {
    if (project === carrier) continue
    if (!fits([...batch, project])) {
      // A new batch starts with the carrier, so a project that does not fit beside it alone would
      // fit nowhere.
      ensure(fits([carrier, project]))
      yield batch
      batch = [carrier]
    }
    batch.push(project)
  }
  yield batch
}

/**
 * Measures the real encoding of the request, since ids and length prefixes count towards the limit
 * as well as the proofs. A request of exactly the limit fits.
 */
function fits(projects: readonly AskedProject[]): boolean {
  const request = create(ReadHostedHomeActivitySchema, { projects: accessTo(projects) })
  return toBinary(ReadHostedHomeActivitySchema, request).length <= MAX_HOME_ACTIVITY_REQUEST_BYTES
}

/**
 * Leaves out the key, which serves comparison here and is not part of the request.
 */
function accessTo(projects: readonly AskedProject[]) {
  return projects.map(({ scope, accessProof }) => ({ scope, accessProof }))
}

function activityOf({ scope, key }: AskedProject, answered: HostedHomeProject): HomeProjectActivity {
  // A missing activity gives no summary and revision 0, and so fails the check below.
  const { summary, contextRevision = 0n } = answered.activity ?? {}
  ensure(answered.scope && sameBytes(toBinary(ProjectWorkspaceScopeSchema, answered.scope), key))
  ensure(summary && contextRevision > 0n)
  // The workspace id is certain to be there, as askedProjects let no entry through without one.
  return { scope, contextRevision, summary: productWorkspaceActivity(summary, scope.workspaceId!.value) }
}

/**
 * As an assertion it also narrows types, so the code after a check can use the fields without
 * testing them again.
 */
function ensure(condition: unknown): asserts condition {
  if (!condition) throw new SharedProjectError(FAILURE.invalid)
}
