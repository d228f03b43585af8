import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ModelCatalog } from '../../renderer/model-connections/model-catalog.ts'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** How long the page stands still at worst while somebody looks for a model among 8,000. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/model-connections/page'))
  const page = await gallery.open('?many')
  await measure({
    name: "Longest frame while the picker's list of 8,000 models opens",
    run: () => page.evaluate(openList),
    limit: { longest: 100 },
  })
  await measure({
    name: 'Time for which 8,000 models keep the page busy when they are read',
    run: () => page.evaluate(readModels),
    limit: { longest: 100 },
  })
  await gallery.close()
}

/** Runs in the page. */
async function openList(): Promise<number> {
  const trigger = document.querySelector<HTMLElement>('#picker')!
  let longest = 0
  let last = performance.now()
  const frames = async (count: number) => {
    for (let frame = 0; frame < count; frame++) {
      await new Promise(requestAnimationFrame)
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
    }
  }
  trigger.click()
  await frames(5)
  document.querySelector('[aria-haspopup="menu"]')!.dispatchEvent(new PointerEvent('pointerenter'))
  await frames(10)
  trigger.click()
  await frames(20)
  return longest
}

/** Nothing is waited for, so all of the time is work. */
async function readModels(): Promise<number> {
  const start = performance.now()
  await (window as unknown as { catalog: ModelCatalog }).catalog.refresh()
  return performance.now() - start
}
