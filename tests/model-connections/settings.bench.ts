import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** How long the page stands still at worst while the settings open and read 8,000 models. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/model-connections/page'))
  const page = await gallery.open('?settings&rows=many')
  await measure({
    name: 'Longest frame while the settings open with 8,000 models',
    run: () => page.evaluate(openSettings),
    limit: { longest: 100 },
  })
  await gallery.close()
}

/** Runs in the page. */
async function openSettings(): Promise<number> {
  let longest = 0
  let last = performance.now()
  const drawUntil = async (isDone: () => unknown) => {
    do {
      await new Promise(requestAnimationFrame)
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
    } while (!isDone())
  }
  document.querySelector<HTMLElement>('main button')!.click()
  // The list has been read once the button to do so is free again.
  await drawUntil(
    () =>
      document.querySelector('.models-intro__refresh:enabled') &&
      document.querySelector('article h2, article + article'),
  )
  document.querySelector<HTMLElement>('.settings-shell__back')!.click()
  await drawUntil(() => !document.querySelector('.settings-shell'))
  return longest
}
