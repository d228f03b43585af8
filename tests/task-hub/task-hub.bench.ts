import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** How evenly 1,200 tasks scroll, beside the same picture of them without anything behind it. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/task-hub/page'))
  const live = await openAll(gallery.open('?at=/tasks&state=many'))
  const still = await openAll(gallery.open('?at=/tasks&state=many'))
  await still.evaluate(() => {
    const app = document.querySelector('#app')!
    app.replaceWith(app.cloneNode(true))
  })

  await measure({
    name: 'Frame (p95) while 1,200 tasks scroll',
    run: () => live.evaluate(scroll),
    peer: { name: 'as a static page', run: () => still.evaluate(scroll) },
    limit: { ratio: 2 },
  })
  await gallery.close()
}

async function openAll(opening: Promise<Page>): Promise<Page> {
  const page = await opening
  await page.waitForFunction(() => {
    document.querySelector('.task-hub-page__scroll')?.scrollBy(0, 1e6)
    return document.querySelectorAll('.task-hub-card').length === 1200
  })
  return page
}

/** Runs in the page. */
async function scroll(): Promise<number> {
  const region = document.querySelector('.task-hub-page__scroll')!
  const nextFrame = () => new Promise<number>(requestAnimationFrame)
  region.scrollTo(0, 0)
  let last = await nextFrame()
  const frames: number[] = []
  for (let step = 0; step < 100; step++) {
    region.scrollBy(0, 400)
    const now = await nextFrame()
    frames.push(now - last)
    last = now
  }
  return frames.toSorted((one, other) => one - other)[95]!
}
