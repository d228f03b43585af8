import path from 'node:path'
import { THEMES } from '../../renderer/shell/kit/themes.ts'
import { startGallery } from './open-gallery.ts'

// `node tests/kit-gallery/pictures.ts FOLDER` draws the kit in every theme, in English and Chinese.
const folder = path.resolve(process.argv[2] ?? '.')
const gallery = await startGallery()
try {
  for (const { name } of THEMES) {
    for (const language of ['en', 'zh']) {
      const page = await gallery.open(`?still&theme=${name}&lang=${language}`, { reducedMotion: 'reduce' })
      await page.locator('#select').click()
      const file = path.join(folder, `kit-${name}-${language}.png`)
      await page.screenshot({ path: file })
      console.log(file)
      await page.context().close()
    }
  }
} finally {
  await gallery.close()
}
