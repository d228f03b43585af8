import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

const SIX_FRAMES_MS = 100

/** How soon a switch among the 2,000 tools of a server shows what was chosen. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/market/page'))
  const page = await gallery.open('?scene=tool-server&state=many')
  await page.locator('.mcp-tool-row').nth(1999).waitFor({ state: 'attached' })
  await measure({
    name: 'A switch among 2,000 tools is painted (19 of 20)',
    rounds: 5,
    run: () => page.evaluate(switchTools),
    limit: { longest: SIX_FRAMES_MS },
  })
  await gallery.close()
}

/** Runs in the page. */
async function switchTools(): Promise<number> {
  const switches = [...document.querySelectorAll<HTMLElement>('.mcp-tool-row [role="switch"]')]
  const times: number[] = []
  for (let round = 0; round < 40; round++) {
    const chosen = switches[(round * 487) % switches.length]!
    chosen.scrollIntoView({ block: 'center' })
    // Whatever the last one has set going is over.
    await new Promise((resolve) => setTimeout(resolve, 50))
    const before = chosen.ariaChecked
    const start = performance.now()
    chosen.click()
    while (chosen.ariaChecked === before) await new Promise((resolve) => setTimeout(resolve))
    // A frame is drawn after its callbacks.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    times.push(performance.now() - start)
  }
  return times.toSorted((one, other) => one - other)[Math.floor(times.length * 0.95)]!
}
