/*
 * Builds a small Vue application from the sign-in routes and a home page, and hands it to
 * showByAddress as a factory. Pinia is installed first, because the auth store that the guard uses
 * needs it. The guard opens the home page once verifyRouteAuthentication has answered
 * 'authenticated', and otherwise leads to /auth.
 */
import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import { createRouter, createWebHistory, RouterView } from 'vue-router'
import { installFailureTexts } from '../../../renderer/shell/feedback/failure-texts.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installHttpAuthentication } from '../../../renderer/shell/session/http-authentication.ts'
import { verifyRouteAuthentication } from '../../../renderer/shell/session/route-access.ts'
import routes from '../../../renderer/shell/sign-in/routes.ts'
import { configureSettingsNavigation } from '../../../renderer/shell/state/settings-navigation.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { appI18n } from '../../../renderer/shell/text/i18n.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import HomePage from './HomePage.vue'

// The screens around the sign-in, without the rest of the application. ?theme=night&lang=zh shows others.
await showByAddress(() => {
  const application = createApp(() => h(RouterView))
    .use(createPinia())
    .use(appI18n)
  installFailureTexts()
  installKitTexts()
  installHttpAuthentication()

  const router = createRouter({
    history: createWebHistory(),
    routes: [{ path: '/', component: HomePage }, ...routes.map((route) => ({ ...route, path: `/${route.path}` }))],
  })
  const auth = useAuthStore()
  router.beforeEach(async ({ path, fullPath }) => {
    // Paths other than / pass without a question, or the redirect to /auth would meet this guard
    // again without end. Whoever is refused at /?after gets redirect=/?after, so the query isn't
    // lost.
    const isOpen = path !== '/' || (await verifyRouteAuthentication(auth)) === 'authenticated'
    return isOpen || { path: '/auth', query: { redirect: fullPath } }
  })
  configureSettingsNavigation(router)
  return application.use(router)
})
