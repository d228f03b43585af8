import type { Browser, BrowserContextOptions, Page } from 'playwright-core'

export type PageOptions = Pick<BrowserContextOptions, 'viewport' | 'reducedMotion'>

interface Tabs {
  /** An empty page that shares its context with no other. */
  takePage(options: PageOptions): Promise<Page>
  /** Those that are still open. */
  closePages(): Promise<void>
}

/**
 * When a page is closed, the next one gets its tab, which has compiled the scripts: that is two thirds of the work of
 * opening a page. `restingPlace` is an address of their origin where nothing happens.
 */
export function shareTabs(browser: Browser, restingPlace: string): Tabs {
  const used = new Set<Page>()
  const idle = new Set<Page>()

  async function openTab(): Promise<Page> {
    const context = await browser.newContext({ viewport: VIEWPORT })
    context.setDefaultTimeout(120_000)
    const page = await context.newPage()
    page.close = async () => {
      used.delete(page)
      try {
        await clean(page, restingPlace)
      } catch (error) {
        await context.close()
        throw new Error('The tab can’t be used again', { cause: error })
      }
      idle.add(page)
    }
    return page
  }

  return {
    async takePage({ viewport, reducedMotion = null }) {
      const [known] = idle
      if (known) idle.delete(known)
      const page = known ?? (await openTab())
      used.add(page)
      await page.setViewportSize(viewport ?? VIEWPORT)
      await page.emulateMedia({ reducedMotion })
      return page
    },
    async closePages() {
      await Promise.all([...used].map((page) => page.close()))
    },
  }
}

const VIEWPORT = { width: 1440, height: 960 }

/** The next test finds nothing of this one. What it has exposed to the page or added to each document, it takes back. */
async function clean(page: Page, restingPlace: string): Promise<void> {
  const context = page.context()
  // One that refuses to let the document go, for instance.
  page.removeAllListeners('dialog')
  await Promise.all([page.unrouteAll({ behavior: 'ignoreErrors' }), context.unrouteAll({ behavior: 'ignoreErrors' })])
  const others = context.pages().filter((other) => other !== page)
  await Promise.all(others.map((other) => other.close()))
  for (const key of ['Shift', 'Control', 'Alt', 'Meta']) await page.keyboard.up(key)
  await page.mouse.up()
  await page.mouse.move(-1, -1)
  await page.goto(restingPlace, { timeout: 20_000 })
  await page.evaluate(() => sessionStorage.clear())
  const session = await context.newCDPSession(page)
  await session.send('Storage.clearDataForOrigin', { origin: new URL(restingPlace).origin, storageTypes: 'all' })
  await session.send('Page.resetNavigationHistory')
  await session.detach()
}
