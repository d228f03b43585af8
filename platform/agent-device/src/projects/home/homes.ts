/*
 * Keeps at most one home per project in memory and builds it when a lane or a neighbouring project
 * first needs it. Each opened lane is registered with its principal, and that register drives the
 * lane limit, the question about visitors and the closing of lanes. A new member list goes to the
 * store first and then to the running home, which loses the lanes of whoever may no longer read.
 */
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { LENDING } from '../../../wire/relay-messages.ts'
import type { Conversations } from '../../conversations.ts'
import { type Home, type HomeOptions, HomeRefusal, type Lane, type LanePurpose, REFUSAL } from '../contract.ts'
import type { Lenders } from '../lending/lenders.ts'
import type { ProjectMember } from '../project-store.ts'
import type { RelayedHomes } from '../relay/relay-connection.ts'
import type { SharedProjects } from '../shared-projects.ts'
import { createHome } from './home.ts'

/** All homes on this device. Each is there from the first lane on, until its sharing ends. */
export interface Homes extends RelayedHomes {
  /** Nobody reaches the project any more. */
  close(projectId: string): void
  closeAll(): void
  /** Whether anybody but the owner is connected. */
  hasVisitors(): boolean
}

export interface HomesDependencies extends Pick<HomeOptions, 'parts' | 'documents' | 'onUnexpected'> {
  conversations: Conversations
  projects: SharedProjects
  lenders: Lenders
}

/** Of one member in one project. Their applications have three each, and a few more for copies and what they lend. */
const MAX_LANES = 32

interface OpenHome extends Home {
  owner: string
  /**
   * Replaced as a whole when the list changes, so look it up through the home and don't hold on to
   * the map.
   */
  members: Map<string, ProjectMember>
  /** With who uses them. */
  lanes: Map<Lane, string>
}

export function createHomes({ conversations, projects, lenders, ...shared }: HomesDependencies): Homes {
  const homes = new Map<string, OpenHome>()
  const { store } = conversations

  // The phase is looked at only when a home is built. A kept one is returned as it is until
  // `close` drops it.
  function find(projectId: string): OpenHome | undefined {
    const known = homes.get(projectId)
    if (known) return known
    const project = projects.find(projectId)
    if (project?.phase !== HostedSharingPhase.ACTIVE) return undefined
    const projectStore = projects.storeOf(projectId)
    const members = membersOf(project.principal, projectStore.members())
    // The callbacks inside refer to `home` before it is assigned, which works only because
    // `createHome` doesn't call them while it is building.
    const home: OpenHome = {
      ...createHome({
        ...shared,
        parts: { resources: lenders.resources, ...shared.parts },
        project,
        ledger: conversations,
        store: projectStore,
        members: { find: (principalId) => home.members.get(principalId) },
        // Only a project that is being shared counts as a neighbour. Its members are looked up
        // anew on each call, so nobody is found once its home has closed.
        neighbour(otherId) {
          const other = find(otherId) && projects.find(otherId)
          const store = projects.storeOf(otherId)
          return other && { project: other, store, members: { find: (id) => homes.get(otherId)?.members.get(id) } }
        },
      }),
      owner: project.principal,
      members,
      lanes: new Map(),
    }
    homes.set(projectId, home)
    return home
  }

  /** Whoever comes into a project has nothing to catch up on. */
  function markAsSeen(projectId: string, principalId: string): void {
    // A mark that is already there stays, so a member who returns keeps their old one.
    const marks = `INSERT OR IGNORE INTO seen SELECT ?, id, revision FROM conversation
      WHERE id IN (SELECT conversation FROM shared_conversation WHERE project = ?)`
    store.run(marks, principalId, projectId)
  }

  function close(projectId: string): void {
    const home = homes.get(projectId)
    // Gone from the map before its lanes close, so nobody can get a lane in a home that is
    // shutting down.
    homes.delete(projectId)
    for (const lane of home?.lanes.keys() ?? []) lane.close()
  }

  return {
    open(projectId, purpose: LanePurpose, principalId) {
      const home = find(projectId)
      if (!home) throw new HomeRefusal(REFUSAL.notAllowed)
      const mayRead = home.members.get(principalId)?.canRead
      // Other lanes are checked by the visit in `createHome`. Lending goes around it, so the right
      // to read is checked here.
      if (purpose === LENDING && !mayRead) throw new HomeRefusal(REFUSAL.notAllowed)
      // With 32 lanes open, a member's 33rd is refused. The owner is exempt.
      const isFull = [...home.lanes.values()].filter((principal) => principal === principalId).length >= MAX_LANES
      if (isFull && principalId !== home.owner) throw new HomeRefusal(REFUSAL.tooMuch)
      const opened =
        purpose === LENDING ? lenders.open(projects.find(projectId)!, principalId) : home.open(purpose, principalId)
      // The wrapper is what gets registered, so closing it from either side also clears the
      // register. The spread copies own properties only, so lanes must be plain objects.
      const lane: Lane = {
        ...opened,
        close() {
          home.lanes.delete(lane)
          opened.close()
        },
      }
      home.lanes.set(lane, principalId)
      return lane
    },

    setMembers(projectId, list) {
      const project = projects.find(projectId)
      if (!project) return
      const projectStore = projects.storeOf(projectId)
      // Read before the list is overwritten, or everybody would be known. With A stored and A and
      // B in the list, only B gets marks.
      const known = new Set(projectStore.members().map(({ principalId }) => principalId))
      store.transaction(() => {
        projectStore.setMembers(list)
        for (const { principalId } of list) if (!known.has(principalId)) markAsSeen(projectId, principalId)
      })
      const home = homes.get(projectId)
      if (!home) return
      home.members = membersOf(project.principal, list)
      // Losing the right to edit or to start runs closes nothing; later lookups simply find the
      // new rights.
      for (const [lane, principalId] of home.lanes) if (!home.members.get(principalId)?.canRead) lane.close()
    },

    close,
    closeAll: () => [...homes.keys()].forEach(close),
    hasVisitors: () =>
      homes.values().some(({ owner, lanes }) => lanes.values().some((principal) => principal !== owner)),
  }
}

/** The relay tells of the owner too, but they need nobody's leave. */
function membersOf(owner: string, list: readonly ProjectMember[]): Map<string, ProjectMember> {
  const members = new Map(list.map((member) => [member.principalId, member]))
  const name = members.get(owner)?.name ?? ''
  // Set last, so full rights replace whatever the list said of the owner, and only the name is
  // kept.
  return members.set(owner, { principalId: owner, name, canRead: true, canEditFiles: true, canStartRun: true })
}
