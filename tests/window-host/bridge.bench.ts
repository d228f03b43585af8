/*
 * Times a call from a page to the host and back over the bridge, then the same call in an engine
 * driven directly through its debugging pipe. One timing function, kept as text, runs in both
 * pages, so the results can be compared and their difference is what the host adds. Both engines
 * are up before the measuring starts and are closed after it has ended.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import type { Measure } from '../../scripts/bench/harness.ts'
import { startTestHost } from './test-host.ts'

/** Answers, within a page, how long a call takes as a rule; ten at a time, since a page's clock is coarse. */
const TIME_CALLS = `async (call) => {
  const times = []
  for (let round = 0; round < 30; round += 1) {
    const start = performance.now()
    for (let count = 0; count < 10; count += 1) await call({ command: 'ping', round, count })
    times.push((performance.now() - start) / 10)
  }
  return times.sort((one, other) => one - other)[15]
}`

/** A page's request to the shell and back, beside the least that the engine's pipe takes for both ways. */
export default async function (measure: Measure) {
  const host = await startTestHost({ '/': '<title>Bridge</title>' })
  const { page } = await host.open('quillstead://app/')
  // Gives the value straight back, so the time measured is that of the way and not of any work.
  host.messages.handle('ping', (_event, value) => value)
  const pipe = await openPipe()
  await measure({
    name: 'A call over the bridge',
    // Of 30 rounds sorted by length the page returns index 15, the upper of the two middle ones,
    // so a few slow rounds hardly move the result.
    run: () => page.evaluate<number>(`(${TIME_CALLS})((value) => bridge.invoke('ping', value))`),
    peer: { name: 'the same over the bare pipe', run: pipe.timeCalls },
    limit: { added: 0.3 },
  })
  await pipe.close()
  await host.close()
}

async function openPipe(): Promise<{ timeCalls: () => Promise<number>; close: () => Promise<void> }> {
  const profilePath = await mkdtemp(path.join(tmpdir(), 'bare-pipe-'))
  const { engine, session, close, exited } = await startEngine({
    executable: findEngine() ?? 'chromium',
    profilePath,
    headless: true,
    switches: new Map(),
    firstWindow: { title: 'Pipe', width: 800, height: 600 },
    log: { info() {}, error: console.error },
  })
  // Listening begins before auto-attach is switched on, since the event for the first window may
  // follow at once.
  const sessionId = new Promise<string>((resolve) => {
    engine.on('Target.attachedToTarget', (target) => resolve(target.sessionId))
  })
  await engine.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  const page = session(await sessionId)
  await page.send('Runtime.enable')
  await page.send('Runtime.addBinding', { name: 'ask' })
  page.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    const answer = { functionDeclaration: 'answer', arguments: [{ value: payload }], executionContextId }
    // The last one may come too late.
    page.send('Runtime.callFunctionOn', answer).catch(() => {})
  })
  return {
    async timeCalls() {
      // There is one global answer function, replaced by each call. That works because the timing
      // loop waits for a call to end before it makes the next.
      const ask = `(value) => new Promise((resolve) => {
        globalThis.answer = (text) => resolve(JSON.parse(text))
        ask(JSON.stringify(value))
      })`
      const { result } = await page.send('Runtime.evaluate', {
        expression: `(${TIME_CALLS})(${ask})`,
        awaitPromise: true,
        returnByValue: true,
      })
      return result.value as number
    },
    async close() {
      close()
      // An engine that still runs could write to its profile, so the folder goes after the exit.
      await exited
      await rm(profilePath, { recursive: true, force: true })
    },
  }
}
