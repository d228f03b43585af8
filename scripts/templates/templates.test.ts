/*
 * Checks the template files kept in the resources folder against the code that draws them. One
 * test redraws each look and compares bytes, so writeTemplate has to give the same bytes on every
 * run. The other fills the ink template with the English pages and looks into the saved slides.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { unpack } from '@quillstead/office-package/unpack'
import { expect, test } from 'vitest'
import { openEditableDeck } from '../../platform/office-engine/writing/editable-deck.ts'
import { ENGLISH } from './filled-slides.ts'
import { LOOKS } from './looks.ts'
import { drawSamplePictures } from './sample-visuals.ts'
import { writeTemplate } from './write-template.ts'

const FOLDER = path.join(import.meta.dirname, '../../resources/presentations')

// Messages name templates by their digests, so a file that only looks the same is another one.
test.for(Object.entries(LOOKS))(
  'the template "%s" is what `node scripts/draw-templates.ts` makes',
  async ([name, look]) => {
    const kept = await readFile(path.join(FOLDER, `${name}.pptx`))
    expect(kept.equals(await writeTemplate(look))).toBe(true)
  },
)

test('each layout takes what it is for, and leaves sizes and colours to layouts and theme', async () => {
  const template = await readFile(path.join(FOLDER, 'ink.pptx'))
  const deck = openEditableDeck(template, { pictures: await drawSamplePictures(LOOKS.ink!) })
  const samples = deck.pages()
  for (const page of ENGLISH) deck.add(page)
  // Only the pages that came with the template go, as their ids were read before others were
  // added.
  for (const { id } of samples) deck.remove(id)
  expect(deck.pages().map(({ layout, items }) => [layout?.toLowerCase(), items?.length])).toEqual(
    ENGLISH.map(({ layout, items }) => [layout, items?.length]),
  )
  // Figures that are too wide for their columns have sizes of their own.
  for (const { id, layout } of deck.pages()) if (layout === 'Metrics') deck.remove(id)
  for (const [name, part] of unpack(deck.save(), { maxFiles: 1000, maxBytes: 10_000_000 })) {
    // Relationship files in ppt/slides/_rels have a further slash in their path and are skipped.
    if (!/^ppt\/slides\/[^/]+$/.test(name)) continue
    // The digit keeps sz="quarter" on a page number's placeholder from counting as a font size.
    expect(new TextDecoder().decode(part)).not.toMatch(/srgbClr| sz="\d/)
  }
})
