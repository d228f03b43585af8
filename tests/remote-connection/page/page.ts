/*
 * Mounts the remote connections view by itself in a page where device and channel service are only
 * played. The query chooses theme, language and state, and window.show changes the state later
 * without a reload. Both players are installed before the application is mounted, so its first
 * requests already meet them. Once an account or a form is there, the body is marked with
 * data-shown.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import ConnectionsInUse from './ConnectionsInUse.vue'
import { playDevice, playService, shownState } from './play-channels.ts'

// ?state=new shows a user without accounts, see sample-channels.ts for the others, ?scan a code, ?accounts the lower end.
// ?theme=night shows another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

shownState.value = query.get('state') ?? ''
// Tests go from one to the next.
Object.assign(window, { show: (state: string) => void (shownState.value = state) })
playDevice()
playService(query.get('lang') === 'zh')
/**
 * The history is kept in memory, so routing leaves the page's address and its query alone, and
 * every path leads to the same view.
 */
const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/:path(.*)*', component: ConnectionsInUse }],
})
const application = createApp(ConnectionsInUse).use(createPinia()).use(router)
const user = { id: 'mara', email: 'mara@lindqvist.example', full_name: 'Mara Lindqvist', username: 'mara' }
// The store can be used outside a component only because Pinia was installed on the application
// just before.
useAuthStore().setAuth('token', { ...user, has_password: true }, 'refresh', 'session')
await router.push('/')
application.mount('#app')

/**
 * The catalogue arrives some time after mounting, so the page is looked at every 100 ms. A state
 * with neither accounts nor a form is never marked.
 */
const look = setInterval(() => {
  if (!document.querySelector('.channel-account, form')) return
  clearInterval(look)
  if (query.has('scan')) document.querySelector<HTMLElement>('section:has(form) + section button')?.click()
  if (query.has('accounts')) document.querySelector('section:has(form) + section')?.scrollIntoView()
  document.body.dataset.shown = ''
}, 100)
