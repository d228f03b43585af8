import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import type { SamplePage } from './page/sample-disk.ts'

const FRAME_MS = 1000 / 60
const LENGTH = 1_000_000

/** Whether large files can be written in. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/artifact-preview/page'))

  const code = await openLarge(await gallery.open(), 'budget.ts', 'export const paid = { slate: 640.5 } // roof\n')
  await code.locator('.cm-content').click()
  await measure({
    name: 'From a key to its letter in 1 MB of code',
    rounds: 3,
    run: () => typeKeys(code),
    limit: { longest: 4 * FRAME_MS },
  })

  const table = await openLarge(
    await gallery.open(),
    'Guest list.csv',
    'Bo Ekdahl,bo@ekdahl.example,yes,1,brings cake\n',
  )
  await table.getByLabel('B3', { exact: true }).click()
  await measure({
    name: 'From a key to its letter in a table of 1 MB',
    rounds: 3,
    run: () => typeKeys(table),
    limit: { longest: 4 * FRAME_MS },
  })
  await gallery.close()
}

async function openLarge(page: Page, name: string, line: string): Promise<Page> {
  const text = line.repeat(LENGTH / line.length)
  await page.evaluate(
    ({ name, text }) => {
      const sample = window as unknown as SamplePage
      sample.disk.write(name, text)
      sample.show(name)
    },
    { name, text },
  )
  return page
}

/** Answers the milliseconds within which 19 of 20 letters are painted. */
async function typeKeys(page: Page): Promise<number> {
  const times: number[] = []
  for (let key = 0; key < 20; key++) {
    const painted = await page.evaluateHandle(() => {
      const { promise, resolve } = Promise.withResolvers<number>()
      const paint = ({ timeStamp }: KeyboardEvent) =>
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)))
      addEventListener('keydown', paint, { once: true, capture: true })
      return { promise }
    })
    await page.keyboard.press('a')
    times.push(await painted.evaluate(({ promise }) => promise))
  }
  return times.toSorted((one, other) => one - other).at(-2)!
}
