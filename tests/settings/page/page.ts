/*
 * Mounts the settings on a scripted desktop shell, with a sample user signed in and startup
 * services that do nothing. The theme goes from the address into the stored preferences, and from
 * there every later change goes back to the page. The finished application is returned to
 * `showByAddress`, which called for it.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { createAppPreferencesStore } from '../../../renderer/shell/state/app-preferences.ts'
import { provideApplicationServices } from '../../../renderer/shell/state/application-services.ts'
import { configureSettingsNavigation } from '../../../renderer/shell/state/settings-navigation.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import { playShell } from './scripted-shell.ts'
import SettingsInUse from './SettingsInUse.vue'

// ?section=general shows a section as a page, ?settings=general in the dialog, ?panel the reports that stay here,
// ?recovered=conversations what a start says after damage: see damage-samples.ts.
// ?theme=night shows another theme, ?lang=zh Chinese, ?lang=ar Arabic.
await showByAddress((_, theme) => {
  const shellPreferences = createAppPreferencesStore(localStorage)
  // Only the theme is replaced; the other preferences stay as they were loaded.
  shellPreferences.save({ ...shellPreferences.load(), theme: theme.mode.value })
  // Without this, pressing another theme in the settings would be saved but would not reach the
  // page's theme.
  shellPreferences.subscribe((saved) => theme.setPreference(saved.theme))
  installKitTexts()
  clientFeedback.configure(true, desktopFeedbackHost)

  // Comes before the application is made, so that the bridge is on `window` when its code looks
  // for it.
  playShell()
  const router = createRouter({
    history: createWebHistory(),
    routes: [{ path: '/:path(.*)*', component: SettingsInUse }],
  })
  configureSettingsNavigation(router)
  const application = createApp(SettingsInUse).use(createPinia()).use(router)
  const user = { id: 'mara', email: 'mara@lindqvist.example', full_name: 'Mara Lindqvist', username: 'mara' }
  // The store is asked for without naming a Pinia, so it relies on the one installed just above
  // and can't move before it.
  useAuthStore().setAuth('access', { ...user, has_password: true }, 'refresh', '11111111-2222-4333-8444-555555555555')
  const nothing = () => {}
  provideApplicationServices(application, {
    shellPreferences,
    startup: {
      initializeShellSettings: nothing,
      configureFeedback: nothing,
      setupGlobalErrorHandling: nothing,
      initializeUpdater: async () => {},
      reportInitializationFailure: nothing,
    },
  })
  return application
})
