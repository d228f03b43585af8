import { EventEmitter } from 'node:events'
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, vi } from 'vitest'
import type { LocalServices } from '../../platform/local-services.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { BUNDLED_APPLICATION } from '../../scripts/test/source-loading.mjs'
import type { HostPage } from '../../shell/host/desktop-host.ts'
import { SHORT_LIFE } from '../page/short-life.ts'
import { afterUse } from './end-of-use.ts'

export interface ApplicationWindow {
  /** Of the first window. */
  page: HostPage
  /** Waits for the page of a later window; they count from 1. */
  pageOf(window: number): Promise<HostPage>
  call<Reply>(command: string, payload: object): Promise<Reply>
  /** Until the disk has what the page has stored, for tests that end sooner than people do and then start anew. */
  hasStored(): Promise<void>
  quit(): Promise<void>
}

/** The built page with a shell in this process, as a rule without a display. It shares nothing with an earlier start. */
export async function startApplication(
  folder: string,
  services?: Pick<LocalServices, 'start' | 'fetch'>,
  { headless = true } = {},
): Promise<ApplicationWindow> {
  const { launchWindowHost, createWindowHost, startShell } = await loadModules()
  await spareFrames(path.join(folder, 'data/page-engine'))
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    QUILLSTEAD_USER_DATA_DIR: path.join(folder, 'data'),
    QUILLSTEAD_WORKSPACE_ROOT: path.join(folder, 'default'),
    QUILLSTEAD_AGENT_DEVICE_BIN: path.join(ROOT, 'dist/device/quillstead-agent-device'),
  }
  const { promise: ended, resolve: exit } = Promise.withResolvers<number>()
  const log = { log() {}, info() {}, warn() {}, error() {} }
  const launch = launchWindowHost({
    isPackaged: false,
    version: '1.0.0',
    appRoot: ROOT,
    resourcesRoot: ROOT,
    launchScript: null,
    applicationUrls: ['quillstead://app/'],
    headless,
    env,
    process: { exit },
    log,
    ...(services && { fetch: services.fetch }),
  })
  const host = createWindowHost(launch)
  host.app.setEngineSwitch('js-flags', SHORT_LIFE)
  let isOpen = true
  const close = async () => {
    if (isOpen) await host.close()
    isOpen = false
  }
  afterUse(close)
  const { platform, arch, execPath } = process
  const shellProcess = Object.assign(new EventEmitter(), {
    env,
    platform,
    arch,
    execPath,
    argv: [],
    exit,
    reallyExit: exit,
  })
  const startServices = services?.start ?? (async () => ({ resolverRules: [] }))
  await startShell(launch, async () => host, startServices, { process: shellProcess, logger: log })

  const pageOf = (window: number) =>
    vi.waitFor(async () => {
      const shown = host.windows.pageById(window) as HostPage
      expect(await shown.evaluate('typeof __QUILLSTEAD_DESKTOP__')).toBe('object')
      return shown
    })
  const page = await pageOf(1)
  return {
    page,
    pageOf,
    call: (command, payload) =>
      page.evaluate(`__QUILLSTEAD_DESKTOP__.invoke(${JSON.stringify(command)}, ${JSON.stringify(payload)})`),
    async hasStored() {
      const since = Date.now()
      await page.evaluate(`localStorage.setItem('asked-at', ${since})`)
      const storage = path.join(folder, 'data/page-engine/Default/Local Storage/leveldb')
      await vi.waitFor(async () => {
        const files = await Promise.all((await readdir(storage)).map((name) => stat(path.join(storage, name))))
        expect(Math.max(...files.map(({ mtimeMs }) => mtimeMs))).toBeGreaterThan(since)
      })
    },
    async quit() {
      host.app.quit()
      await ended
      await close()
    },
  }
}

/**
 * Has the engine draw half as often, as for a battery that runs low: without a graphics card each picture of the window
 * is dear, and no test counts them.
 */
async function spareFrames(engineFolder: string): Promise<void> {
  const file = path.join(engineFolder, 'Local State')
  const state: object = JSON.parse(await readFile(file, 'utf8').catch(() => '{}'))
  const ALWAYS = 3
  await mkdir(engineFolder, { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify({ ...state, performance_tuning: { battery_saver_mode: { state: ALWAYS } } }))
}

let starts = 0

/** New ones for each start. */
function loadModules(): Promise<typeof import('./application-modules.ts')> {
  starts += 1
  return import(`${BUNDLED_APPLICATION}/application-modules.js?start=${starts}`)
}
