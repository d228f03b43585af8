/*
 * Supplies the concrete steps that startMainWindowPage runs, tying the stores, the router, the
 * desktop bridge, the agent runtime and telemetry into one context object. Building it creates the
 * preferences store and the router; the other work waits until its step is called. The steps share
 * that router and `shellReady`, which initializeRuntimeServices sets and markShellInteractive
 * reads later. The sign-in and startup stores are looked up inside the steps, not while the
 * context is built, because Pinia is installed only in installState.
 */
import { createPinia } from 'pinia'
import { createApp, type App as Application, type Component, watch } from 'vue'
import { isDesktopClient, requireDesktopBridge } from '../bridge/desktop-bridge.ts'
import { installDesktopClientPorts } from '../bridge/desktop-client-ports.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { installFailureTexts } from '../feedback/failure-texts.ts'
import App from '../frame/App.vue'
import {
  agentRuntime,
  completeModelCatalogWithAgent,
  createModelConnectionPort,
  emptyModelCatalogWithUser,
  resetChatStateForAuthExpiry,
  tellStoredDefaultModel,
} from '../frame/neighbours.ts'
import { handleAuthExpiry } from '../session/auth-expiry.ts'
import { useAuthStore } from '../session/auth-store.ts'
import { installHttpAuthentication } from '../session/http-authentication.ts'
import { configureSessionHooks } from '../session/session-hooks.ts'
import { createAppPreferencesStore } from '../state/app-preferences.ts'
import { provideApplicationServices } from '../state/application-services.ts'
import { migrateLegacyStorageKeys } from '../state/key-migration.ts'
import { listenStartupProgress, useStartupProgressStore } from '../state/startup-progress.ts'
import { installKitTexts } from '../support/kit-texts.ts'
import {
  configureTelemetryAuthentication,
  initializeTelemetry,
  trackClientEvent,
  trackClientFailure,
} from '../telemetry/telemetry.ts'
import { appI18n } from '../text/i18n.ts'
import { installTranslator } from '../text/translate.ts'
import { followDeepLinks } from './deep-links.ts'
import { followLinksOut } from './links-out.ts'
import { prepareFirstPicture } from './first-picture.ts'
import type { PageStartupContext } from './page-startup.ts'
import { createPageRouter, signInFor } from './router.ts'
import { createSessionUpkeep, keepVerifyingSignIn } from './session-upkeep.ts'
import { createStartupServices } from './startup-services.ts'

/** Builds what lives as long as the page. */
export function createPageStartupContext(): PageStartupContext<Component, Application> {
  const shellPreferences = createAppPreferencesStore(localStorage)
  // Hands over the function and not its result, so building the router reads no sign-in; the guard
  // calls it when a navigation needs the answer.
  const router = createPageRouter({ auth: useAuthStore })
  /** Until then the shell is still preparing what its commands need. */
  let shellReady: Promise<void> | undefined

  return {
    appTarget: document.getElementById('app') ?? document.body,
    lifecycle: {
      async prepareMainWindow() {
        migrateLegacyStorageKeys(localStorage)
        // Works on the router before any application exists, as installRouter comes only after the
        // root component is loaded.
        await prepareFirstPicture(router)
      },
      configureApplicationRuntimes() {
        installFailureTexts()
        installKitTexts()
      },
      initializeRuntimeServices() {
        const auth = useAuthStore()
        const startup = useStartupProgressStore()
        installHttpAuthentication()
        startup.beginColdBootProgress()
        // Kept instead of awaited: this step is synchronous, and the mount does not wait for the
        // listener. markShellInteractive picks the promise up.
        shellReady = listenStartupProgress(startup)
        // The watcher has to stand before authentication.initialize is called, so that it is there
        // when the stored session is restored.
        createSessionUpkeep({ auth, runtime: agentRuntime, startup, expire: handleAuthExpiry }).installAuthWatcher()
        keepVerifyingSignIn(auth)
        const ready = () => agentRuntime.ensureReadyForRouteAccess('model_connections')
        installDesktopClientPorts({ connections: createModelConnectionPort({ ready }) })
        emptyModelCatalogWithUser(() => auth.user?.id)
        completeModelCatalogWithAgent(() => agentRuntime.readiness.value.state === 'ready')
        // Reacts to a change of the user id, not to the value found now, because the watch is not
        // immediate. When the id goes from undefined to `u1` the default model is told once; a new
        // token for `u1` changes nothing here, and a sign-out yields undefined and is skipped.
        watch(
          () => auth.user?.id,
          (user) => user && void tellStoredDefaultModel(),
        )
      },
      // The mark is set only after the startup listener stands. Called before
      // initializeRuntimeServices it would do nothing, since `shellReady` is still undefined.
      markShellInteractive: () => void shellReady?.then(useStartupProgressStore().markShellInteractive),
      // The first screen is drawn in this very task, so nobody can touch the page before it stands.
      traceShellInteractive: reportShellInteractive,
    },
    components: { loadMain: async () => App },
    application: {
      // Returns the application unmounted, because startMainWindowPage still has to install the
      // providers in it.
      create(root) {
        const application = createApp(root)
        // To the page's handler, which also gets what fails outside components.
        application.config.errorHandler = (error) => reportError(error)
        return application
      },
    },
    providers: {
      // The first provider to go in, ahead of the hooks and services that read stores.
      installState: (application) => void application.use(createPinia()),
      installRouter: (application) => void application.use(router),
      installI18n(application) {
        application.use(appI18n)
        // Gets the same instance as the Vue plugin, so `translate` and the components work from
        // one set of texts.
        installTranslator(appI18n)
      },
      installApplicationServices: (application) =>
        provideApplicationServices(application, { shellPreferences, startup: createStartupServices(router) }),
    },
    authentication: {
      configureExpiryNavigation: () =>
        configureSessionHooks({
          navigation: {
            // The path alone, without its query, unlike the location used for the way back.
            getCurrentPath: () => router.currentRoute.value.path,
            // The history's location still has its query, so the user returns to the same place:
            // `/tasks?a=1` leads to `/auth` with `/tasks?a=1` as its redirect. `replace` keeps the
            // left screen from staying behind as an extra history entry.
            replace: () => router.replace(signInFor(router.options.history.location)),
          },
          resetChat: resetChatStateForAuthExpiry,
          stopRuntime: () => agentRuntime.stopForSignOut(),
          // Its state tells how it went.
          resumeRuntime: () => void agentRuntime.retryReadiness().catch(() => {}),
          detachRuntime: () => agentRuntime.detachForAuthExpiry(),
        }),
      initialize: () => useAuthStore().initAuth(),
      isAuthenticated: () => useAuthStore().isAuthenticated,
    },
    diagnostics: {
      reportFailure(area, error) {
        getLogger('PageStartup').error('Part of the start failed', error, { area })
        trackClientFailure('client.startup.failed', error, { area })
      },
    },
    telemetry: {
      configureAuthentication: configureTelemetryAuthentication,
      initialize: initializeTelemetry,
      // performance.now() counts from the page's own time origin, so the duration covers
      // everything from there to this step: 1234.6 is sent as 1235.
      trackApplicationReady: () =>
        trackClientEvent('client.app.ready', {}, { durationMs: Math.round(performance.now()) }),
    },
    navigation: {
      // Called after the mount, so a link that arrives meets an installed router and a drawn page.
      configureDeepLinks() {
        followDeepLinks(router)
        followLinksOut()
      },
    },
  }
}

/** A plain browser has nobody who waits for it. */
function reportShellInteractive(): void {
  if (isDesktopClient()) requireDesktopBridge().reportShellInteractive()
}
