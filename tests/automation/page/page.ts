/*
 * Shows the automation page in a plain browser, with the application's own store, texts and themes
 * but a scripted shell in place of the desktop. Theme, language and state come from the query, and
 * the shell and the signed-in user are in place before the application mounts.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import AutomationInUse from './AutomationInUse.vue'
import { playShell } from './scripted-shell.ts'

// ?state=empty, failing or unarchived shows how that looks. ?theme=night shows another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
// An unknown or missing theme name falls back to 'paper'.
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
// The rest of the module waits here, so nothing is drawn before the language is set.
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

playShell(query.get('state') ?? '')
/**
 * The one route matches every path, so the address never leads away from the page.
 */
const router = createRouter({
  history: createWebHistory(),
  routes: [{ path: '/:path(.*)*', component: AutomationInUse }],
})
const application = createApp(AutomationInUse).use(createPinia()).use(router)
const user = { id: 'mara', email: 'mara@lindqvist.example', full_name: 'Mara Lindqvist', username: 'mara' }
// Outside a component the store can be had only once Pinia is installed, which happened two lines
// above.
useAuthStore().setAuth('token', { ...user, has_password: true }, 'refresh', 'session')
application.mount('#app')
