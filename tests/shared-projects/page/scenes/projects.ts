/*
 * Shows the page of all projects, or a single project in place of the list for the states in
 * ALONE. Failures come from three places: play() answers for the service, acquire for the
 * connection, and a port that has already stopped for a connection that is lost. Counters in open
 * and play() let a first call succeed and later ones differ, which is how a project is opened and
 * then lost. They start afresh each time a scene is opened.
 */
import { defineComponent, h } from 'vue'
import {
  type CollaborationServiceClient,
  CollaborationServiceError,
  type ProjectDirectoryEntry,
} from '../../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import { sampleDrafts } from '../../../../renderer/features/shared-projects/drafts/project-drafts.fixture.ts'
import { connectionError } from '../../../../renderer/features/shared-projects/hosted/connection-error.ts'
import { projectEntry } from '../../../../renderer/features/shared-projects/project-entry.fixture.ts'
import SharedProjectsPage from '../../../../renderer/features/shared-projects/SharedProjectsPage.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { MEMBERS, OWNER } from '../sample-members.ts'
import { SAMPLE_SERVICE, SampleProject } from '../sample-workspace.ts'

type Sample = [name: string, role: ProjectDirectoryEntry['membership']['role'], status: ProjectDirectoryEntry['status']]
/**
 * Positions matter: the first project is the one opened alone, and the fourth, still preparing,
 * stands for not-ready.
 */
const PROJECTS = (
  [
    ['Open studios at Rope Walk', 'owner', 'active'],
    ['Seed packets', 'collaborator', 'active'],
    ['Art Walk map', 'collaborator', 'active'],
    ['A book about the tides', 'owner', 'preparing'],
    ['Harbour posters', 'viewer', 'paused'],
    ['Exhibition catalogue 2025', 'viewer', 'revoked'],
  ] satisfies Sample[]
).map(([name, role, status], index) => {
  const entry = projectEntry(index + 1)
  // The fixture's membership is rewritten to the owner's principal id, the same value the page
  // gets as accountId, so every role here is the signed-in person's own.
  return { ...entry, name, status, membership: { ...entry.membership, principalId: OWNER.principalId, role } }
})
const FOLDERS = ['Harbour Street', 'Studio'].map((name, index) => ({
  ref: { kind: 'local', tenantId: 'mara', workspaceId: String(index), deviceId: 'desk' } as const,
  name,
  selectionId: name,
  folder: { name, runtimeScopeId: String(index) },
}))
const LEFT = [{ accountId: '', projectId: 'tides', name: 'Tide tables', ownerName: 'Olga Petrov' }]
/**
 * States in which the port has stopped from the start. They are spread into ALONE, so they also
 * show one project without the list.
 */
const LOST = ['reconnecting', 'paused', 'ended']
const ALONE = [...LOST, 'not-ready', 'over', 'joined']

/** All projects, and what stands in place of one that can't be shown. */
export default {
  states: ['usual', 'failed', 'own', 'empty', 'unavailable', 'signed-out', ...ALONE],
  open(state) {
    const [project] = PROJECTS
    const port = new SampleProject().connect()
    // An own property hides whatever the port defines as stopped. The promise is already resolved,
    // so anything waiting on it goes on at once.
    if (LOST.includes(state)) Object.defineProperty(port, 'stopped', { value: Promise.resolve() })
    let connections = 0
    const props = {
      workspaceOnly: ALONE.includes(state),
      projectId: ALONE.includes(state) ? project!.id : undefined,
      surface: 'desktop',
      loginIdentity: 'mara@lindqvist.example',
      accountId: OWNER.principalId,
      drafts: sampleDrafts(undefined, state === 'usual' ? LEFT : []),
      metadata: play(state),
      initialTab: state === 'own' ? undefined : 'shared',
      prepareConnection: async () => {},
      async acquire() {
        if (state === 'failed') throw connectionError('unavailable')
        // The first call finds the counter at 0 and gets the port. The second finds 1 and gets a
        // promise that never settles, which holds the page in the middle of reconnecting.
        return connections++ === 0 ? { port, release() {} } : new Promise<never>(() => {})
      },
      personalDirectory: {
        kind: 'local',
        list: async () => ({ items: FOLDERS, nextAfter: null }),
        open: async () => {},
      },
    } as const
    return defineComponent(() => () => h(SharedProjectsPage, props))
  },
  // Goes from the narrow case to the wide one. Since reconnecting is also in LOST, and all of LOST
  // is in ALONE, testing a wider group earlier would give the wrong selector.
  presses(state) {
    if (state === 'joined') return ['.project-head .member-mark']
    if (state === 'failed') return ['section + section .project-card__open:enabled', '.project-card [role="alert"]']
    // That a connection is being mended is told after a moment.
    if (state === 'reconnecting') return ['.project-head .quillstead-state-mark--running']
    if (LOST.includes(state)) return ['.projects-page__actions']
    // What remains of ALONE here is not-ready and over; the rest are states with the list, which
    // share the page heading.
    return [ALONE.includes(state) ? '.projects-page__state' : '.projects h1']
  },
} satisfies Scene

/**
 * Object.create keeps SAMPLE_SERVICE as the prototype, so calls not replaced here fall through to
 * it and the shared sample itself is not changed.
 */
function play(state: string): CollaborationServiceClient {
  // Counted only in paused and ended, as the state is tested first. Read one sees 0 and succeeds;
  // read two sees 1 and throws.
  let reads = 0
  // In joined the first read returns one member and the next returns them all, so the others seem
  // to have arrived in between.
  let memberReads = 0
  return Object.assign(Object.create(SAMPLE_SERVICE) as CollaborationServiceClient, {
    async projects() {
      if (state === 'unavailable') throw new CollaborationServiceError('unavailable')
      if (state === 'signed-out') throw new CollaborationServiceError('loginOver', { status: 401 })
      return { items: state === 'empty' ? [] : PROJECTS }
    },
    /** All but the owner have joined since the project was opened. */
    members: async () => ({ items: state === 'joined' && memberReads++ === 0 ? MEMBERS.slice(0, 1) : [...MEMBERS] }),
    async project() {
      // Fails on the very first read, unlike paused, so the project never opens.
      if (state === 'over') throw new CollaborationServiceError('loginOver', { status: 401 })
      if (state === 'paused' && reads++ > 0) throw new CollaborationServiceError('loginOver', { status: 401 })
      // A 404 marks the project as gone for good, where the 401 of paused only says that the
      // sign-in is over.
      if (state === 'ended' && reads++ > 0) throw new CollaborationServiceError('ended', { status: 404 })
      return state === 'not-ready' ? PROJECTS[3]! : PROJECTS[0]!
    },
  })
}
