import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import { createRouter, createWebHistory, RouterView } from 'vue-router'
import { resolveLocale } from '../../../renderer/locales/locales.ts'
import { installFailureTexts } from '../../../renderer/shell/feedback/failure-texts.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installHttpAuthentication } from '../../../renderer/shell/session/http-authentication.ts'
import { verifyRouteAuthentication } from '../../../renderer/shell/session/route-access.ts'
import routes from '../../../renderer/shell/sign-in/routes.ts'
import { configureSettingsNavigation } from '../../../renderer/shell/state/settings-navigation.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { appI18n, setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import HomePage from './HomePage.vue'

// The screens around the sign-in, without the rest of the application. ?theme=night&lang=zh shows others.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })

const application = createApp(() => h(RouterView))
  .use(createPinia())
  .use(appI18n)
await setInterfaceLocale(resolveLocale({ urlLocale: query.get('lang') }))
installFailureTexts()
installKitTexts()
installHttpAuthentication()

const router = createRouter({
  history: createWebHistory(),
  routes: [{ path: '/', component: HomePage }, ...routes.map((route) => ({ ...route, path: `/${route.path}` }))],
})
const auth = useAuthStore()
router.beforeEach(async ({ path, fullPath }) => {
  const isOpen = path !== '/' || (await verifyRouteAuthentication(auth)) === 'authenticated'
  return isOpen || { path: '/auth', query: { redirect: fullPath } }
})
configureSettingsNavigation(router)
application.use(router).mount('#app')
