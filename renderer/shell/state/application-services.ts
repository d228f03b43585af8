import { inject, type App, type InjectionKey } from 'vue'
import type { AppPreferencesStore } from './app-preferences.ts'

/** What the start of the page leaves to its root component, which knows when it is time. */
export interface StartupServices {
  initializeShellSettings(): void
  /** From now on the root component shows the page's feedback. */
  configureFeedback(): void
  setupGlobalErrorHandling(): void
  initializeUpdater(): Promise<void>
  reportInitializationFailure(error: unknown): void
}

/** Long-lived objects that components take from the application around them. */
export interface ApplicationServices {
  shellPreferences: AppPreferencesStore
  startup: StartupServices
}

const SERVICES: InjectionKey<ApplicationServices> = Symbol('application services')

export function provideApplicationServices(application: Pick<App, 'provide'>, services: ApplicationServices): void {
  application.provide(SERVICES, services)
}

export function useApplicationServices(): ApplicationServices {
  const services = inject(SERVICES, undefined)
  if (!services) throw new Error('The application has no services here')
  return services
}
