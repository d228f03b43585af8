/*
 * Sets up the case showcase on a page of its own, with sample cases in place of the service.
 * Theme, language and texts come first, then the played service, then the router, and the
 * application is mounted last, on the route that was asked for.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import caseRoutes from '../../../renderer/features/case-showcase/routes.ts'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import CasesInUse from './CasesInUse.vue'
import LandingInUse from './LandingInUse.vue'
import { playCases } from './sample-cases.ts'

// Begins with the landing, from which a case opens; ?at=/cases/scans opens it at once. ?state=empty, failing or loading
// shows how that looks, ?theme=night another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
// A missing or unknown theme falls back to `paper`.
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

// Replaces `fetch`, so it has to run before a view asks for cases. Only exactly `zh` gives Chinese
// samples.
playCases(query.get('state') ?? '', query.get('lang') === 'zh')
/**
 * Routes are kept in memory, so moving about leaves the page's address and its query alone.
 */
const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    { path: '/workbench/new', component: LandingInUse },
    ...caseRoutes.map((route) => ({ ...route, path: `/${route.path}` })),
  ],
})
await router.push(query.get('at') ?? '/workbench/new')
createApp(CasesInUse).use(createPinia()).use(router).mount('#app')
