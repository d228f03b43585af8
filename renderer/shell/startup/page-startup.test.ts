/*
 * Runs startMainWindowPage against a context whose steps only write their names to a shared list,
 * so the order of the list is the order of the start. recordingContext builds that context and
 * lets a test replace the root loader or the session check. That gives the three cases: a check
 * still pending, a check that rejects and a root component that is lost.
 */
import { expect, test } from 'vitest'
import { startMainWindowPage, type PageStartupContext } from './page-startup.ts'

interface Application {
  mount(target: Element): unknown
}

function recordingContext(overrides: { loadMain?: () => Promise<string>; initialize?: () => Promise<boolean> } = {}) {
  const steps: string[] = []
  const step = (name: string) => () => void steps.push(name)
  // For the steps that are declared to return a promise; the name is still written at the call
  // itself.
  const asyncStep = (name: string) => async () => void steps.push(name)
  const context: PageStartupContext<string, Application> = {
    appTarget: document.createElement('div'),
    lifecycle: {
      prepareMainWindow: asyncStep('prepare'),
      configureApplicationRuntimes: step('runtimes'),
      initializeRuntimeServices: step('services'),
      markShellInteractive: step('interactive'),
      traceShellInteractive: step('trace'),
    },
    components: { loadMain: overrides.loadMain ?? (async () => 'root') },
    application: {
      create: (root) => {
        // Includes the loaded root, so `create root` also shows that the loader's result was
        // passed on.
        steps.push(`create ${root}`)
        return { mount: step('mount') }
      },
    },
    providers: {
      installState: step('state'),
      installRouter: step('router'),
      installI18n: step('i18n'),
      installApplicationServices: step('application services'),
    },
    authentication: {
      configureExpiryNavigation: step('expiry'),
      initialize: async () => {
        // Written before the wait, so the step is listed even while the check is pending. Without
        // an override the answer is true.
        steps.push('authentication')
        return (await overrides.initialize?.()) ?? true
      },
      isAuthenticated: () => true,
    },
    diagnostics: { reportFailure: (area) => void steps.push(`failure of ${area}`) },
    telemetry: {
      configureAuthentication: step('telemetry authentication'),
      initialize: step('telemetry'),
      trackApplicationReady: step('ready'),
    },
    navigation: { configureDeepLinks: step('deep links') },
  }
  return { context, steps }
}

test('the page starts in its fixed order and does not wait for the session', async () => {
  // Becomes the promise's resolver once `initialize` is called. Until the test uses it the check
  // stays open, so a start that awaited the check would hang here.
  let verified = (_: boolean) => {}
  const { context, steps } = recordingContext({ initialize: () => new Promise((resolve) => (verified = resolve)) })
  const { authenticationReady } = await startMainWindowPage(context)
  expect(steps).toEqual([
    'prepare',
    'runtimes',
    'create root',
    'state',
    'expiry',
    'services',
    'authentication',
    'telemetry authentication',
    'telemetry',
    'router',
    'i18n',
    'application services',
    'mount',
    'interactive',
    'trace',
    'deep links',
    'ready',
  ])
  verified(true)
  expect(await authenticationReady).toBe(true)
})

test('a session that cannot be verified leaves a working page', async () => {
  const { context, steps } = recordingContext({ initialize: () => Promise.reject(new Error('offline')) })
  const { authenticationReady } = await startMainWindowPage(context)
  // The rejection has become an ordinary false, and the start has gone on past it.
  expect(await authenticationReady).toBe(false)
  expect(steps).toContain('failure of authentication')
  expect(steps).toContain('interactive')
})

test('without its root component the page mounts nothing and reports nothing', async () => {
  const { context, steps } = recordingContext({ loadMain: () => Promise.reject(new Error('chunk lost')) })
  await expect(startMainWindowPage(context)).rejects.toThrow('chunk lost')
  // Loading comes before `create`, so the list ends after two steps. No failure is listed because
  // the rejection goes to the caller.
  expect(steps).toEqual(['prepare', 'runtimes'])
})
