import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHashHistory } from 'vue-router'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import '../../../renderer/shell/kit/base.css'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { signInSample } from '../../kit-gallery/page/sample-sign-in.ts'
import AllStates from './AllStates.vue'
import { sampleLists } from './samples.ts'
import { playShell } from './scripted-shell.ts'
import SidebarInUse from './SidebarInUse.vue'

// ?theme=night shows another theme, ?lang=zh Chinese, ?list=loading another list of samples.ts, ?still all of
// them, ?bare the list without the column around it, ?rail the column narrow.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const isChinese = query.get('lang') === 'zh'
await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')
installKitTexts()

if (query.has('still')) {
  createApp(AllStates, { query: `theme=${theme}&lang=${query.get('lang')}` }).mount('#app')
} else {
  const lists = sampleLists(isChinese)
  const name = query.get('list') ?? ''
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
  signInSample(isChinese)
  await router.replace(`/workbench/conversations/${idOf(1)}`)
  app.mount('#app')
}
