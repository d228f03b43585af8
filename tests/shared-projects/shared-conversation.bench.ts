/*
 * Measures how long one more word takes to show in a shared conversation of 2,000 messages, and
 * sets that against one of 100. Both pages stay open in one gallery, and a round sends its page a
 * `grow` event and waits until the last paragraph has changed and is laid out.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/shared-projects/page'))
  try {
    const open = async (state: string) => {
      const page = await gallery.open(`?scene=workspace&state=${state}`, { reducedMotion: 'reduce' })
      await page.locator('[data-reached]').waitFor()
      return () => growByAWord(page)
    }
    await measure({
      name: 'A word of an answer in a shared conversation of 2,000 messages',
      run: await open('thousands'),
      peer: { name: 'in one of 100', run: await open('hundred') },
      rounds: 40,
      limit: { ratio: 2 },
    })
  } finally {
    await gallery.close()
  }
}

/** Answers how long it takes until the word has its place on the screen. */
function growByAWord(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const log = document.querySelector('.shared-thread')!
        const answer = log.querySelector('article:last-of-type p')!
        // Read anew in each round, so the answer keeps growing and the text of the round before
        // can't pass for the new one.
        const text = `${answer.textContent} word`
        const start = performance.now()
        const observer = new MutationObserver(() => {
          if (answer.textContent !== text) return
          observer.disconnect()
          // Reading the box forces the layout, so the time covers it and not only the change of
          // the DOM.
          log.getBoundingClientRect()
          resolve(performance.now() - start)
        })
        // Observing begins before the event goes out; a change made during the dispatch would
        // otherwise be missed.
        observer.observe(log, { characterData: true, childList: true, subtree: true })
        window.dispatchEvent(new CustomEvent('grow', { detail: text }))
      }),
  )
}
