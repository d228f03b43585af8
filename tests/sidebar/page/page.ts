/*
 * Turns the parameters of the address into an application that shows the sidebar. With "still" it
 * returns the overview of states at once, without a shell of its own. Otherwise it puts a scripted
 * shell in place before the application is created, then signs in and opens a conversation before
 * handing the application back.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHashHistory } from 'vue-router'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { signInSample } from '../../kit-gallery/page/sample-sign-in.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import AllStates from './AllStates.vue'
import { sampleLists } from './samples.ts'
import { playShell } from './scripted-shell.ts'
import SidebarInUse from './SidebarInUse.vue'

// ?theme=night shows another theme, ?lang=zh Chinese, ?list=loading another list of samples.ts, ?still all of
// them, ?bare the list without the column around it, ?rail the column narrow.
await showByAddress(async (query) => {
  const isChinese = query.get('lang') === 'zh'
  installKitTexts()
  if (query.has('still')) {
    return createApp(AllStates, { query: `theme=${query.get('theme')}&lang=${query.get('lang')}` })
  }

  const lists = sampleLists(isChinese)
  const name = query.get('list') ?? ''
  // A missing or unknown name falls back to "drawn". The shell goes on the window so that a test
  // can change conversations from outside.
  Object.assign(window, { shell: playShell(lists[name] ?? lists.drawn!) })
  clientFeedback.configure(true, desktopFeedbackHost)
  const router = createRouter({
    history: createWebHashHistory(),
    routes: [
      { path: '/workbench/conversations/:conversationId', component: {} },
      { path: '/:path(.*)*', component: {} },
    ],
  })
  const app = createApp(SidebarInUse, { isWhole: !query.has('bare'), isRail: query.has('rail') })
    .use(createPinia())
    .use(router)
  // Installing Pinia above has made it the active one, so stores work outside components from here
  // on.
  signInSample(isChinese)
  // The first conversation of the list is the open one.
  await router.replace(`/workbench/conversations/${idOf(1)}`)
  return app
})
