import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import {
  openTestDevice,
  startConversation,
  type TestDevice,
} from '../../platform/agent-device/src/conversations.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

const USES = 300_000
const MINUTE_MS = 60_000

/** Somebody whom the agent has helped for years begins a conversation as soon as anybody else. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/learning/page'))
  const devices = [await deviceWithUses(USES), await deviceWithUses(0)] as const
  const [used, fresh] = [
    await openLanding(await gallery.open('?at=landing'), devices[0]),
    await openLanding(await gallery.open('?at=landing'), devices[1]),
  ]
  await measure({
    name: 'A new conversation with its figures, after 300,000 uses of experiences',
    run: () => paint(used),
    peer: { name: 'without any', run: () => paint(fresh) },
    limit: { ratio: 1.5 },
  })
  await gallery.close()
  for (const device of devices) device.close()
}

/** One use each minute until now, of an experience that both devices have. */
async function deviceWithUses(uses: number): Promise<TestDevice> {
  const device = openTestDevice()
  const { store, learning, port } = device
  const runId = await (await startConversation(port)).say('Reports go to finance')
  learning.remember({ key: 'reports', content: 'Reports go to finance', runId })
  // The runs themselves have no part in it.
  store.run('PRAGMA foreign_keys = OFF')
  const numbers = 'WITH RECURSIVE use (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM use WHERE number < ?1)'
  if (uses > 0) {
    store.run(`INSERT INTO experience_use ${numbers} SELECT 'run-' || number, 1, 1 FROM use`, uses)
    store.run(
      `INSERT INTO helped_run ${numbers} SELECT 'run-' || number, ?2 - number * ${MINUTE_MS} FROM use`,
      uses,
      Date.now(),
    )
  }
  return device
}

async function openLanding(page: Page, { handlers }: TestDevice): Promise<Page> {
  const client = inMemoryClient(handlers)
  type Request = Parameters<typeof client.evolutionInspectAgent>[0]
  await page.exposeFunction('inspectGrowth', (request: Request) => client.evolutionInspectAgent(request))
  await page.addInitScript(watchFigures)
  return page
}

/** Answers the milliseconds from the start of the page to the first picture with its figures. */
async function paint(page: Page): Promise<number> {
  await page.reload()
  const paintedAt = await page.waitForFunction(() => (window as { paintedAt?: number }).paintedAt)
  return (await paintedAt.jsonValue())!
}

/** Runs in the page before anything else does. */
function watchFigures(): void {
  const observer = new MutationObserver(() => {
    if (!document.querySelector('.growth-pulse:not(.is-muted) .growth-pulse__chart')) return
    observer.disconnect()
    requestAnimationFrame(() => setTimeout(() => Object.assign(window, { paintedAt: performance.now() })))
  })
  observer.observe(document, { childList: true, subtree: true })
}
