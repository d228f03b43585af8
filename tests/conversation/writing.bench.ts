import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** Whether letters show as soon in a conversation of 10,000 rows as in one of 100, while the agent answers. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/conversation/page'))
  // Four rows each time.
  const [long, short] = [
    await openAnswer(await gallery.open('?drawn=1&times=2500')),
    await openAnswer(await gallery.open('?drawn=1&times=25')),
  ]
  await measure({
    name: 'From a key to its letter while an answer streams, 10,000 rows',
    run: () => typeKeys(long),
    peer: { name: '100 rows', run: () => typeKeys(short) },
    limit: { ratio: 2 },
  })
  await gallery.close()
}

async function openAnswer(page: Page): Promise<Page> {
  await page.getByText('Here is the reply in their').last().waitFor()
  await page.getByRole('textbox', { name: 'Task request' }).focus()
  return page
}

/** Answers the milliseconds within which 19 of 20 letters are painted. More of the answer comes with each of them. */
async function typeKeys(page: Page): Promise<number> {
  const times: number[] = []
  for (let key = 0; key < 20; key++) {
    const painted = await page.evaluateHandle(() => {
      const { promise, resolve } = Promise.withResolvers<number>()
      const paint = ({ timeStamp }: KeyboardEvent) => {
        ;(window as unknown as { grow(): void }).grow()
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)))
      }
      addEventListener('keydown', paint, { once: true, capture: true })
      return { promise }
    })
    await page.keyboard.press('a')
    times.push(await painted.evaluate(({ promise }) => promise))
  }
  return times.toSorted((one, other) => one - other).at(-2)!
}
