import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** How many characters come with each frame: twenty times as many as a fast model writes. */
const CHARACTERS_A_FRAME = 300

/** A long answer that is being written, where the user must be able to scroll and type all the time. */
export default async function (measure: Measure) {
  // Left out of the bundle, since it builds a page.
  const galleryFile = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(galleryFile)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/markdown/page'))
  try {
    const page = await gallery.open('?empty')
    for (const viewportOwner of ['renderer', 'timeline']) {
      await measure({
        name: `The longest frame while 5,000 lines of markdown stream into a ${viewportOwner}'s viewport`,
        async run() {
          // Taking the last round's text away, and collecting its 70 MB, is no part of this one.
          await page.evaluate(() => void (window.markdown.props.content = ''))
          await page.requestGC()
          return page.evaluate(streamText, { text: longText(), viewportOwner, step: CHARACTERS_A_FRAME })
        },
        rounds: 3,
        limit: { longest: 50 },
      })
    }
  } finally {
    await gallery.close()
  }
}

/** Runs in the page, and answers the milliseconds of the frame that took most. */
async function streamText({ text, viewportOwner, step }: { text: string; viewportOwner: string; step: number }) {
  const { props } = window.markdown
  Object.assign(props, { viewportOwner, workspaceRoot: '/work', streaming: true })
  await new Promise((resolve) => setTimeout(resolve, 500))

  // The engine tells of frames above 50 ms only, but of everything in them.
  const durations: number[] = []
  const longFrames = new PerformanceObserver((list) => {
    durations.push(...list.getEntries().map(({ duration }) => duration))
  })
  longFrames.observe({ type: 'long-animation-frame' })
  for (let end = step; end < text.length + step; end += step) {
    durations.push(
      await new Promise<number>((resolve) => {
        requestAnimationFrame(() => {
          const start = performance.now()
          const { port1, port2 } = new MessageChannel()
          // Comes when the frame has been drawn.
          port1.onmessage = () => resolve(performance.now() - start)
          port2.postMessage(null)
          props.content = text.slice(0, end)
          document.querySelector('main')!.scrollTop = Number.MAX_SAFE_INTEGER
        })
      }),
    )
  }
  props.streaming = false
  await new Promise((resolve) => setTimeout(resolve, 500))
  longFrames.disconnect()
  return Math.max(...durations)
}

/** Of 5,000 lines and 150,000 characters, with everything that answers have. */
function longText(): string {
  const sections = Array.from(
    { length: 225 },
    (_, index) => `## Part ${index + 1} of the survey

The roof of house ${index + 1} wants **new slate** and \`flashing\`, see https://survey.example/${index + 1} and [the plan](docs/plan-${index + 1}.md). It isn’t the cheapest of them, but its quote leaves nothing out that the owner would have to pay for later, and the guarantee covers thirty years.

- The first *item* with some words to read
- A second item at /Users/mara/survey/house-${index + 1}.txt
  - with something below it
- [x] A third that is done

| Work | Price | Days |
|---|--:|--:|
| Slate | ${index * 17 + 400} | 3 |
| Flashing | ${index * 3 + 80} | 1 |

> Clean the gutters every autumn.

\`\`\`ts
const price = ${index * 20 + 480}
export function deposit(share = 0.2) {
  return Math.round(price * share)
}
\`\`\`
`,
  )
  return sections.join('\n')
}
