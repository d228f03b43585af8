/*
 * Wires the parts of shared projects together and gives the rest of the program one object to work
 * with. The parts need each other in a circle, so several get callbacks that look up a later
 * constant only when they run. Two things are shared: `user`, which `begin` replaces, and
 * `tidied`, the promise that most calls wait for. Changes flow back through the callbacks: a
 * connected relay resumes sharings, and a changed sharing makes the resident and the clients look
 * again.
 */
import { HostedResidentState } from '@quillstead/agent-protocol/local_hosted_client'
import type { Conversations } from '../conversations.ts'
import { errorTrace } from '../error-trace.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { RunPlaces } from '../loop/run-places.ts'
import type { DeviceBootstrap, DeviceLog } from '../surroundings.ts'
import type { ToolSource } from '../tool-contract/tool.ts'
import type { Workplaces } from '../tool-contract/workplaces.ts'
import { createSharedWork } from './agent/shared-runs.ts'
import type { HomeOptions, Lane, LanePurpose } from './contract.ts'
import { createHomes } from './home/homes.ts'
import { createLenders } from './lending/lenders.ts'
import { createLentTools } from './lending/lent-tools.ts'
import { createHostedClients } from './member/client.ts'
import { createLocalCapabilities, type LocalCapabilityDependencies } from './member/local-capabilities.ts'
import { createProjectServices } from './relay/project-services.ts'
import { createRelayConnection } from './relay/relay-connection.ts'
import { createResident } from './relay/resident.ts'
import { createSharedProjects, projectFolders } from './shared-projects.ts'
import { createArchive } from './sharing/archive.ts'
import { createSharing } from './sharing/sharing.ts'
import { createTreesOnDisk } from './tree-on-disk.ts'
import { removeLeftUploads } from './versions/left-uploads.ts'
import { createPublications } from './versions/publications.ts'
import { createWorkspaceTransfers } from './versions/workspace-transfer.ts'

/** All that shared projects are on this device: those of its user, and the way to others. */
export interface Projects {
  handlers: DeviceHandlers
  begin(bootstrap: Pick<DeviceBootstrap, 'actor'>): void
  /** Where the agent works for members. */
  places: RunPlaces
  /** What it has there besides the usual. */
  tools: ToolSource
  /** Whether a member is connected. */
  isBusy(): boolean
  close(): void
}

export interface ProjectsDependencies
  extends Required<Pick<HomeOptions, 'documents'>>, Pick<LocalCapabilityDependencies, 'pick'> {
  program: string
  deviceId: string
  ownFolder: string
  conversations: Conversations
  workplaces: Workplaces
  log: DeviceLog
}

export function createProjects(dependencies: ProjectsDependencies): Projects {
  const { program, deviceId, ownFolder, conversations, workplaces, documents, pick, log } = dependencies
  // For work that nobody awaits: its failure ends up in the log instead of as an unhandled
  // rejection.
  const report = (error: unknown): void => log.warn('shared_project_failed', errorTrace(error))
  // Replaced by `begin`. The functions below read the variable when they are called and so see the
  // current user, though they are made before anyone is known.
  let user: DeviceBootstrap['actor'] = { tenantId: '', principalId: '', principalKind: 'USER' }

  const projects = createSharedProjects(conversations.store, projectFolders(ownFolder).kept)
  /** What a killed process has left is removed before anything new is written there. */
  const tidied = projects
    .tidy()
    .then(() => Promise.all([local.tidy(), work.tidy()]))
    .then(() => removeLeftUploads(conversations.store, projects))
    .catch(report)
  const publications = createPublications(conversations.store, projects)
  const trees = createTreesOnDisk(program)
  const folder = projectFolders(ownFolder).open
  // `tidied` above already names `work` and `local`. That holds because its callbacks run only
  // after this synchronous function has returned, when both constants are set. The final `catch`
  // there makes `tidied` resolve even when tidying fails, so a failure delays calls but doesn't
  // block them.
  const work = createSharedWork({ conversations, projects, publications, trees, folder, ownFolder })
  const parts = { files: createWorkspaceTransfers(projects, publications), runs: work }
  const lenders = createLenders()
  const homes = createHomes({ conversations, projects, lenders, parts, documents, onUnexpected: report })
  // `goOn` can be passed here because function declarations are hoisted, but it reads `sharing`,
  // which is set further below. A CONNECTED state reported before then would throw.
  const relay = createRelayConnection(
    { ...homes, onStateChange: goOn },
    createProjectServices(conversations.store),
    log,
  )
  const resident = createResident({ store: conversations.store, projects, relay })
  const local = createLocalCapabilities({
    store: conversations.store,
    deviceId,
    ownFolder,
    folders: projectFolders(ownFolder),
    trees,
    pick,
    openLane,
    // An arrow function and not `clients.look` itself: `clients` is made next, and needs `local`
    // for that.
    onChange: () => clients.look(),
    onFailed: report,
  })
  const clients = createHostedClients({ homes, projects, relay, capabilities: local.all })
  const sharing = createSharing({
    deviceId,
    conversations,
    projects,
    trees,
    workplaces,
    homes,
    relay,
    archive: createArchive(conversations, projects),
    // Handed over as a function, so that the sharing sees a change of user.
    user: () => user,
    onChange() {
      resident.look()
      clients.look()
      void work.tidy().catch(report)
    },
    onUnobserved: report,
  })

  async function openLane(projectId: string, purpose: LanePurpose): Promise<Lane> {
    // A project that isn't known here gives undefined, matches no user and so goes by the relay,
    // like one that belongs to somebody else.
    if (projects.find(projectId)?.principal === user.principalId) {
      return homes.open(projectId, purpose, user.principalId)
    }
    // Taken before the lane is asked for and held as long as the lane is open. The returned lane
    // lets go in its `close`; when opening fails there is no such lane, so the `catch` has to do
    // it.
    const letGo = relay.hold()
    try {
      const lane = await relay.open(projectId, purpose)
      return {
        ...lane,
        // Stands after the spread to replace the lane's own `close`, which it still calls first.
        close() {
          lane.close()
          letGo()
        },
      }
    } catch (error) {
      letGo()
      throw error
    }
  }

  function goOn(state: HostedResidentState): void {
    if (state === HostedResidentState.CONNECTED) sharing.resume()
  }

  /** Streams only tell what there is. */
  function onceTidied<Handlers extends object>(handlers: Handlers): Handlers {
    // Wrapped handlers return a promise, whatever they returned before. A handler whose result is
    // read as a stream can't go through here, as its caller would get a promise in place of the
    // stream.
    const waiting = Object.entries(handlers as Record<string, (...args: unknown[]) => unknown>).map(
      ([name, handler]) => [name, (...args: unknown[]) => tidied.then(() => handler(...args))],
    )
    return Object.fromEntries(waiting) as Handlers
  }

  // Taken out for that reason: it returns a stream, and is passed on unwrapped.
  const { hostedProjectOpen, ...clientCalls } = clients.handlers
  return {
    handlers: {
      hostedProjectOpen,
      ...onceTidied({ ...resident.handlers, ...clientCalls, ...sharing.handlers, ...local.handlers }),
    },
    // The same person signing in again keeps their lanes to homes; another one closes them all.
    // The resident and the local capabilities begin only after tidying and read `user` then, so if
    // two calls come before that, both begin with the later user.
    begin({ actor }) {
      if (actor.principalId !== user.principalId) homes.closeAll()
      user = actor
      clients.begin(actor.principalId)
      void tidied.then(() => {
        resident.begin(user.principalId)
        local.begin(user.principalId)
      })
    },
    places: { ...work.places, enter: (sheet, signal) => tidied.then(() => work.places.enter(sheet, signal)) },
    tools: createLentTools({ lenders, projects, texts: documents.texts }),
    isBusy: homes.hasVisitors,
    close() {
      local.begin('')
      relay.close()
      homes.closeAll()
    },
  }
}
