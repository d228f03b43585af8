/*
 * Times two things in a running page: how long a file takes from the click until it is painted,
 * and how long a typed letter takes to appear in a large text. Each opening is paired with the
 * engine loading the same file by itself and is limited by a ratio, while typing is limited by a
 * fixed time. The large files have to be on the page's disk before the first opening is measured.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import type { SamplePage } from './page/sample-disk.ts'

/**
 * About 16.7 ms, so the limit of four frames for a letter comes to about 67 ms.
 */
const FRAME_MS = 1000 / 60
const LENGTH = 1_000_000

/** Whether files open as soon as the engine allows, and whether large ones can be written in. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/artifact-preview/page'))

  const opening = await gallery.open()
  // Has to come before the loop, which opens two of the files that this puts on the disk.
  await opening.evaluate(addLargeFiles, LENGTH)
  for (const [name, what, ratio] of OPENED) {
    await measure({
      name: `From the click to ${what}`,
      rounds: 7,
      run: () => opening.evaluate((name) => (window as unknown as SamplePage).openingTimes.inPreview(name), name),
      peer: {
        name: 'The engine alone',
        run: () => opening.evaluate((name) => (window as unknown as SamplePage).openingTimes.byAddress(name), name),
      },
      limit: { ratio },
    })
  }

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

const OPENED: [name: string, what: string, ratio: number][] = [
  ['photo.jpg', 'a photo of 10 MB', 3],
  ['quote.pdf', 'a PDF', 3],
  ['large.ts', '1 MB of code', 6],
]

/**
 * Runs inside the page. Only its source text gets there, so it can use nothing from this module
 * and takes the length as an argument.
 */
async function addLargeFiles(length: number): Promise<void> {
  const { disk } = window as unknown as SamplePage
  const line = 'export const paid = { slate: 640.5 } // roof\n'
  // The line has 45 characters and repeat drops the fraction: 22,222 lines make 999,990
  // characters, just under the length asked for.
  disk.add({ name: 'large.ts', mimeType: 'text/plain', content: line.repeat(length / line.length) })

  // Noise takes as many bytes as a photo does, and as long.
  const canvas = new OffscreenCanvas(4000, 3000)
  const context = canvas.getContext('2d')!
  const picture = context.createImageData(4000, 3000)
  // Every fourth byte is the alpha and stays opaque; the colours are random between 96 and 160,
  // which JPEG can hardly compress.
  for (let at = 0; at < picture.data.length; at++) picture.data[at] = at % 4 === 3 ? 255 : 96 + Math.random() * 64
  context.putImageData(picture, 0, 0)
  const photo = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
  disk.add({ name: 'photo.jpg', mimeType: photo.type, content: new Uint8Array(await photo.arrayBuffer()) })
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
      // The event's time and performance.now() count from the same origin, so their difference is
      // the whole delay, including what passed before this handler ran.
      const paint = ({ timeStamp }: KeyboardEvent) =>
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)))
      addEventListener('keydown', paint, { once: true, capture: true })
      // The promise is wrapped in an object because a bare one would be awaited by evaluateHandle,
      // before the key that resolves it has been pressed.
      return { promise }
    })
    await page.keyboard.press('a')
    times.push(await painted.evaluate(({ promise }) => promise))
  }
  // Of 20 sorted times this is the 19th, so a single outlier doesn't count.
  return times.toSorted((one, other) => one - other).at(-2)!
}
