import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import './page-controls.ts'

/** An answer has 18 items: the question, texts, and tool calls between them. */
const [LONG, SHORT] = [667, 20]

/** Whether long conversations open, grow and catch up without keeping the page from drawing. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/read-models/page'))
  try {
    const page = await gallery.open()
    await measure({
      name: 'What the page works out for each frame of an answer, in 12,000 items',
      run: () => page.evaluate((answers) => window.readModels.growAnswer(answers, 60), LONG),
      rounds: 5,
      limit: { longest: 8 },
    })
    await measure({
      name: 'The longest time without a drawing while 10,000 records come at once',
      run: () => page.evaluate(() => window.readModels.catchUp(10_000)),
      rounds: 5,
      limit: { longest: 100 },
    })
    await measure({
      name: 'Opening 20 answers with 8 tool calls each',
      run: () => page.evaluate((answers) => window.readModels.open(answers), SHORT),
      peer: {
        name: 'reading their contents, 32 at a time',
        run: () => page.evaluate((answers) => window.readModels.readContents(answers), SHORT),
      },
      limit: { ratio: 3 },
    })
  } finally {
    await gallery.close()
  }
}
