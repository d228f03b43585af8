/*
 * Measures how long the built application takes from the start of its process until it prints that
 * it is open, next to an engine that loads a blank page. This is done without a display, in a
 * window, and in a window with the packaged program; without a virtual display the last two are
 * left out. The build in dist has to exist beforehand. Profiles and the package share one
 * temporary folder.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'

/** From the start of the process to a page that people can use, beside the bare engine with nothing to show. */
export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  // Closes the virtual display when the function ends, also when a measurement throws.
  using open = new DisposableStack()
  const display = await openVirtualDisplay((close) => open.defer(close))
  if (display === null) console.log('Without Xvfb the start is not measured with a window.')
  const built = [process.execPath, path.join(ROOT, 'dist/shell/main.js')]
  // An empty display and a missing one differ: '' is measured without a window, null is skipped.
  // The whole list is made before the loop begins, so packaging falls into no measurement.
  for (const [name, command, DISPLAY] of [
    ['without a display', built, ''],
    ['in a window', built, display],
    ['in a window, packaged', [await packApplication(path.join(folder, 'quillstead'))], display],
  ] as const) {
    if (DISPLAY === null) continue
    const env = { ...process.env, DISPLAY, WAYLAND_DISPLAY: '' }
    // All rounds of one case share a data folder, so only the first finds it empty.
    await measure({
      name: `Start to interactive ${name}`,
      rounds: 25,
      run: () => startApplication(command, path.join(folder, name, 'application'), env),
      peer: { name: 'the engine with a blank page', run: () => openBlankPage(path.join(folder, name, 'engine'), env) },
      limit: { ratio: 1.6 },
    })
  }
  await rm(folder, { recursive: true, force: true })
}

/** Answers the program that people start. */
async function packApplication(folder: string): Promise<string> {
  execFileSync(process.execPath, [path.join(ROOT, 'scripts/package.ts'), '--quick', folder], { stdio: 'pipe' })
  // Without an archive the name is empty, and tar then gets the folder itself, fails and throws.
  const archive = (await readdir(folder)).find((name) => name.endsWith('.tar.gz')) ?? ''
  execFileSync('tar', ['-xzf', path.join(folder, archive), '-C', folder])
  return path.join(folder, 'quillstead/quillstead')
}

async function startApplication(
  [program = '', ...args]: readonly string[],
  userDataPath: string,
  env: NodeJS.ProcessEnv,
): Promise<number> {
  const start = performance.now()
  const shell = spawn(program, args, {
    env: { ...env, QUILLSTEAD_USER_DATA_DIR: userDataPath },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  // Listens from the beginning, because an exit that came before the listener would be waited for
  // without end.
  const ended = once(shell, 'exit')
  let output = ''
  await new Promise<void>((resolve, reject) => {
    shell.stdout.on('data', (chunk) => {
      // The sentence may arrive in pieces, so the whole output is searched and not just the latest
      // chunk.
      output += String(chunk)
      if (output.includes('Quillstead is open.')) resolve()
    })
    shell.once('exit', () => reject(new Error(`The application ended before anybody could use it:\n${output}`)))
  })
  // Taken before the application is told to stop, so that closing doesn't count.
  const duration = performance.now() - start
  shell.kill('SIGTERM')
  // The next round uses the same data folder and must not meet a process that is still closing.
  await ended
  return duration
}

async function openBlankPage(profilePath: string, env: NodeJS.ProcessEnv): Promise<number> {
  const start = performance.now()
  // An empty DISPLAY makes the engine run headless, so it is measured under the same conditions as
  // the application.
  const engine = await startEngine({
    executable: findEngine() ?? 'chromium',
    profilePath,
    headless: !env.DISPLAY,
    env,
    switches: new Map(),
    firstWindow: { title: 'Blank', width: 1440, height: 960 },
    log: { info() {}, error: console.error },
  })
  // Listens before attaching is switched on, since the page may be reported while that command is
  // still under way.
  const opened = new Promise<string>((resolve) => {
    engine.engine.on('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId))
  })
  await engine.engine.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  const page = engine.session(await opened)
  // The page may have loaded already, and then no load event would follow, so its state is looked
  // at first.
  await page.send('Runtime.evaluate', {
    expression: "new Promise((done) => document.readyState === 'complete' ? done() : addEventListener('load', done))",
    awaitPromise: true,
  })
  const duration = performance.now() - start
  engine.close()
  await engine.exited
  return duration
}
