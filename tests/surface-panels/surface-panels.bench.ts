/*
 * Measures in a real browser how fast panels react: frames during a streamed answer, the opening
 * of a long change, and keys in a terminal. The first two are compared with a lighter peer, so
 * their limits are ratios, while the keys have a limit in time. Functions given to evaluate run in
 * the page, and the terminals run in this process and are reached through a function exposed to
 * the page. The pages are opened and measured one after another and closed at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { terminalHandlers } from '../../platform/agent-device/src/terminals/terminal-handlers.ts'
import { createTerminalSessions } from '../../platform/agent-device/src/terminals/terminal-sessions.ts'
import { createWorkplaces } from '../../platform/agent-device/src/tool-contract/workplaces.ts'
import { WORKSPACE } from '../../renderer/workspace-files/file-port.fixture.ts'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { routeOf } from '../../shell/commands/agent-runtime/handler-state.ts'
import { terminalRoutes } from '../../shell/commands/agent-runtime/terminal-sessions.ts'

const FRAME_MS = 1000 / 60

/** Whether panels and the steps of the agent stay quick, whatever they hold. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/surface-panels/page'))

  const steps = await gallery.open('?panel=subagent')
  await measure({
    name: 'Frames while an answer streams below 300 calls with results of 50 kB',
    // Playwright sends the source of the function to the page, so it can use only its argument and
    // what the page has, nothing from this module.
    run: () => steps.evaluate(growAnswer, 50_000),
    peer: { name: 'without results', run: () => steps.evaluate(growAnswer, 0) },
    limit: { ratio: 2 },
  })

  const review = await gallery.open('?panel=diff')
  await measure({
    name: 'A change of 5,000 lines',
    run: () => review.evaluate(paintChange, true),
    peer: { name: 'its text alone', run: () => review.evaluate(paintChange, false) },
    limit: { ratio: 4 },
  })

  // The order matters. The page looks for askDevice only while it sets up its bridge, so the
  // function must be exposed and a session begun before the reload. An exposed function outlives
  // the reload, and the wait for the rows makes sure there is a terminal to type into.
  const terminals = openTerminals()
  const terminal = await gallery.open('?panel=terminal')
  await terminal.exposeFunction('askDevice', terminals.ask)
  // A program without a prompt of its own, so the letters counted later are those that were typed.
  await terminals.begin('/bin/cat')
  await terminal.reload()
  await terminal.locator('.xterm-rows').waitFor()
  await measure({
    name: 'From a key in the terminal to its echo',
    // The limit of eight frames is about 133 ms.
    run: () => terminal.evaluate(typeKeys),
    limit: { longest: 8 * FRAME_MS },
  })
  await terminals.close()
  await gallery.close()
}

/** Runs in the page, as what follows. Answers how long a frame took, all but one in twenty at least. */
async function growAnswer(resultSize: number): Promise<number> {
  const times: number[] = []
  for (let step = 0; step < 60; step++) {
    // The code after this runs inside the frame callback, before the browser lays out and paints.
    // The message posted below is handled as a task of its own afterwards, so the time includes
    // rendering and not only the script.
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    window.panels.growAnswer(step, 300, resultSize)
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = resolve
      port2.postMessage(0)
    })
    // The first one builds all that is there.
    if (step > 0) times.push(performance.now() - start)
  }
  // Of 60 steps 59 are kept, and floor(59 × 0.95) is 56, so two longer times are left out.
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)]!
}

async function paintChange(inPanel: boolean): Promise<number> {
  const { runtime } = window.panels
  const { input } = runtime.snapshot.active!
  // The payload is dropped so that the panel can be opened on something without a change first.
  const { payload: _, ...place } = input
  // Each entry holds two lines, one removed and one added, so 2,500 entries make 5,000 lines and
  // match the counts in the hunk header.
  const lines = Array.from({ length: 2500 }, (_line, index) => `-the old line ${index}\n+the new line ${index}`)
  const diff = ['--- a/a.md', '+++ b/a.md', '@@ -1,2500 +1,2500 @@', ...lines].join('\n')
  // Clears what an earlier run has left, be it the change in the panel or the plain text. The two
  // frames let that work finish before the clock starts.
  runtime.open({ ...place, resourceId: 'nothing' })
  document.querySelector('pre')?.remove()
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)

  const start = performance.now()
  if (inPanel) runtime.open({ ...place, resourceId: 'change', payload: { diff } })
  else {
    // The peer shows the same text in one element, wrapped and scrollable, which is the least the
    // browser has to do for it.
    const text = Object.assign(document.createElement('pre'), { textContent: diff })
    text.style.cssText = 'position: absolute; inset: 46px 0 0; margin: 0; overflow: auto; white-space: pre-wrap'
    document.querySelector('.panel')!.append(text)
  }
  await new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(0)
  })
  return performance.now() - start
}

/** All but one in twenty keys have come back by then. */
async function typeKeys(): Promise<number> {
  const field = document.querySelector('.xterm-helper-textarea')!
  // Counts the letters x in the rows on screen. A changed count tells that the echo was painted
  // into them, whatever else stands there.
  const shown = () => document.querySelector('.xterm-rows')!.textContent.replaceAll(/[^x]/g, '').length
  const times: number[] = []
  for (let key = 0; key < 20; key++) {
    const before = shown()
    const start = performance.now()
    field.dispatchEvent(new InputEvent('input', { data: 'x', inputType: 'insertText' }))
    // Looks once per frame, so a time is rounded up to the next frame. Without an echo this would
    // wait without end.
    while (shown() === before) await new Promise(requestAnimationFrame)
    times.push(performance.now() - start)
  }
  // Ends the line, so that the next run begins on a new one and twenty letters stay well within
  // the 74 columns.
  field.dispatchEvent(new InputEvent('input', { data: '\r', inputType: 'insertText' }))
  // Index 18 of 20 sorted times is the second longest, so one slow key is forgiven.
  return times.toSorted((a, b) => a - b)[18]!
}

/** Real terminals of the device, without the window between them and the page. */
function openTerminals() {
  const folder = mkdtempSync(path.join(tmpdir(), 'terminals-'))
  const workplaces = createWorkplaces(folder)
  const { runtimeScopeId } = WORKSPACE
  // Maps the workspace id that the page uses to a new temporary folder, so the programs start
  // there.
  workplaces.update({ workspaceRoots: [{ runtimeScopeId, path: folder }], commandPath: '/usr/bin:/bin' })
  const sessions = createTerminalSessions()
  const routes = terminalRoutes({
    runtime: { runtimeServiceClient: () => inMemoryClient(terminalHandlers(sessions, workplaces)) as never },
    terminalDiagnostics: { enabled: false, record() {} },
  })
  // The command must have a route, otherwise the call throws.
  const ask = (command: string, payload: unknown) => routeOf(routes, command)!(payload as never)
  return {
    ask,
    async begin(program: string): Promise<void> {
      // The same rows and columns as the played terminals report.
      const place = { conversationId: 'sample', workspaceId: runtimeScopeId, cwd: '.', rows: 40, cols: 74 }
      await ask('agent_runtime_terminal_session_open', {
        request: { ...place, program, arguments: [], environment: {} },
      })
    },
    async close(): Promise<void> {
      // The sessions end before their working folder is deleted.
      await sessions.closeAll()
      rmSync(folder, { recursive: true })
    },
  }
}
