/** The order in which the page of a main window starts. What each step does is the context's business. */
export interface PageStartupContext<Root, Application extends { mount(target: Element): unknown }> {
  appTarget: Element
  lifecycle: {
    prepareMainWindow(): Promise<void>
    configureApplicationRuntimes(): void
    initializeRuntimeServices(): void
    markShellInteractive(): void
    traceShellInteractive(): void
  }
  components: { loadMain(): Promise<Root> }
  application: { create(root: Root): Application }
  providers: {
    installState(application: Application): void
    installRouter(application: Application): void
    installI18n(application: Application): void
    installApplicationServices(application: Application): void
  }
  authentication: {
    configureExpiryNavigation(): void
    initialize(): Promise<boolean>
    isAuthenticated(): boolean
  }
  diagnostics: { reportFailure(area: string, error: unknown): void }
  telemetry: {
    configureAuthentication(isAuthenticated: () => boolean): void
    initialize(): void
    trackApplicationReady(): void
  }
  navigation: { configureDeepLinks(): void }
}

export interface PageStartupResult {
  windowKind: 'main'
  /** True when the stored session was restored and verified. Never rejects. */
  authenticationReady: Promise<boolean>
}

/**
 * Runs the steps one after another. A step that throws, or an awaited one that rejects, ends the
 * start there and rejects the returned promise; only a rejected session check is turned into a
 * result.
 */
export async function startMainWindowPage<Root, Application extends { mount(target: Element): unknown }>(
  context: PageStartupContext<Root, Application>,
): Promise<PageStartupResult> {
  const { lifecycle, providers, authentication, diagnostics, telemetry } = context

  await lifecycle.prepareMainWindow()
  lifecycle.configureApplicationRuntimes()
  // A root component that can't be loaded stops the start before an application exists.
  const application = context.application.create(await context.components.loadMain())
  // State goes in before the hooks and services below, which may read stores.
  providers.installState(application)
  authentication.configureExpiryNavigation()
  // Has to precede `initialize`, so that whatever follows the sign-in is in place before the check
  // can change it.
  lifecycle.initializeRuntimeServices()

  // The window is drawn while the stored session is still being verified.
  const authenticationReady = authentication.initialize().catch((error: unknown) => {
    // False stands for a check that failed as well as for one that answered no; only the first is
    // reported.
    diagnostics.reportFailure('authentication', error)
    return false
  })
  // A function, since the check may still be running here and the answer has to be read at the
  // time of asking.
  telemetry.configureAuthentication(() => authentication.isAuthenticated())
  telemetry.initialize()

  providers.installRouter(application)
  providers.installI18n(application)
  providers.installApplicationServices(application)
  // Comes after all providers, because components look them up during their first render.
  application.mount(context.appTarget)

  lifecycle.markShellInteractive()
  lifecycle.traceShellInteractive()
  context.navigation.configureDeepLinks()
  telemetry.trackApplicationReady()
  return { windowKind: 'main', authenticationReady }
}
