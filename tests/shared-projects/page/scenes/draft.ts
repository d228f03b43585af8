/*
 * Shows a project workspace on its files tab with a draft already in progress. The draft is
 * written through the same port that the workspace receives and is handed over in the shared view
 * state, so this work has to finish before the component is returned. The reader state skips it
 * and swaps in the membership of the fourth sample member.
 */
import { defineAsyncComponent, defineComponent, h } from 'vue'
import { SharedProjectViewState } from '../../../../renderer/features/shared-projects/connection/shared-project-view-state.ts'
import { sourceOf } from '../../../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'
import ProjectActionsMenu from '../../../../renderer/features/shared-projects/ProjectActionsMenu.vue'
import SharedProjectWorkspace from '../../../../renderer/features/shared-projects/workspace/SharedProjectWorkspace.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { MEMBERS, STUDIOS } from '../sample-members.ts'
import { SAMPLE_SERVICE, SampleProject } from '../sample-workspace.ts'

const TEXT = '# Open studios at Rope Walk\n\nTwelve studios, two days, fresh coffee in the yard.\n'
const ADD = '.draft-panel > header [aria-haspopup="menu"]:enabled'
/**
 * States without an entry here, changed and reader, fall back to pressing Programme.md.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  review: [
    '.draft-panel__question button:enabled',
    '.version-review li:nth-child(2) button',
    '.text-comparison .cm-content',
  ],
  adding: [ADD, '[role="menu"]'],
  naming: [ADD, '[role="menuitem"]', '[role="dialog"] input'],
  discarding: ['.draft-panel > header .quillstead-button--secondary:enabled', '.quillstead-confirm-dialog'],
}

/** A member's draft of the project's files. */
export default {
  states: ['changed', 'review', 'reader', 'adding', 'naming', 'discarding'],
  open(state) {
    const project = new SampleProject()
    const port = project.connect()
    const viewState = new SharedProjectViewState()
    viewState.selectTab('files')
    const props = {
      viewState,
      port,
      name: STUDIOS.name,
      metadata: SAMPLE_SERVICE,
      project: state === 'reader' ? { ...STUDIOS, membership: MEMBERS[3]!.membership } : STUDIOS,
      openJournal: project.openJournal,
    }
    const actions = () => h(ProjectActionsMenu, { hasProject: true, canLend: true })
    // An async component lets the edits be awaited before the workspace is first rendered.
    return defineAsyncComponent(async () => {
      if (state !== 'reader') await edit(port, viewState)
      // Publishing comes after the edit, so the draft still rests on the earlier snapshot while
      // the project has a different Programme.md. The other way round, the draft would start from
      // the published text and there would be nothing to compare.
      if (state === 'review') project.home.publishFiles({ 'Programme.md': '# Open studios at Rope Walk\n\nCome in!\n' })
      return defineComponent(() => () => h(SharedProjectWorkspace, props, { actions }))
    })
  },
  presses: (state) => PRESSES[state] ?? ['[title="Programme.md"]'],
} satisfies Scene

/**
 * Leaves one written file, one removed file and one new directory in the draft, based on the head
 * at the time of the call.
 */
async function edit({ files }: ReturnType<SampleProject['connect']>, viewState: SharedProjectViewState): Promise<void> {
  const read = await files.openSnapshot(await files.head())
  const draft = files.draft(read.snapshot, await files.manifest(read))
  await draft.put([{ path: 'Programme.md', source: sourceOf(TEXT) }])
  draft.remove('Print/Programme A5.txt')
  draft.directory('Texts')
  viewState.retainFiles({ draft })
}
