/*
 * Mounts the hosted project catalogue in a column 214 pixels wide, filled with fixed sample
 * projects. The state name decides the props: only trouble empties the entries and reports an
 * ended sign-in, and only list turns compact off. The selectors from presses follow the same
 * names.
 */
import { defineComponent, h } from 'vue'
import type { ProjectDirectoryEntry } from '../../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import { projectEntry } from '../../../../renderer/features/shared-projects/project-entry.fixture.ts'
import HostedProjectCatalog from '../../../../renderer/features/shared-projects/sidebar/HostedProjectCatalog.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { SAMPLE_SERVICE, SampleProject } from '../sample-workspace.ts'

const NAMES = ['Open studios at Rope Walk', 'Seed packets', 'Harbour posters']
/**
 * Numbers start at 1, and index 2 makes Harbour posters the paused project while the other two are
 * active.
 */
const PROJECTS = NAMES.map((name, index) =>
  projectEntry(index + 1, { name, status: index === 2 ? 'paused' : 'active' }),
)
const COUNTS = { workspace_id: '', pending_projections: '0', latest_unread_outcome: null }
/**
 * Keyed by project id. The third project has no entry, so the catalogue also meets a project
 * without known activity.
 */
const ACTIVITIES = new Map([
  [
    PROJECTS[0]!.id,
    { connection: 'fresh', aggregate: { ...COUNTS, active_executions: '1', action_required: '2', unread: '4' } },
  ],
  [PROJECTS[1]!.id, { connection: 'offline' }],
] as const)

/** Shared projects in the column at the side of the window. */
export default {
  states: ['usual', 'list', 'trouble'],
  open(state) {
    const isInTrouble = state === 'trouble'
    const entries: readonly ProjectDirectoryEntry[] = isInTrouble ? [] : PROJECTS
    const props = {
      entries,
      compact: state !== 'list',
      activities: ACTIVITIES,
      // Each call connects to a new SampleProject, so release has nothing to undo.
      acquire: async () => ({ port: new SampleProject().connect(), release() {} }),
      nextAfter: null,
      loading: false,
      refreshing: false,
      error: isInTrouble ? 'Your sign-in is over.' : '',
      authenticationRequired: isInTrouble,
      metadata: SAMPLE_SERVICE,
      resolve: async (projectId: string) => entries.find(({ id }) => id === projectId)!,
      selectedProjectId: PROJECTS[0]!.id,
    }
    return defineComponent(() => () => [
      h('h1', { class: 'quillstead-visually-hidden' }, 'Quillstead'),
      h('div', { style: 'width: 214px' }, h(HostedProjectCatalog, props)),
    ])
  },
  // The rows pressed in usual need entries; list and trouble settle for the heading.
  presses: (state) =>
    state === 'usual' ? ['.workspace-header__toggle', '.project-conversations__row'] : ['.project-catalog h2'],
} satisfies Scene
