import { defineAsyncComponent, defineComponent, h } from 'vue'
import LeftDraft from '../../../../renderer/features/shared-projects/drafts/LeftDraft.vue'
import { sourceOf } from '../../../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { STUDIOS } from '../sample-members.ts'
import { SampleProject } from '../sample-workspace.ts'

const TEXTS: Readonly<Record<string, string>> = {
  'Programme.md': '# Open studios at Rope Walk\n\nTwelve studios, two days, fresh coffee in the yard.\n',
  'Texts/Welcome.md': 'Come in, the door is open.\n',
}

/** What is left to a member whose project has ended under their draft. */
export default {
  states: ['one', 'several'],
  open: (state) =>
    defineAsyncComponent(async () => {
      const { files } = new SampleProject().connect()
      const read = await files.openSnapshot(await files.head())
      const draft = files.draft(read.snapshot, await files.manifest(read))
      const written = Object.entries(TEXTS).slice(0, state === 'one' ? 1 : undefined)
      await draft.put(written.map(([path, text]) => ({ path, source: sourceOf(text) })))
      const style = 'display: grid; justify-items: center; padding: 48px 32px'
      return defineComponent(
        () => () =>
          h('div', { style }, [
            h('h1', { class: 'quillstead-visually-hidden' }, STUDIOS.name),
            h(LeftDraft, { files: { draft }, name: STUDIOS.name }),
          ]),
      )
    }),
  presses: () => [],
} satisfies Scene
