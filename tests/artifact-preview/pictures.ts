/*
 * Takes a screenshot of each named sample in two themes, such as letter.md-paper.png and
 * letter.md-night.png, one page after another. The gallery is closed even when a page fails.
 */
import path from 'node:path'
import { startGallery } from '../kit-gallery/open-gallery.ts'

// `node tests/artifact-preview/pictures.ts FOLDER notes.txt budget.ts` draws those sample files in daylight and at night.
const [folder = '.', ...files] = process.argv.slice(2)
const gallery = await startGallery(path.join(import.meta.dirname, 'page'))
try {
  for (const file of files) {
    for (const theme of ['paper', 'night']) {
      const page = await gallery.open(`?file=${file}&theme=${theme}`, { reducedMotion: 'reduce' })
      await page.waitForLoadState('networkidle')
      // A quiet network is not enough: the page may still be marked as busy.
      await page.waitForFunction(() => !document.querySelector('.client-state-view, [aria-busy]'))
      await page.screenshot({ path: path.join(folder, `${file}-${theme}.png`) })
      await page.close()
    }
  }
} finally {
  await gallery.close()
}
