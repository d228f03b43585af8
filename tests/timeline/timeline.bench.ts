/*
 * Measures the same work in a page of 10,000 rows and in one of 100, and limits the ratio between
 * the two instead of a time. Both pages are opened once and stay open for all three movements, so
 * what one run has added is still there in the next.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** Whether a conversation of 10,000 rows is as quick as one of 100. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/timeline/page'))
  const open = (count: number) => gallery.open(`?count=${count}`, { viewport: { width: 900, height: 640 } })
  const [long, short] = [await open(10_000), await open(100)]

  for (const [name, movement, ratio] of [
    ['Frames while an answer streams', 'follow', 2],
    ['Frames while it streams and the view scrolls', 'scroll', 2],
    ['From the arrival of a conversation to its last message', 'open', 4],
  ] as const) {
    await measure({
      name: `${name}, 10,000 rows`,
      run: () => long.evaluate(work, movement),
      peer: { name: '100 rows', run: () => short.evaluate(work, movement) },
      limit: { ratio },
    })
  }
  await gallery.close()
}

/** Runs in the page. */
async function work(movement: 'follow' | 'scroll' | 'open'): Promise<number> {
  // This function is sent to the page as text, so it can use its argument and the page's globals,
  // but nothing from this module.
  const { props, changes, frameWork } = window.timeline
  const view = document.querySelector('.conversation-timeline__viewport')!
  if (movement === 'open') {
    // New objects, of which nothing is known yet.
    const visit = Math.random()
    // Fresh ids keep anything remembered by id from helping. The copies are made before frameWork
    // is called, outside the callback it gets.
    const entries = props.entries.map((entry) => ({ ...entry, id: `${entry.id} ${visit}` }))
    return frameWork(1, () => Object.assign(props, { entries, conversationId: `visit ${visit}` }))
  }
  // The browser cuts this down to the furthest position there is, which is the end.
  view.scrollTop = view.scrollHeight
  return frameWork(40, (frame) => {
    changes['the answer grows']!(frame)
    if (movement === 'scroll') view.scrollTop -= 60
  })
}
