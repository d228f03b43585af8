import { createApp, type App as Application, type Component } from 'vue'
import { requireDesktopBridge } from '../bridge/desktop-bridge.ts'
import type { PageStartupContext } from './page-startup.ts'

/** Builds what lives as long as the page. Steps whose services don't exist yet have nothing to install. */
export function createPageStartupContext(): PageStartupContext<Component, Application> {
  const nothing = () => {}
  return {
    appTarget: document.getElementById('app') ?? document.body,
    lifecycle: {
      prepareMainWindow: async () => followColorScheme(),
      configureApplicationRuntimes: nothing,
      initializeRuntimeServices: nothing,
      markShellInteractive: nothing,
      traceShellInteractive: () => requireDesktopBridge().reportShellInteractive(),
    },
    components: { loadMain: async () => (await import('../frame/App.vue')).default },
    application: { create: (root) => createApp(root) },
    providers: {
      installState: nothing,
      installRouter: nothing,
      installI18n: nothing,
      installApplicationServices: nothing,
    },
    authentication: {
      configureExpiryNavigation: nothing,
      initialize: async () => false,
      isAuthenticated: () => false,
    },
    diagnostics: { reportFailure: (area, error) => console.error(`[${area}]`, error) },
    telemetry: { configureAuthentication: nothing, initialize: nothing, trackApplicationReady: nothing },
    navigation: { configureDeepLinks: nothing },
  }
}

function followColorScheme(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const apply = () => {
    document.documentElement.dataset['theme'] = dark.matches ? 'night' : 'paper'
    document.documentElement.classList.toggle('dark', dark.matches)
  }
  apply()
  dark.addEventListener('change', apply)
}
