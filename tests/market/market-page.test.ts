/*
 * Starts the gallery of the market's scenes once, checks it in each language and closes it at the
 * end. A language passes only if the list of barriers found is empty.
 */
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBarriers, LANGUAGES } from '../kit-gallery/check-scenes.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

/** There are dozens, and a busy machine takes seconds for each. */
const PATIENCE_MS = 10 * 60 * 1000

test.each(LANGUAGES)(
  'all screens of the market are open to everybody: %s',
  async (language) => {
    expect(await findBarriers(gallery, language)).toEqual([])
  },
  PATIENCE_MS,
)
