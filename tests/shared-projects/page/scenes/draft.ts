import { defineAsyncComponent, defineComponent, h } from 'vue'
import { SharedProjectViewState } from '../../../../renderer/features/shared-projects/connection/shared-project-view-state.ts'
import { sourceOf } from '../../../../renderer/features/shared-projects/hosted/workspace.fixture.ts'
import SharedProjectWorkspace from '../../../../renderer/features/shared-projects/workspace/SharedProjectWorkspace.vue'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { MEMBERS, STUDIOS } from '../sample-members.ts'
import { SAMPLE_SERVICE, SampleProject } from '../sample-workspace.ts'

const TEXT = '# Open studios at Rope Walk\n\nTwelve studios, two days, fresh coffee in the yard.\n'
const REVIEW = [
  '.draft-panel__question button:enabled',
  '.version-review li:nth-child(2) button',
  '.text-comparison .cm-content',
]

/** A member's draft of the project's files. */
export default {
  states: ['changed', 'review', 'reader'],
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
    return defineAsyncComponent(async () => {
      if (state !== 'reader') await edit(port, viewState)
      if (state === 'review') project.home.publishFiles({ 'Programme.md': '# Open studios at Rope Walk\n\nCome in!\n' })
      return defineComponent(() => () => h(SharedProjectWorkspace, props))
    })
  },
  presses: (state) => (state === 'review' ? REVIEW : ['[title="Programme.md"]']),
} satisfies Scene

async function edit({ files }: ReturnType<SampleProject['connect']>, viewState: SharedProjectViewState): Promise<void> {
  const read = await files.openSnapshot(await files.head())
  const draft = files.draft(read.snapshot, await files.manifest(read))
  await draft.put([{ path: 'Programme.md', source: sourceOf(TEXT) }])
  draft.remove('Print/Programme A5.txt')
  draft.directory('Texts')
  viewState.retainFiles({ draft })
}
