/*
 * Measures the longest gap between two frames while a list of project files is read to its end,
 * jumped through and shown again. The page is opened once and the measurements build on each
 * other: the first one makes the list grow, and the jumps and returns then work on what has
 * arrived. Each measurement sends `move` into the page, where it does one movement and times the
 * frames.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** How long the page stands still at worst while somebody looks through a project of 10,000 files. */
export default async function (measure: Measure) {
  // What builds and opens the page can't be bundled.
  const opener = pathToFileURL(path.join(ROOT, 'tests/kit-gallery/open-gallery.ts')).href
  const { startGallery } = (await import(opener)) as typeof import('../kit-gallery/open-gallery.ts')
  const gallery = await startGallery(path.join(ROOT, 'tests/file-panel/page'))
  const page = await gallery.open('?count=9990', { viewport: { width: 900, height: 640 } })

  await page.getByRole('tab', { name: 'Project files' }).click()
  // `move` is carried over as source text, so it can use its argument and the page's globals but
  // nothing from this module.
  const longestFrame = (movement: Movement) => page.evaluate(move, movement)
  await measure({
    name: 'Longest frame while 1,000 files arrive',
    rounds: 9,
    run: () => longestFrame('read on'),
    limit: { longest: 50 },
  })
  await measure({
    name: 'Longest frame of a jump among 10,000 files',
    run: () => longestFrame('jump'),
    limit: { longest: 50 },
  })
  await measure({
    name: 'Longest frame when their list comes back',
    run: () => longestFrame('return'),
    limit: { longest: 50 },
  })
  await gallery.close()
}

type Movement = 'read on' | 'jump' | 'return'

/** Runs in the page. */
async function move(movement: Movement): Promise<number> {
  const findList = () => document.querySelector('.workspace-file-browser__list')!
  const nextFrame = () => new Promise(requestAnimationFrame)
  const [outputs, project] = document.querySelectorAll<HTMLElement>('[role="tab"]')
  if (movement === 'return') {
    // Switches to the other tab for five frames, so that the list has gone before it is called
    // back and timed.
    outputs!.click()
    for (let frame = 0; frame < 5; frame++) await nextFrame()
    project!.click()
  }
  if (movement === 'jump') findList().scrollTop = Math.random() * findList().scrollHeight

  // A row is 30 pixels high, so reading on means 1,000 rows more: from 30,000 to 60,000 pixels,
  // and never beyond 9,990 rows.
  const goal = Math.min(findList().scrollHeight + 1000 * 30, 9990 * 30)
  let longest = 0
  let last = performance.now()
  // Reading on lasts until the list has grown that far; the other movements are watched for ten
  // frames.
  for (let frame = 0; movement === 'read on' ? findList().scrollHeight < goal : frame < 10; frame++) {
    if (movement === 'read on') findList().scrollTop = findList().scrollHeight
    await nextFrame()
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  return longest
}
