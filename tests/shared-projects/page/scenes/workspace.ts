/*
 * Draws the workspace of a shared project around a sample project that is arranged by the state's
 * name. The sample is changed first and connected afterwards, and its port goes to the component
 * together with a new view state and fixed sample data. States such as settings or renaming have
 * no branch of their own and differ by their presses alone.
 */
import { defineComponent, h } from 'vue'
import { SharedProjectViewState } from '../../../../renderer/features/shared-projects/connection/shared-project-view-state.ts'
import HostedFileView from '../../../../renderer/features/shared-projects/files/HostedFileView.vue'
import ProjectActionsMenu from '../../../../renderer/features/shared-projects/ProjectActionsMenu.vue'
import SharedProjectWorkspace from '../../../../renderer/features/shared-projects/workspace/SharedProjectWorkspace.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { MEMBERS, STUDIOS } from '../sample-members.ts'
import { CHAT, SAMPLE_SERVICE, SampleProject } from '../sample-workspace.ts'

const QUESTION = {
  kind: 'single_select',
  title: 'Which paper shall the programme be printed on?',
  description: 'The printer has both.\nThe thicker one costs 40 more.',
  options: [
    { value: 'thin', label: '90 g, white' },
    { value: 'thick', label: '160 g, cream', description: 'Doesn’t shine through' },
  ],
}
/**
 * These two names are not listed in the states below, though open knows them. The number goes to
 * the sample project; for other states the lookup gives undefined.
 */
const EARLIER: Readonly<Record<string, number>> = { hundred: 94, thousands: 1994 }
const READY = '.shared-thread article:nth-last-of-type(1)'
/**
 * A list here replaces the default of READY alone, so lists that need the last article name it
 * themselves. Order matters: a menu item can be pressed only once its menu is open.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  usual: [READY, '[data-scope="project"]'],
  contents: [READY, '.shared-contents li button', '.shared-contents__preview .shared-project-document'],
  files: [READY, '[data-mode="files"]', '.hosted-files__rows button'],
  question: ['.dock-frame [type="radio"]'],
  empty: ['.project-thread__empty'],
  unclear: ['.open-commands'],
  settings: [READY, '.project-head [aria-haspopup="menu"]', '[role="menu"]'],
  renaming: [READY, '.project-thread [aria-haspopup="menu"]', '[role="menuitem"]', '[role="dialog"] input'],
  archiving: [
    READY,
    '.project-thread [aria-haspopup="menu"]',
    '[role="menuitem"]:last-of-type',
    '.quillstead-confirm-dialog',
  ],
}

/** A shared project with one of its conversations. */
export default {
  states: [
    'usual',
    'files',
    'question',
    'reader',
    'unclear',
    'failed',
    'contents',
    'empty',
    'settings',
    'renaming',
    'archiving',
  ],
  open(state) {
    const project = new SampleProject(EARLIER[state])
    // Measured, but not looked at.
    if (state in EARLIER)
      window.addEventListener('grow', ({ detail }: CustomEventInit<string>) => project.grow(detail!))
    const { conversations } = project
    if (state === 'question') {
      // The question is stored as a content first, because the interaction carries just the
      // reference to it.
      const prompt_ref = conversations.content(JSON.stringify(QUESTION), 'application/json')
      project.show({ pending_interactions: [{ interaction_id: CHAT, run_id: CHAT, kind: 'selection', prompt_ref }] })
    }
    if (state === 'unclear') project.loseAnswer()
    if (state === 'empty') project.rows = []
    if (state === 'failed') {
      const source = { retry_source_message_id: CHAT, attempt_number: 1 }
      // The run is listed while active_runs is emptied, so that the failed one does not count as
      // still going.
      project.show({ runs: [{ run_id: CHAT, activity_id: CHAT, status: 'failed', ...source }], active_runs: [] })
    }
    if (state === 'contents') {
      const current_content_ref = conversations.content('# Welcome\n\nCome in where a lamp is lit.', 'text/markdown')
      const artifact = { artifact_id: CHAT, kind: 'note', current_version: '3', title: 'Welcome' }
      project.show({ artifacts: [{ ...artifact, current_content_ref, current_dependency_refs: [] }] })
    }
    const viewState = new SharedProjectViewState()
    // Without rows there is no conversation to select.
    if (state !== 'empty') viewState.selectConversation(CHAT)
    // The reader state takes over the membership of the fourth sample member and leaves the rest
    // of the project as it is.
    const props = {
      viewState,
      port: project.connect(),
      name: STUDIOS.name,
      metadata: SAMPLE_SERVICE,
      project: state === 'reader' ? { ...STUDIOS, membership: MEMBERS[3]!.membership } : STUDIOS,
      surface: 'desktop',
      openJournal: project.openJournal,
    } as const
    const actions = () => h(ProjectActionsMenu, { hasProject: true, canLend: true })
    // editProject is handed on twice: within the given props, and as the listener for the view's
    // own event.
    const files = (given: InstanceType<typeof HostedFileView>['$props'] & { editProject: () => void }) =>
      h(HostedFileView, { ...given, onEditProject: given.editProject })
    // The contents state goes without the files slot; the others fill both.
    return defineComponent(
      () => () => h(SharedProjectWorkspace, props, state === 'contents' ? { actions } : { actions, files }),
    )
  },
  presses: (state) => PRESSES[state] ?? [READY],
} satisfies Scene
