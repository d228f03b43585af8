import { chromium, type Browser, type Page } from 'playwright-core'
import { UNWANTED_FEATURES } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import { SHORT_LIFE } from '../page/short-life.ts'
import { afterAllFiles } from '../shell/end-of-process.ts'
import { buildSamplePages } from './sample-pages.ts'
import { servePages } from './serve-pages.ts'
import { shareTabs, type PageOptions } from './tabs.ts'

/** The engine that draws windows, and a server of the sample pages. */
export interface PageEngine {
  readonly address: string
  /** From now on every address that names no file is this document. */
  show(document: string): void
  /** An empty page that shares its context with no other. */
  takePage(options: PageOptions): Promise<Page>
  /** Those that are still open. */
  closePages(): Promise<void>
  isRunning(): boolean
  end(): Promise<void>
}

export async function startPageEngine(): Promise<PageEngine> {
  const server = await servePages(await buildSamplePages())
  const browser = await launch().catch(async (error: unknown) => {
    await server.close()
    throw error
  })
  return {
    address: server.address,
    show: server.show,
    ...shareTabs(browser, `${server.address}quillstead-app-icon.png`),
    isRunning: () => browser.isConnected(),
    async end() {
      await Promise.all([browser.close(), server.close()])
    },
  }
}

let shared: PageEngine | null = null

/** One for all test files of this process: its start takes longer than most of their tests. */
export async function sharePageEngine(): Promise<PageEngine> {
  if (shared?.isRunning()) return shared
  shared = await startPageEngine()
  afterAllFiles(shared.end)
  return shared
}

async function launch(): Promise<Browser> {
  const executablePath = findEngine()
  if (!executablePath) throw new Error('There is no browser engine on this machine')
  return chromium.launch({
    executablePath,
    chromiumSandbox: process.getuid?.() !== 0,
    args: [
      '--enable-smooth-scrolling',
      `--disable-features=${UNWANTED_FEATURES.join(',')}`,
      // Benchmarks want it as people get it.
      ...('VITEST' in process.env ? [`--js-flags=${SHORT_LIFE}`] : []),
    ],
  })
}
