import type { Router } from 'vue-router'
import type { AppError } from '../diagnostics/app-error.ts'
import { setupGlobalErrorHandling } from '../diagnostics/global-errors.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../frame/desktop-feedback.ts'
import { SettingsPage } from '../frame/neighbours.ts'
import type { StartupServices } from '../state/application-services.ts'
import { RouteChunkError } from '../state/route-load-failure.ts'
import { configureSettingsNavigation } from '../state/settings-navigation.ts'
import { initializeAppUpdater } from '../updates/app-updater.ts'

export function createStartupServices(router: Router): StartupServices {
  return {
    initializeShellSettings() {
      if (SettingsPage) configureSettingsNavigation(router)
    },
    configureFeedback: () => clientFeedback.configure(true, desktopFeedbackHost),
    setupGlobalErrorHandling: () => setupGlobalErrorHandling(showUnexpectedFailure),
    initializeUpdater: initializeAppUpdater,
    reportInitializationFailure(error) {
      getLogger('App').warn('The updater is not available', error)
    },
  }
}

function showUnexpectedFailure({ code, message, originalError }: AppError): void {
  // The former concerns nobody, and the page already shows the latter in place of the screen.
  if (code === 'cancelled' || originalError instanceof RouteChunkError) return
  clientFeedback.toast({ level: 'error', content: message, source: 'App' })
}
