import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { createTaskHubRoutes } from '../../../renderer/features/task-hub/routes.ts'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import FoundTasks from './FoundTasks.vue'
import { playService } from './sample-service.ts'
import TaskHubInUse from './TaskHubInUse.vue'

// ?at=/tasks/ferry opens that address, ?at=/found/proposal what the agent shows in a conversation, ?state=closed, failing, empty or many shows how that looks, ?theme=night
// another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

playService(query.get('state') ?? '')
const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    ...createTaskHubRoutes().map((route) => ({ ...route, path: `/${route.path}` })),
    { path: '/found/:kind', component: FoundTasks },
  ],
})
const application = createApp(TaskHubInUse).use(createPinia()).use(router)
const user = { id: 'mara', email: 'mara@lindqvist.example', full_name: 'Mara Lindqvist', username: 'mara' }
useAuthStore().setAuth('token', { ...user, has_password: true }, 'refresh', 'session')
await router.push(query.get('at') ?? '/tasks?keyword=illustration&language=en')
application.mount('#app')
