import path from 'node:path'
import type { Page } from 'playwright-core'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { sharePageEngine, startPageEngine } from './page-engine.ts'
import type { PageOptions } from './tabs.ts'

export interface Gallery {
  /**
   * A fresh page that shares its context with no other. `query` chooses theme and language, see page/gallery.ts. Close the
   * page alone: the next one opens sooner in its tab.
   */
  open(query?: string, options?: PageOptions): Promise<Page>
  close(): Promise<void>
}

/**
 * Serves a page that shows components, by default those of the interface kit, and opens it in the engine that draws
 * windows.
 */
export async function startGallery(folder = path.join(import.meta.dirname, 'page')): Promise<Gallery> {
  const isTest = 'VITEST' in process.env
  const engine = await (isTest ? sharePageEngine() : startPageEngine())
  engine.show(path.join(path.relative(path.join(ROOT, 'tests'), folder), 'index.html'))
  return {
    async open(query = '', options = {}) {
      const page = await engine.takePage(options)
      await page.goto(engine.address + query)
      await page.locator('#app > *').first().waitFor({ state: 'attached' })
      await page.evaluate(() => document.fonts.ready.then(() => undefined))
      return page
    },
    close: isTest ? engine.closePages : engine.end,
  }
}

/** Shows something else in the same page, see page/show-by-address.ts. That costs a small part of what a fresh one does. */
export async function showNext(page: Page, query: string): Promise<void> {
  // Nothing is hovered over that the last test has pressed.
  await page.mouse.move(-1, -1)
  await page.evaluate(`showNext(${JSON.stringify(query)})`)
}
