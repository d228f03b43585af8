import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** From the start of the process to a page that people can use, beside the bare engine with nothing to show. */
export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  await measure({
    name: 'Start to interactive',
    run: () => startApplication(path.join(folder, 'application')),
    peer: { name: 'the engine with a blank page', run: () => openBlankPage(path.join(folder, 'engine')) },
    limit: { ratio: 1.6 },
  })
  await rm(folder, { recursive: true, force: true })
}

async function startApplication(userDataPath: string): Promise<number> {
  const start = performance.now()
  const shell = spawn(process.execPath, [path.join(ROOT, 'dist/shell/main.js')], {
    env: { ...process.env, QUILLSTEAD_USER_DATA_DIR: userDataPath, DISPLAY: '', WAYLAND_DISPLAY: '' },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const ended = once(shell, 'exit')
  let output = ''
  await new Promise<void>((resolve, reject) => {
    shell.stdout.on('data', (chunk) => {
      output += String(chunk)
      if (output.includes("component: 'desktop-shell'")) resolve()
    })
    shell.once('exit', () => reject(new Error(`The application ended before anybody could use it:\n${output}`)))
  })
  const duration = performance.now() - start
  shell.kill('SIGTERM')
  await ended
  return duration
}

async function openBlankPage(profilePath: string): Promise<number> {
  const start = performance.now()
  const engine = await startEngine({
    executable: findEngine() ?? 'chromium',
    profilePath,
    headless: true,
    switches: new Map(),
    firstWindow: { title: 'Blank', width: 1440, height: 960, backgroundColor: '#ffffff' },
    log: { info() {}, error: console.error },
  })
  const opened = new Promise<string>((resolve) => {
    engine.engine.on('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId))
  })
  await engine.engine.send('Target.setAutoAttach', {
    autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'page' }],
  })
  const page = engine.session(await opened)
  await page.send('Runtime.evaluate', {
    expression: "new Promise((done) => document.readyState === 'complete' ? done() : addEventListener('load', done))",
    awaitPromise: true,
  })
  const duration = performance.now() - start
  engine.close()
  await engine.exited
  return duration
}
