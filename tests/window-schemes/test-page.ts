/*
 * Starts a headless browser engine, attaches the scheme interception to its single page and offers
 * a few helpers for tests. The order of the start matters: the body server comes first because the
 * engine needs its switches, and the page is held until the interception is attached. Everything
 * on disk lies in one temporary folder, which `close` removes.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DevtoolsSession } from '../../platform/window-host/devtools/session.ts'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import { openBodyServer } from '../../platform/window-host/schemes/body-server.ts'
import {
  createSchemeInterception,
  type SchemeInterception,
} from '../../platform/window-host/schemes/scheme-interception.ts'

export interface TestPage {
  schemes: SchemeInterception
  session: DevtoolsSession
  downloadsFolder: string
  /** What the interception has warned of. */
  warnings: unknown[][]
  /** Navigations of the main frame that are refused. */
  refused: Set<string>
  open(canonicalUrl: string): Promise<void>
  /** Runs in the page, with a user's permission; promises are awaited. */
  run<T>(action: string): Promise<T>
  close(): Promise<void>
}

/** One page of a real engine without a display, with nothing of the window host but the interception. */
export async function startTestPage(schemeNames: readonly string[]): Promise<TestPage> {
  const folder = await mkdtemp(join(tmpdir(), 'window-schemes-'))
  const downloadsFolder = join(folder, 'downloads')
  const warnings: unknown[][] = []
  const refused = new Set<string>()
  const warn = (...words: unknown[]) => void warnings.push(words)
  const schemes = createSchemeInterception({
    schemes: new Set(schemeNames),
    isApplication: () => true,
    downloadsFolder,
    log: { warn },
  })
  // It may be missing, which is why later uses are optional. Then the engine simply gets no
  // switches from it.
  const bodyServer = await openBodyServer({ portFile: join(folder, 'port'), warn })

  const executable = findEngine()
  if (!executable) throw new Error('These tests need a browser engine')
  const engine = await startEngine({
    executable,
    profilePath: join(folder, 'engine'),
    env: process.env,
    headless: true,
    switches: new Map([...(bodyServer?.engineSwitches ?? []), ['autoplay-policy', 'no-user-gesture-required']]),
    firstWindow: { title: 'Test', width: 800, height: 600 },
    log: { info() {}, error: console.error },
  })
  schemes.attachEngine(engine.engine, bodyServer)
  const session = await new Promise<DevtoolsSession>((resolve, reject) => {
    // Listens before automatic attachment is switched on, so the first page cannot be missed. That
    // page starts paused and is released only after `schemes.attach`, so it cannot send a request
    // past the interception.
    engine.engine.on('Target.attachedToTarget', ({ sessionId }) => {
      const page = engine.session(sessionId)
      schemes.attach(page, { allowsNavigation: (url) => !refused.has(url) })
      page.send('Runtime.runIfWaitingForDebugger').then(() => resolve(page), reject)
    })
    const pages = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] }
    engine.engine.send('Target.setAutoAttach', pages).catch(reject)
  })
  // Without this the page sends no load events, and `open` would wait forever.
  await session.send('Page.enable')

  return {
    schemes,
    session,
    downloadsFolder,
    warnings,
    refused,
    async open(url) {
      // The listener is set before navigating, since a quick page could otherwise finish
      // unnoticed. It removes itself after one event.
      const loaded = new Promise<void>((resolve) => {
        const stop = session.on('Page.loadEventFired', () => resolve(stop()))
      })
      const { errorText } = await session.send('Page.navigate', { url: schemes.toEngineUrl(url) })
      if (errorText) throw new Error(errorText)
      await loaded
    },
    async run<T>(action: string) {
      // The action becomes the body of an async function, so it needs a `return` to give a value,
      // and that value must be copyable as JSON. An exception in the page is thrown again here.
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: `(async () => { ${action} })()`,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value as T
    },
    async close() {
      engine.close()
      // The engine writes to its profile until it has ended, so the folder may only be removed
      // afterwards.
      await engine.exited
      bodyServer?.close()
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
    },
  }
}
