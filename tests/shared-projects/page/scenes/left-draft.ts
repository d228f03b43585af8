/*
 * Shows what a member left unsent in a project that can't be reached: changed files and a message.
 * Both are stored before the pause view is returned, the files in the view state and the message
 * in the app-wide draft store, because the view gets no more than the keys to the message. The
 * over state leaves less behind and gives no absence text.
 */
import { defineAsyncComponent, defineComponent, h } from 'vue'
import { appDrafts } from '../../../../renderer/conversation/workbench/state/drafts.ts'
import { draftKeyOf } from '../../../../renderer/conversation/workbench/state/draft-store.ts'
import ProjectPause from '../../../../renderer/features/shared-projects/connection/ProjectPause.vue'
import { SharedProjectViewState } from '../../../../renderer/features/shared-projects/connection/shared-project-view-state.ts'
import { sourceOf } from '../../../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'
import { type MessageKey, translate } from '../../../../renderer/shell/text/translate.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { STUDIOS } from '../sample-members.ts'
import { SampleProject } from '../sample-workspace.ts'

const TEXTS: Readonly<Record<string, string>> = {
  'Programme.md': '# Open studios at Rope Walk\n\nTwelve studios, two days, fresh coffee in the yard.\n',
  'Texts/Welcome.md': 'Come in, the door is open.\n',
}
/**
 * Needs an entry for every state, since open looks the explanation up without a fallback.
 */
const EXPLANATIONS: Readonly<Record<string, MessageKey>> = {
  away: 'sharedProject.reconnectionPaused',
  reconnecting: 'sharedProject.reconnecting',
  over: 'sharedProject.serviceEnded',
}
/**
 * Without an offset the time is read as local, so the clock shows 14:32 in whatever zone this
 * runs.
 */
const AT = new Date('2026-04-02T14:32').getTime()

/** What a member has left in a project that is out of reach for a while, or for good. */
export default {
  states: ['away', 'reconnecting', 'over'],
  open: (state) =>
    defineAsyncComponent(async () => {
      const { files } = new SampleProject().connect()
      const read = await files.openSnapshot(await files.head())
      const draft = files.draft(read.snapshot, await files.manifest(read))
      const isOver = state === 'over'
      // An end of undefined keeps both texts, while over keeps only the first, Programme.md.
      const written = Object.entries(TEXTS).slice(0, isOver ? 1 : undefined)
      await draft.put(written.map(([path, text]) => ({ path, source: sourceOf(text) })))
      const viewState = new SharedProjectViewState()
      // Takes its paths from the same list as the draft, so each written file has a time of
      // change.
      viewState.changedAt = new Map(written.map(([path]) => [path, AT]))
      viewState.retainFiles({ draft })
      viewState.keptAt.value = AT
      // The draft store is shared by the whole app. A member id for each state, such as
      // member-away, keeps the message of one state from turning up in another.
      const memberId = `member-${state}`
      const message = { text: isOver ? '' : 'Which studios need a sign?', attachments: [] }
      // The key joins the member with the project's rooms path, and the view must get the same
      // memberId and project id to find the message.
      appDrafts().store.save(draftKeyOf(memberId, `${STUDIOS.id}/rooms`), message)
      const props = {
        viewState,
        memberId,
        projectId: STUDIOS.id,
        name: STUDIOS.name,
        absence: isOver ? undefined : translate('sharedProject.ownerAway', { name: 'Olga Petrov' }),
        explanation: translate(EXPLANATIONS[state]!),
        isReconnecting: state === 'reconnecting',
        backLabel: translate('sharedProject.backHome'),
      }
      const style = 'display: flex; height: 100%'
      return defineComponent(() => () => h('div', { style }, h(ProjectPause, props)))
    }),
  presses: () => ['.left-draft .cm-content'],
} satisfies Scene
